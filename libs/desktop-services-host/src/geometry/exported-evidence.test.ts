import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { InternalAuthority } from '@zorlen/filesystem';
import { qivClientExporter } from '@zorlen/metrova-runs';
import { parameterEntryPath } from '@zorlen/parameters';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startKernelHost } from '../fixtures/start-kernel-host.ts';

const plate = (height: number) => `
  const { cuboid } = require('@jscad/modeling').primitives;
  const main = ({ width = 20 }) => cuboid({ size: [width, 10, ${height}] });
  const getParameterDefinitions = () => [{ name: 'width', type: 'float', initial: 20 }];
  module.exports = { main, getParameterDefinitions };`;

test('a model is exported again only when something of it has changed, and with parameters that it has', async () => {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-evidence-')));
  const root = join(folder, 'project');
  const write = async (path: string, text: string) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  };
  await write('plate.js', plate(2));
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(root);
  onTestFinished(async () => {
    await authority.close();
    await rm(folder, { recursive: true });
  });
  const client = startKernelHost(authority, root);
  const open = vi.spyOn(client, 'open');
  const exporter = await qivClientExporter({ client });
  expect(exporter.extensions).toContain('scad');
  const exports = async () => {
    const artifact = await exporter.export({ file: 'plate.js', format: 'glb' });
    if (!artifact.success) throw new Error(artifact.diagnostics[0]!.message);
    return Buffer.from(artifact.bytes).toString('base64');
  };

  const first = await exports();
  expect(await exports()).toBe(first);
  expect(open).toHaveBeenCalledTimes(1);
  await write('plate.js', plate(3));
  const higher = await exports();
  expect(higher).not.toBe(first);
  const values = {
    activeGroup: 'default',
    groups: { default: { values: { width: 40 } } },
  };
  await write(parameterEntryPath('plate.js'), JSON.stringify(values));
  expect(await exports()).not.toBe(higher);
  expect(open).toHaveBeenCalledTimes(3);

  const exportWith = (parameters: object) =>
    exporter.export({ file: 'plate.js', format: 'glb', parameters: { ...parameters } });
  expect(await exportWith({ width: 50 })).toMatchObject({ success: true });
  await write('lid.scad', '/* [Size] */\nwidth = 5;\n/* [Hidden] */\ncube(width);');
  const lid = { file: 'lid.scad', format: 'glb', parameters: { width: 4, $fn: 8 } } as const;
  expect(await exporter.export(lid)).toMatchObject({ success: true });
  expect(await exportWith({ widht: 50 })).toMatchObject({
    success: false,
    diagnostics: [{ message: 'plate.js declares no parameter "widht", only width.' }],
  });
});
