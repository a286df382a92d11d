/*
 * Checks when a list of settings may be given again and when Git has to be asked anew. The first
 * test adds one source after another to the same home and repository, so the expected values build
 * up. The second asks one store about the Git folder of another repository.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createRepository, temporaryFolder } from '../fixtures/git-folder.ts';
import { openGitStore } from './store.ts';

test('settings are known until one of their files changes', async () => {
  const home = temporaryFolder();
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', '');
  const { folder, git } = createRepository();
  const store = openGitStore({ repositoryPath: folder });
  const valuesOf = async (name: string) =>
    (await store.settings()).filter((one) => one.name === name).map(({ value }) => value);

  const first = await store.settings();
  // The very same array shows that nothing was listed again, which equal contents wouldn't.
  expect(await store.settings()).toBe(first);
  git('config', 'user.name', 'Ada');
  expect(await valuesOf('user.name')).toEqual(['Ada']);
  // This file didn't exist before, and its appearance counts as a change too. Git lists the
  // person's values before the repository's, so Grace precedes Ada.
  writeFileSync(join(home, '.gitconfig'), '[user]\nname = Grace\n');
  expect(await valuesOf('user.name')).toEqual(['Grace', 'Ada']);
  mkdirSync(join(home, '.config/git'), { recursive: true });
  writeFileSync(join(home, '.config/git/config'), '[user]\nname = Mary\n');
  expect(await valuesOf('user.name')).toEqual(['Mary', 'Grace', 'Ada']);

  const included = join(home, 'included');
  writeFileSync(included, '[user]\nemail = ada@example.org\n');
  appendFileSync(join(home, '.gitconfig'), `[include]\npath = ${included}\n`);
  expect(await valuesOf('user.email')).toEqual(['ada@example.org']);
  // Only the included file changes here, and its state isn't among those compared. A list kept
  // from the step before would still give the old address.
  writeFileSync(included, '[user]\nemail = grace@example.org\n');
  expect(await valuesOf('user.email')).toEqual(['grace@example.org']);
});

test('a backup in a folder tells its settings anew where they lie in another one', async () => {
  const store = openGitStore({ repositoryPath: createRepository().folder });
  const [backup, common] = [createRepository(), createRepository()];
  const gitFolder = join(backup.folder, '.git');
  const isNamed = async (hook: string) =>
    (await store.settings(gitFolder)).some(({ name }) => name === `hook.${hook}.command`);
  expect(await isNamed('first')).toBe(false);
  writeFileSync(join(gitFolder, 'commondir'), join(common.folder, '.git'));
  // The second round matters most: only the config of the common folder changes then, which leaves
  // the compared states of the backup as they were.
  for (const hook of ['first', 'second']) {
    common.git('config', `hook.${hook}.command`, 'program');
    expect(await isNamed(hook)).toBe(true);
  }
});
