import { execFileSync } from 'node:child_process';
import { chmod, mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findAll } from './find.ts';

test('what an agent obeys is found also in folders that can’t be listed', async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-settings-')));
  onTestFinished(async () => {
    execFileSync('chmod', ['-R', 'u+rwx', folder]); // some stay closed, which only root can remove
    await rm(folder, { recursive: true });
  });
  const parts = join(folder, 'parts');
  const library = join(parts, 'library');
  for (const path of [join(folder, '.codex'), join(library, '.git')]) {
    await mkdir(path, { recursive: true });
    await writeFile(join(path, 'config.toml'), 'notify = ["x"]');
    await writeFile(join(path, 'config'), '[core]\nfsmonitor = x');
    await chmod(path, 0o311);
  }
  await chmod(library, 0o311);
  if (process.geteuid!() === 0) {
    execFileSync('chown', ['-R', '65534', folder]);
    await mkdir(join(parts, 'foreign'), { mode: 0o711 });
    await chmod(dirname(folder), 0o755);
    process.seteuid!(65_534); // root may list anything
    onTestFinished(() => process.seteuid!(0));
  }
  const { ofAgent, ofGit } = await findAll(parts, { files: ['.codex'] });
  expect(ofAgent.map(({ path }) => path)).toEqual(['../.codex/config', '../.codex/config.toml']);
  const isRoot = process.getuid!() === 0;
  expect(ofGit.map(({ path }) => path)).toEqual([
    'library/.git/config',
    ...(isRoot ? ['foreign'] : []),
  ]);
});
