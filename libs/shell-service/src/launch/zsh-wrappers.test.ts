/*
 * Runs a real Zsh on the written wrappers and checks which start-up files it reads and what is
 * left of the wrapping afterwards.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { zshStartupWrappers } from './zsh-wrappers.ts';

test.runIf(canRun('zsh')).each([
  ['-c', '.zshenv', 'wrapped'],
  ['-ic', '.zshenv .zshrc', 'own'],
  ['-lc', '.zshenv .zprofile .zlogin', 'wrapped'],
  ['-lic', '.zshenv .zprofile .zshrc .zlogin', 'own'],
])("a Zsh with %s reads the person's %s, and leaves no trace of it", (option, files, history) => {
  const home = mkdtempSync(join(tmpdir(), 'qiv-zsh-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  // The apostrophe and the space put the quoting of the folder's name to the test.
  const folder = join(home, "it's wrapped");
  mkdirSync(folder);
  for (const [name, text] of Object.entries(zshStartupWrappers({ folder, home }))) {
    writeFileSync(join(folder, name), text);
    // The person's own file prints its name, so the first line of output lists what was read, in
    // order.
    writeFileSync(join(home, name), `printf '%s ' ${name}\n`);
  }
  const historyFile = join(folder, '.zsh_history');
  const script = 'echo; echo $ZDOTDIR; echo $HISTFILE; env | grep -c QIV_; set | grep -c ^QIV_';
  const { stdout } = spawnSync('/bin/zsh', [option, script], {
    env: { PATH: '/usr/bin:/bin', HOME: home, ZDOTDIR: folder, HISTFILE: historyFile },
    encoding: 'utf8',
  });
  // The wrapper of `.zshrc` alone moves the history, so -ic ends with the person's file and -lc
  // keeps the given one.
  const ownHistory = history === 'own' ? join(home, '.zsh_history') : historyFile;
  expect(stdout.split('\n')).toEqual([`${files} `, home, ownHistory, '0', '0', '']);
});
