/*
 * Runs the whole application with a scripted model: the agent runs three shell commands, the
 * person answers one question about network access, and then types a command in the terminal. The
 * page's text shows how far things are, and made.txt in the project folder shows what really ran.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { prepareModel, send } from './fixtures/chat-in-app.ts';
import { startApp } from './fixtures/driven-app.ts';

test('a person allows the agent a host for the whole chat, and types a command in the terminal', async () => {
  const outside = { domains: ['example.com'] };
  const commands = [
    { command: 'cat notes.md' },
    { command: 'echo by the agent > made.txt', ...outside },
    { command: 'echo again >> made.txt', ...outside },
  ];
  const { home, folder, env } = await prepareModel([
    ({ messages }) => {
      // The script keeps no count of its own. It takes its place from the successful tool results,
      // so after one success commands[1] is next, and a failed command is asked for again.
      const done = messages.filter(
        ({ role, text }) => role === 'tool' && text.includes('"exitCode":0'),
      );
      const next = commands[done.length];
      // So many levels once ended what draws the chat.
      if (!next) return { text: `It says: ${done[0]!.text}\n\n${'> '.repeat(3000)}` };
      return { calls: [{ name: 'shell', input: { ...next, reason: 'To read the notes.' } }] };
    },
  ]);
  writeFileSync(join(folder, 'notes.md'), 'Drill it first.');
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#files [title="notes.md"]')`);

  await send(app, 'What do the notes say?');
  await app.until(`/^May reach\\s+example.com\\s+Command\\s+echo by/.test(
    document.querySelector('#chat .ask dl')?.innerText)`);
  await app.click('#chat .ask footer button:nth-child(2)'); // "Allow in this chat"
  await app.until(`/It says: .*Drill it first/.test(document.querySelector('#chat').innerText)`);
  // Only one question was answered, so the "again" line shows that the permission also held for
  // the third command.
  expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('by the agent\nagain\n');

  // The script is tried until its last expression is true, so the click happens in the pass that
  // finds the button.
  await app.until(`{
    const entry = [...document.querySelectorAll('button')].find((one) => one.textContent === 'Terminal');
    entry?.click();
    entry !== undefined;
  }`);
  const shown = `document.querySelector('#terminal .xterm-rows')?.innerText`;
  // Typing waits for the prompt.
  await app.until(`/^project [#$]/.test(${shown})`);
  await app.inPage(`{
    const data = 'cat made.txt; echo by hand > made.txt\\r';
    const typed = new InputEvent('input', { data, inputType: 'insertText' });
    document.querySelector('#terminal textarea').dispatchEvent(typed);
  }`);
  await app.until(`${shown}.includes('\\nby the agent')`);
  // The command prints the old content before it overwrites the file, so the screen can be right a
  // moment before the file is.
  await eventually(() => expect(readFileSync(join(folder, 'made.txt'), 'utf8')).toBe('by hand\n'));
});
