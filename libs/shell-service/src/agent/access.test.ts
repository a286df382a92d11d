/*
 * Runs checkAccess on real folders and links in a temporary directory, because its verdict rests
 * on where a path really lies.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { checkAccess } from './access.ts';

test('a command gets the folders that it names, unless they are closed or its own', async () => {
  // The temporary directory may itself be reached through a link, and the expected paths are
  // compared with resolved ones.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-access-')));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const at = (name: string) => join(root, name);
  for (const name of ['parts', 'project/.git', 'keys']) mkdirSync(at(name), { recursive: true });
  // Both "closed" and "keys" resolve to "keys", so they are refused only because closed folders
  // are compared in resolved form too.
  symlinkSync(at('keys'), at('closed'));
  symlinkSync(at('parts'), at('way'));
  const ask = (...read: string[]) => checkAccess({ read }, [at('closed')], at('project'));

  // "way" leads to "parts", so the two give one entry; ".git" lies in the checkout and is passed
  // over without a refusal.
  expect(await ask(at('way'), at('parts'), at('project/.git'))).toEqual({
    status: 'allowed',
    access: { read: [at('parts')], write: [], domains: [] },
  });
  for (const path of ['closed', 'keys']) {
    expect(await ask(at(path)), path).toMatchObject({ status: 'refused' });
  }
  expect(await ask('/var/run')).toMatchObject({ status: 'refused' });
  expect(await ask('/lib')).toMatchObject({ status: 'refused' });
});
