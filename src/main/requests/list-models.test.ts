import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { listModels } from './list-models.ts';

test('models are listed as the file has them now, or with what is wrong with it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-models-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'models.json');
  const list = async (text: string) => {
    writeFileSync(path, text);
    return listModels(folder, true);
  };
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
