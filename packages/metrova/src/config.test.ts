/*
 * Runs configuration texts through readMetrovaConfig in a real module VM over files held in
 * memory, and file selection through a small fake folder tree. Each text is written, bundled,
 * executed and checked, so a fault at any stage has to come back as a reading and not as an
 * exception.
 */
import { createBundlerModuleVm } from '@zorlen/module-vm';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, test } from 'vitest';
import { readMetrovaConfig } from './config.ts';
import { discoverMetrovaFiles } from './discovery.ts';

// Readings are matched as subsets, so a row names just the fields it is about and leaves out, say,
// the full message.
test.each<[text: string, reading: object]>([
  [
    `import { defineConfig } from 'metrova';
     export default defineConfig({ include: ['tests/*.ts'], bail: true, exporters: [() => 1] });`,
    { status: 'applied', options: { include: ['tests/*.ts'], bail: true } },
  ],
  [
    `import { exporter } from 'metrova/exporters'; export default { exporters: [exporter] };`,
    { status: 'not-applied', reason: 'unresolved-import' },
  ],
  [`import './nowhere.ts'; export default {};`, { reason: 'invalid' }],
  [`export default {`, { reason: 'invalid', message: expect.stringContaining('.ts:1') }],
  [`export default { testTimeout: 'long' };`, { reason: 'invalid' }],
  [
    `export default { testTimeout: 3_600_000 };`,
    { reason: 'invalid', message: expect.stringContaining('900000') },
  ],
  [`throw new Error('Mine.');`, { reason: 'invalid', message: expect.stringContaining('Mine.') }],
])('reads a configuration, or tells why not: %s', async (text, reading) => {
  const configPath = 'metrova.config.ts';
  const files = new MemoryFileSystem();
  await files.writeFile(configPath, text);
  const filesystem = adaptInlineFileSystem(files);
  const vm = createBundlerModuleVm({ filesystem, acquisition: 'locked' });
  const { signal } = new AbortController();
  expect(await readMetrovaConfig(vm, configPath, signal)).toMatchObject({ configPath, ...reading });
  vm.dispose();
});

test('finds the tests that are meant', async () => {
  // The root is keyed "." because posix.join('', '') gives "." and not an empty string.
  const folders: Record<string, string[]> = {
    '.': ['b.metrova.ts', 'plate.ts', 'parts', 'node_modules'],
    parts: ['a.metrova.js', 'a.test.ts'],
    node_modules: ['c.metrova.ts'],
  };
  const fileSystem = {
    readdir: async (path: string) => folders[path]!,
    stat: async (path: string) => {
      // This plain error has to reach the caller as discovery's own message, which names the file.
      if (path === 'gone.ts') throw new Error('ENOENT');
      return { kind: path in folders ? 'directory' : 'file' } as const;
    },
  };
  const find = (selection: object) => discoverMetrovaFiles(fileSystem, '', selection);
  expect(await find({})).toEqual(['b.metrova.ts', 'parts/a.metrova.js']);
  // A given include replaces the default pattern and doesn't add to it, so b.metrova.ts is missing
  // here.
  expect(await find({ include: ['**/*.test.ts'] })).toEqual(['parts/a.test.ts']);
  expect(await find({ exclude: ['parts/**'] })).toEqual(['b.metrova.ts']);
  await expect(find({ files: ['gone.ts'] })).rejects.toThrow('no file of tests at gone.ts');
});
