import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startModelServer, wishOf, type Rule } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

const LINES = 130; // each read by a call of its own, which are more than the page shows at once

test('the end of a long turn is in view, unless the person reads further up', async () => {
  const scrolled = Promise.withResolvers<void>();
  const readsLineByLine: Rule = async (request) => {
    const wish = wishOf(request);
    if (wish === 'Hello') return { text: 'Welcome.\n\n'.repeat(60) }; // taller than the list
    const since = request.messages.findLastIndex(({ role }) => role === 'user');
    const calls = request.messages.slice(since).filter(({ role }) => role === 'tool').length;
    if (calls === LINES) return { text: `Done: ${wish}.` };
    if (calls === 30 && wish === 'Read again') await scrolled.promise;
    const input = { targetFile: 'notes.txt', offset: calls + 1, limit: 1 };
    return { calls: [{ name: 'read_file', input }] };
  };
  const server = await startModelServer([readsLineByLine]);
  onTestFinished(server.close);
  const home = createHomeFolder();
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  const folder = join(home, 'project');
  for (const path of [folder, join(home, 'data')]) mkdirSync(path);
  const models = [{ modelId: 'played', providerKind: 'anthropic', contextWindow: 200_000 }];
  writeFileSync(join(home, 'data/models.json'), JSON.stringify(models));
  const lines = Array.from({ length: LINES }, (_, index) => `Line ${index + 1}`);
  writeFileSync(join(folder, 'notes.txt'), lines.join('\n'));
  const env = { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'any' };
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#files [title="notes.txt"]')`);
  await app.press('.menu', 'Chat');
  await app.until(`document.querySelector('#chat select')?.value === 'played'`);
  const say = async (words: string) => {
    await app.inPage(`document.querySelector('#chat textarea').focus()`);
    await app.inPage(`document.execCommand('insertText', false, '${words}')`);
    await app.click('#chat [type=submit]:enabled');
  };
  const list = `document.querySelector('#chat .messages')`;
  const calls = `[...${list}.querySelectorAll('.call')]`;

  await say('Hello');
  await app.until(`${list}.textContent.includes('Welcome') && !${list}.querySelector('.doing')`);
  await say('Read');
  await app.until(`{
    const end = [...${list}.querySelectorAll('.markdown')].at(-1);
    const isAbove = end.getBoundingClientRect().bottom <= ${list}.getBoundingClientRect().bottom;
    end.textContent.includes('Done: Read.') && isAbove;
  }`);

  await say('Read again');
  await app.until(`{
    const words = [...${list}.querySelectorAll('.words')].at(-1);
    const isAfter = (call) => words.compareDocumentPosition(call) & 4;
    words.textContent === 'Read again' && ${calls}.filter(isAfter).length === 30;
  }`);
  // As the wheel does it.
  await app.inPage(`{
    ${list}.dispatchEvent(new WheelEvent('wheel', { deltaY: -900, bubbles: true }));
    ${list}.scrollTop -= 900;
    const { top } = ${list}.getBoundingClientRect();
    window.read = ${calls}.find((call) => call.getBoundingClientRect().top > top);
  }`);
  const placeOfRead = `[read.isConnected, Math.round(read.getBoundingClientRect().top)]`;
  const before = await app.inPage(placeOfRead);
  scrolled.resolve();
  await app.until(`${list}.textContent.includes('Done: Read again.')`);
  expect(await app.inPage(placeOfRead)).toEqual(before);
});
