/*
 * Plays two conversations with an outside agent, whose part a fixture script takes. In the first,
 * commands from the project's own settings must wait for consent, and so must the agent's edit,
 * before the model changes. In the second, the agent demands a sign-in, which is done in a
 * terminal within the chat, first with a wrong code and then with the right one. Files that the
 * commands leave behind show what has really run.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from './fixtures/driven-app.ts';

const playedAgent = join(
  import.meta.dirname,
  '../../libs/external-agents/src/fixtures/played-agent.ts',
);

/** What the card has for answers: whether each can be seen whole, and which is the main one. */
const answersShown = `{
  const card = document.querySelector('#chat .approval');
  const { left, right } = card.getBoundingClientRect();
  Array.from(card.querySelectorAll('footer button'), (button) => {
    const place = button.getBoundingClientRect();
    const isWhole = place.left >= left && place.right <= right;
    return [button.textContent, isWhole, button.classList.contains('main')];
  });
}`;

test('a person has an outside agent thicken a plate, allows the edit, and sees the plate', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const plate = join(folder, 'plate.jscad.js');
  writeFileSync(
    plate,
    `const { cuboid } = require('@jscad/modeling').primitives;
    const thickness = 5;
    const main = () => Object.assign(cuboid({ size: [20, 30, thickness] }), { name: thickness + ' mm' });
    module.exports = { main };`,
  );
  mkdirSync(join(folder, '.codex'));
  // Starting this server would create the file from-project, which gives away that the command has
  // run.
  const settings = '[mcp_servers.x]\ncommand = "touch from-project"\n';
  writeFileSync(join(folder, '.codex/config.toml'), settings);
  execFileSync('git', ['init', '-q'], { cwd: folder });
  // Git runs this command when it looks for changed files, which would leave the file from-git.
  // The repository must exist by now, as the setting is written into it.
  execFileSync('git', ['config', 'core.fsmonitor', 'touch from-git'], { cwd: folder });
  const env = { QIV_RUN_MODE: 'test', QIV_ACP_ADAPTERS: `${playedAgent}:codex` };
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  await app.openModel('plate.jscad.js');
  await app.until(`${partsShown}?.endsWith(' 5 mm')`);
  // The block's last expression is its value, so this is tried again until the button exists and
  // has been clicked.
  await app.until(`{
    const entry = [...document.querySelectorAll('button')].find((one) => one.textContent === 'Chat');
    entry?.click();
    entry !== undefined;
  }`);
  // The option may not be there yet, so choosing it is repeated too. The wait ends when the chat's
  // labelled select has the value 'small'.
  await app.until(`{
    const codex = document.querySelector('#chat option[value="agent:codex"]');
    const answerers = codex?.closest('select');
    if (answerers) answerers.value = codex.value;
    answerers?.dispatchEvent(new Event('change', { bubbles: true }));
    document.querySelector('#chat label select')?.value === 'small';
  }`);
  await app.until(`{
    const field = document.querySelector('#chat textarea');
    field.value = 'Make it thicker';
    field.dispatchEvent(new Event('input', { bubbles: true }));
    !document.querySelector('#chat [type=submit]').disabled;
  }`);
  await app.click('#chat [type=submit]');
  await app.until(`document.querySelector('#chat .approval')?.innerText.includes('touch from-')`);
  await app.until(`document.querySelector('#chat .approval').innerText.includes('from-git')`);
  // Both commands have been named on the card by now, yet neither may have run before the person
  // agrees.
  expect(['from-project', 'from-git'].filter((name) => existsSync(join(folder, name)))).toEqual([]);
  await app.press('#chat .approval', 'Use them');
  await app.until(`document.querySelector('#chat .approval')?.innerText.includes('Edit plate')`);
  expect(existsSync(join(folder, 'from-project'))).toBe(true);
  // Each entry holds the words, whether the button fits within the card's width, and whether it is
  // the main one. The long first answer must not push the others out of sight.
  expect(await app.inPage(answersShown)).toEqual([
    ['Always Allow Bash(ls ~), Read(//home/somebody/documents/**)', true, false],
    ['Reject', true, false],
    ['Allow', true, true],
  ]);
  await app.click('#chat .approval .main');

  // The part's name is made from the thickness, so 10 mm proves that the edited file was run
  // again.
  await app.until(`${partsShown}?.endsWith(' 10 mm')`);
  await app.until(`document.querySelector('#chat').innerText.includes('It is thicker now')`);
  expect(readFileSync(plate, 'utf8')).toContain('thickness = 10;');
});

test('a person signs in to an outside agent within the chat, which then goes on', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  for (const path of [join(folder, '.qiv'), join(home, '.local/bin')]) {
    mkdirSync(path, { recursive: true });
  }
  const layout = { version: 1, root: { tabs: [{ kind: 'panel', id: 'chat' }] } }; // or the terminal has no room
  writeFileSync(join(folder, '.qiv/layout.json'), JSON.stringify(layout));
  // Programs that are slow to tell their version are taken for broken ones.
  const program = `#!/bin/sh
[ "$1" = --version ] && exec echo 1.0.0
if [ "$1" = login ]; then
  printf 'Visit \\033[94mhttps://example.com/sign-in?state=${'x'.repeat(200)}\\033[39m\\nYour code: '
  read code
  [ "$code" = 42 ] && pwd > "$HOME/signed-in"
  exit
fi
[ -e "$HOME/signed-in" ] || export PLAYED_SIGNED_OUT=1
exec ${process.execPath} ${playedAgent}
`;
  // The program must be executable. It tells its version at once, and its login accepts the code
  // 42, for which it writes its working directory to signed-in. Otherwise it becomes the played
  // agent, which is told that it is signed out for as long as that file is missing.
  writeFileSync(join(home, '.local/bin/grok'), program, { mode: 0o700 });
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`{
    const grok = document.querySelector('#chat option[value="agent:grok"]');
    const answerers = grok?.closest('select');
    if (answerers) answerers.value = grok.value;
    answerers?.dispatchEvent(new Event('change', { bubbles: true }));
    document.querySelector('#chat .notice')?.innerText.startsWith('Grok runs with your rights');
  }`);
  await app.inPage(`document.querySelector('#chat textarea').focus()`);
  // Inserts at the focus and raises the input event by itself, so the field has to be focused
  // first.
  await app.inPage(`document.execCommand('insertText', false, 'Hello')`);
  await app.click('#chat [type=submit]:enabled');

  const shown = `document.querySelector('#chat .sign-in .xterm-rows')?.innerText`;
  // Goes through one sign-in: opens the terminal, waits for its prompt, compares the link and
  // types the code. The colour codes printed around the link may not end up in it.
  const enter = async (code: string) => {
    await app.press('#chat .end', 'Sign in');
    await app.until(`${shown}?.includes('Your code:')`);
    const link = await app.inPage(`document.querySelector('#chat .end a')?.href`);
    expect(link).toBe(`https://example.com/sign-in?state=${'x'.repeat(200)}`); // the terminal breaks it
    // The carriage return ends the line that the program's read command waits for.
    await app.inPage(`{
      const typed = new InputEvent('input', { data: '${code}\\r', inputType: 'insertText' });
      document.querySelector('#chat .sign-in textarea').dispatchEvent(typed);
    }`);
  };
  // A wrong code writes no file, so the agent is still signed out and the chat has to offer the
  // sign-in again.
  await enter('41');
  await app.until(`document.querySelector('#chat .end').innerText.includes('aren’t signed in')`);
  await enter('42');
  // The message isn't sent a second time: the answer must come from the one that was held up.
  await app.until(
    `!document.querySelector('#chat .end') && document.querySelector('#chat .answer')`,
  );
  // The login ran in the home folder, not in the project.
  expect(readFileSync(join(home, 'signed-in'), 'utf8')).toBe(`${home}\n`);
});
