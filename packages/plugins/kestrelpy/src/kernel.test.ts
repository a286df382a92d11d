/*
 * Runs the plugin's kernel from end to end on small Python models, with a played closure in place
 * of the packaged one. Each test starts a kernel of its own over files in memory, and goes from
 * describing or evaluating a model to rendering and exporting its handle. The failures cover a
 * model that is refused, one that throws and one that ends its process.
 */
import { canRun } from '@zorlen/core/testing';
import { readCadTopology, readGlbChunks, readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import type { PythonModelHandle } from '@zorlen/native-kernels/python-kernel';
import { offerPlayedKernel } from '@zorlen/native-kernels/testing';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { makePlayedClosure } from './fixtures/played-closure.ts';

/**
 * The second box has no name, so that a generated one shows up in the topology.
 */
const crate = `
from kestrelpy import Box

def main(width: float = 40, name: str = "Crate"):
    return [Box(width, 20, 5, name=name), Box(1, 1, 1)]
`;

// Skipped where this Python can't be run.
describe.runIf(canRun('/usr/bin/python3'))('a Python model of NURBS solids', () => {
  let withdraw: () => void;
  beforeAll(() => {
    withdraw = offerPlayedKernel(makePlayedClosure);
  });
  afterAll(() => withdraw());

  async function start(files: Readonly<Record<string, string>>) {
    // Imported only here, after `beforeAll` has offered the played kernel: the plugin is settled
    // once, when its module is loaded, and would be undefined without a deployment.
    const { kestrelpy } = await import('./index.ts');
    const started = await startKernel<PythonModelHandle>(kestrelpy!(), files);
    // Registered for the running test, so that its kernel is disposed of even if an expectation
    // fails.
    onTestFinished(() => started.dispose());
    return started;
  }

  test('tells its parameters, and is shown and exported', async () => {
    const kernel = await start({ 'crate.kestrelpy.py': crate });
    const entry = 'crate.kestrelpy.py';
    expect(await kernel.describe(entry)).toMatchObject({
      success: true,
      data: { parameters: { defaults: { width: 40, name: 'Crate' } } },
    });
    const handle = await kernel.evaluate(entry, { width: 60, name: 'Lid' });
    const content = { includeEdges: true, includeTopology: true };
    const rendered = await kernel.render(handle, { content });
    // Two boxes of 12 triangles each make 24.
    expect(rendered).toMatchObject({
      issues: [],
      tessellation: { triangles: 24, requested: 'medium' },
    });
    // "Lid" replaces the default name "Crate", and the unnamed box is called by its place, the
    // second.
    const chunks = readGlbChunks(rendered.content as Uint8Array)!;
    expect(readCadTopology(chunks)!['components']).toMatchObject([
      { name: 'Lid' },
      { name: 'Shape 2' },
    ]);

    const { files } = await kernel.export('glb', handle, {
      options: { unit: { length: 'millimeter' } },
    });
    const { accessors, extensions } = readGlbJson(files[0]!.bytes);
    // The file has Y up: the width of 60 stays on X, the height of 5 goes to Y, and the depth of
    // 20 runs from 0 to -20 on Z, so its greatest value is 0. In millimetres the numbers aren't
    // scaled to metres.
    expect(accessors![0]!.max).toEqual([60, 5, 0]);
    // This export asked for neither edges nor topology, so nothing in the file needs an extension.
    expect(extensions).toBeUndefined();
    expect((await kernel.export('gltf', handle)).files).toMatchObject([{ name: 'model.gltf' }]);
    expect((await kernel.export('step', handle)).files).toMatchObject([{ name: 'assembly.step' }]);
  });

  test('is refused with what is wrong, and with what its worker left out', async () => {
    const kernel = await start({
      'wrong.kestrelpy.py': 'def main(size): return size',
      'undeclared.kestrelpy.py': crate,
      'thrown.kestrelpy.py': 'def main(): return 1 / 0',
    });
    const location = { fileName: 'undeclared.kestrelpy.py', startLineNumber: 1, startColumn: 1 };
    const message = 'Kestrelpy analyzer omitted its parameter declaration.';
    // Describing a model answers with a failure and its issues, whereas evaluating one, as below,
    // rejects with the kernel's own error class.
    expect(await kernel.describe('undeclared.kestrelpy.py')).toMatchObject({
      success: false,
      issues: [{ message, code: 'RUNTIME', location }],
    });
    expect(await kernel.describe('wrong.kestrelpy.py')).toMatchObject({
      success: false,
      issues: [{ type: 'compilation', details: { pythonType: 'validation' } }],
    });
    await expect(kernel.evaluate('thrown.kestrelpy.py')).rejects.toMatchObject({
      name: 'KestrelpyKernelError',
      issues: [{ message: 'ZeroDivisionError: division by zero', type: 'runtime' }],
    });
  });

  test('stays when another one ends its own process', async () => {
    // `os._exit` ends the process at once, without an exception that Python could report, so the
    // exit code 9 is all that the message can tell.
    const kernel = await start({
      'crate.kestrelpy.py': crate,
      'crash.kestrelpy.py': 'import os\ndef main(): return os._exit(9)',
    });
    const handle = await kernel.evaluate('crate.kestrelpy.py');
    const crash = kernel.evaluate('crash.kestrelpy.py');
    await expect(crash).rejects.toThrow('The model ended its Python (9).');
    // The handle from before the crash must still give both boxes.
    const { content } = await kernel.render(handle);
    expect(readGlbJson(content as Uint8Array).nodes).toHaveLength(2);
  });
});
