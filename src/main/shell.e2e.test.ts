import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { startModelServer } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from './fixtures/driven-app.ts';

test('a person allows the agent a host for the whole chat, and types a command in the terminal', async () => {
  const outside = { domains: ['example.com'] };
  const commands = [
    { command: 'cat notes.md' },
    { command: 'echo by the agent > made.txt', ...outside },
    { command: 'echo again >> made.txt', ...outside },
  ];
  const server = await startModelServer([
    ({ messages }) => {
      const done = messages.filter(
        ({ role, text }) => role === 'tool' && text.includes('"exitCode":0'),
      );
      const next = commands[done.length];
      // So many levels once ended what draws the chat.
      if (!next) return { text: `It says: ${done[0]!.text}\n\n${'> '.repeat(3000)}` };
      return { calls: [{ name: 'shell', input: { ...next, reason: 'To read the notes.' } }] };
    },
  ]);
  onTestFinished(server.close);
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  for (const path of [folder, join(home, 'data')]) mkdirSync(path);
  const model = { modelId: 'played', providerKind: 'anthropic', contextWindow: 100_000 };
  writeFileSync(join(home, 'data', 'models.json'), JSON.stringify([model]));
  writeFileSync(join(folder, 'notes.md'), 'Drill it first.');
  const env = { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'secret' };
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  const openPanel = (name: string) =>
    app.until(`{
      const entry = [...document.querySelectorAll('button')].find((one) => one.textContent === '${name}');
      entry?.click();
      entry !== undefined;
    }`);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#files [title="notes.md"]')`);

  await openPanel('Chat');
  await app.until(`{
    const field = document.querySelector('#chat textarea');
    field.value = 'What do the notes say?';
    field.dispatchEvent(new Event('input', { bubbles: true }));
    !document.querySelector('#chat [type=submit]').disabled;
  }`);
  await app.click('#chat [type=submit]');
  await app.until(`/^May reach\\s+example.com\\s+Command\\s+echo by/.test(
    document.querySelector('#chat .ask dl')?.innerText)`);
  await app.click('#chat .ask footer button:nth-child(2)'); // "Allow in this chat"
  await app.until(`/It says: .*Drill it first/.test(document.querySelector('#chat').innerText)`);
  expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('by the agent\nagain\n');

  await openPanel('Terminal');
  const shown = `document.querySelector('#terminal .xterm-rows')?.innerText`;
  await app.until(`/^project [#$]/.test(${shown})`);
  await app.inPage(`{
    const data = 'cat made.txt; echo by hand > made.txt\\r';
    const typed = new InputEvent('input', { data, inputType: 'insertText' });
    document.querySelector('#terminal textarea').dispatchEvent(typed);
  }`);
  await app.until(`${shown}.includes('\\nby the agent')`);
  await eventually(() => expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('by hand\n'));
});
