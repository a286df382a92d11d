import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createPythonWorkspaceMirror } from '../python/workspace-mirror.ts';

test('a worker sees the files of the project as they are', async () => {
  const project = new MemoryFileSystem();
  for (const path of ['box.py', 'parts/gear.py', '.venv/a.py', 'parts/__pycache__/gear.pyc']) {
    await project.writeFile(path, path);
  }
  const files = adaptInlineFileSystem(project);
  const mirror = createPythonWorkspaceMirror({ kernelId: 'solid' });
  onTestFinished(mirror.dispose);
  const { workspacePath } = mirror;
  const seen = () =>
    readdirSync(workspacePath, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name }) => name);
  /** Those that stand in for files which aren't copied yet. */
  const empty = () => seen().filter((name) => statSync(join(workspacePath, name)).mtimeMs === 0);

  await mirror.sync(files, 1);
  expect(seen().toSorted()).toEqual(['box.py', 'gear.py']);
  await project.writeFile('box.py', 'BOX.py'); // as long as before, and perhaps in the same moment
  await project.unlink('parts/gear.py');
  await mirror.sync(files, 1);
  expect(seen()).toHaveLength(2); // the operation goes on with what it has seen
  await mirror.sync(files, 2);
  expect(seen()).toEqual(['box.py']);
  expect(readFileSync(join(workspacePath, 'box.py'), 'utf8')).toBe('BOX.py');

  // Only what a script names or a model asks for is worth a long copy.
  const long = 1024 * 1024 + 1;
  for (const name of ['scan.step', 'film.mp4']) await project.writeFile(name, new Uint8Array(long));
  await project.writeFile('box.py', 'import_step("scan.step")');
  await mirror.sync(files, 3);
  expect(seen().toSorted()).toEqual(['box.py', 'film.mp4', 'scan.step']);
  expect(empty()).toEqual(['film.mp4']);
  const { size, mode } = statSync(join(workspacePath, 'film.mp4'));
  expect([size, mode % 0o1000]).toEqual([long, 0]); // nobody reads it by mistake
  await project.writeFile('box.py', 'none');
  await mirror.sync(files, 4);
  expect(empty().toSorted()).toEqual(['film.mp4', 'scan.step']);
  expect(await mirror.bring(files, (path) => path === 'scan.step')).toEqual(['scan.step']);
  expect(await mirror.bring(files, (path) => path === 'scan.step')).toEqual([]);
  await project.unlink('film.mp4');
  await mirror.bring(files, (path) => path === 'film.mp4');
  expect(seen().toSorted()).toEqual(['box.py', 'scan.step']);
  expect(empty()).toEqual([]);

  // A file may take the place of a folder, and the other way round.
  await project.writeFile('parts.py/gear.py', 'gear');
  await mirror.sync(files, 5);
  await project.unlink('parts.py/gear.py');
  await project.rmdir('parts.py');
  await project.writeFile('parts.py', 'parts');
  const failing = { ...files, statTree: vi.fn().mockRejectedValue(new Error('gone')) };
  await expect(mirror.sync(failing, 6)).rejects.toThrow('gone');
  await mirror.sync(files, 6);
  expect(readFileSync(join(workspacePath, 'parts.py'), 'utf8')).toBe('parts');

  for (const path of ['one.py', 'two.py']) await project.writeFile(path, path);
  // They are read together, and one by one where that fails.
  await mirror.sync({ ...files, readMany: vi.fn().mockRejectedValue(new Error('locked')) }, 7);
  expect(readFileSync(join(workspacePath, 'two.py'), 'utf8')).toBe('two.py');
  await mirror.dispose();
  expect(existsSync(workspacePath)).toBe(false);
});
