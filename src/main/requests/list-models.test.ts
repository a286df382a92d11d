/*
 * Runs the model list against a real models.json in a temporary folder, which is removed after
 * each test. The first test covers reading and the messages for a broken file; the second covers
 * keeping models for a server, next to entries written by hand and entries that repeat a model.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { keepModel, listModels } from './list-models.ts';

test('models are listed as the file has them now, or with what is wrong with it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-models-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'models.json');
  const list = async (text: string) => {
    writeFileSync(path, text);
    return listModels(folder, true);
  };
  // A missing file is an empty list and no problem: the strict comparison would fail on a problem
  // key.
  assert.deepEqual(await listModels(folder, false), { models: [], path, hasGateway: false });

  const model = { modelId: 'm', providerKind: 'anthropic', contextWindow: 200_000 };
  assert.deepEqual((await list(JSON.stringify([model]))).models, [model]);
  for (const [text, told] of [
    [JSON.stringify([{ ...model, contextWindow: 'large' }]), /0\.contextWindow: .*number/],
    ['[', /can’t be read/],
  ] as const) {
    const { models, problem } = await list(text);
    assert.deepEqual(models, []);
    assert.match(problem!, told);
  }
});

test('a model that is kept for one server leaves all others in the file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-models-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'models.json');
  const byHand = { modelId: 'claude-opus-5', providerKind: 'anthropic', note: 'mine' };
  writeFileSync(path, JSON.stringify([byHand]));
  const limits = { contextWindow: 50_000, maxTokens: 4000, input: ['text'] };
  const model = { modelId: 'm', providerKind: 'other', ...limits };
  const [one, other] = ['https://one.example', 'https://other.example'] as const;
  // Both calls rewrite the same file. They queue by its path, so the second reads what the first
  // wrote; side by side, one entry could be lost.
  await Promise.all([keepModel(folder, model, one), keepModel(folder, model, other)]);
  await keepModel(folder, { ...model, maxTokens: 5000 }, other);

  // The entry by hand names no limits, so they are filled in from what is known of the model. Its
  // note is kept.
  const told = { ...byHand, contextWindow: 1_000_000, maxTokens: 128_000 };
  assert.deepEqual((await listModels(folder, true, one)).models, [told, model]);
  assert.deepEqual((await listModels(folder, true, other)).models[1]!.maxTokens, 5000);
  // Without a server only the entry by hand counts, as the two others are bound to theirs.
  assert.equal((await listModels(folder, true)).models.length, 1);

  const thinking = (effort: string) => ({ ...model, reasoning: { effort } });
  const efforts = async () =>
    (await listModels(folder, true, one)).models.map(({ reasoning }) => reasoning?.effort);
  await keepModel(folder, thinking('high'), one);
  assert.deepEqual(await efforts(), [undefined, 'high']);
  // With a single entry for the model, keeping it without reasoning takes the reasoning away.
  await keepModel(folder, model, one);
  assert.deepEqual(await efforts(), [undefined, undefined]);
  writeFileSync(path, JSON.stringify([thinking('low'), thinking('high')]));
  // Two entries match now, so each keeps its own effort while both get the new limit. As 'high' is
  // among them, none is added.
  await keepModel(folder, { ...thinking('high'), maxTokens: 6000 }, one);
  assert.deepEqual(await efforts(), ['low', 'high']);
  // Neither of the two goes without reasoning, so this one is added as a third.
  await keepModel(folder, model, one);
  assert.deepEqual(await efforts(), ['low', 'high', undefined]);

  writeFileSync(path, '[');
  await assert.rejects(keepModel(folder, model, one), /can’t be read/);
  // Reading fails before anything is written, so the person's broken file stays as it was.
  assert.equal(readFileSync(path, 'utf8'), '[');
});
