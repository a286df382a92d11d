/*
 * Runs the OpenSCAD kernel in a real document host, with files in memory and a message channel
 * between host and client. The first tests export a model as GLB and compare its width, a single
 * number that shows which values and files went into it. The last one needs no host: it
 * initializes the kernel directly and looks at what is logged.
 */
import { readFile } from 'node:fs/promises';
import type { JsonObject } from '@zorlen/core';
import { provideDiagnosticsLog } from '@zorlen/diagnostics-log';
import { readGlbJson } from '@zorlen/gltf';
import { wrapMessagePort } from '@zorlen/rpc';
import {
  defineRuntime,
  resolveRuntimePluginDefinition,
  type KernelOperations,
  type KernelRuntime,
} from '@zorlen/runtime';
import { createUtilityRuntimeClient } from '@zorlen/runtime/client';
import { createDocumentWorkerDispatcher } from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, onTestFinished, test, vi } from 'vitest';
import { desktopPlovaniteKernel } from './plovanite-kernel.ts';

/** Gives for a model of the files how wide its picture is, in millimetres. */
function startHost(files: MemoryFileSystem) {
  const { port1, port2 } = new MessageChannel();
  const host = createDocumentWorkerDispatcher({
    port: wrapMessagePort(port1),
    runtime: defineRuntime({ kernels: [desktopPlovaniteKernel()] }),
    // The host reads the same object that the test writes to, so a test can change a file between
    // two exports.
    openFileSystem: () => adaptInlineFileSystem(files),
  });
  const client = createUtilityRuntimeClient({
    origin: 'test',
    wrappedPort: wrapMessagePort(port2),
  });
  // The client says goodbye while the host still answers, and the port is closed last.
  onTestFinished(async () => {
    await client.terminate();
    host.dispose('the test is over');
    port1.close();
  });
  return async (path: string, parameters: JsonObject = {}) => {
    const exported = await client.open({ source: { path }, parameters }).export('glb');
    // Throws the text of the first issue, by which a test can recognize a model that fails.
    if (!exported.success) throw new Error(exported.issues[0]?.message);
    const { accessors = [] } = readGlbJson(exported.files[0]!.bytes);
    // The first number of each bound is x. Accessors without bounds are passed over, and the width
    // reaches from the least to the greatest x of all the others.
    const ends = accessors.flatMap(({ min, max }) => (min && max ? [min[0]!, max[0]!] : []));
    // GLB measures in metres, so 0.03 becomes 30. Rounding to three places takes away what
    // floating point adds.
    return Number(((Math.max(...ends) - Math.min(...ends)) * 1000).toFixed(3));
  };
}

test('a kernel host builds OpenSCAD models, and anew when an included file has changed', async () => {
  const files = new MemoryFileSystem();
  await files.writeFile(
    'box.scad',
    'include <lib/size.scad>\nwidth = 10;\ncube([width, depth, 1]);',
  );
  await files.writeFile('lib/size.scad', 'depth = 20;');
  const widthOf = startHost(files);
  // The parameter wins over `width = 10` in the file.
  expect(await widthOf('box.scad', { width: 30 })).toBe(30);
  // Only the included file changes. Its new cube reaches from 40 to 43, beyond the box that ends
  // at 30, so 43 proves that the file was read again.
  await files.writeFile('lib/size.scad', 'depth = 20; translate([40, 0, 0]) cube(3);');
  expect(await widthOf('box.scad', { width: 30 })).toBe(43);
});

test('an OpenSCAD model takes the objects of a 3MF file in their places and size', async () => {
  const files = new MemoryFileSystem();
  // In centimetres: a box 3 mm wide, and its mirror image that reaches into it.
  const boxes = await readFile(new URL('fixtures/boxes.3mf', import.meta.url));
  await files.writeFile('parts/boxes.3mf', boxes);
  // The two imports test different things: the centred one sets the left end of the picture, and
  // the other is cut out of a cube that ends at 4. From there, a width of 6.5 puts the left end at
  // -2.5, where a centred import 5 mm wide begins.
  await files.writeFile(
    'model.scad',
    `import("parts/boxes.3mf", center = true);
     difference() { translate([0, 9, 0]) cube([4, 1, 1]); import("parts/boxes.3mf"); }`,
  );
  expect(await startHost(files)('model.scad')).toBe(6.5);
  // A 3MF file is a ZIP archive, which has its directory at the end, so the first 500 bytes alone
  // can't be opened.
  await files.writeFile('parts/boxes.3mf', boxes.subarray(0, 500));
  await expect(startHost(files)('model.scad')).rejects.toThrow('boxes.3mf is damaged');
});

test('the log tells once in a process which engine runs', async () => {
  const log = vi.fn();
  // The log and the environment belong to the whole process, so both are put back when the test is
  // over.
  provideDiagnosticsLog(() => ({ log, flush: async () => undefined, filePath: '' }));
  vi.stubEnv('QIV_DESKTOP_LOG_DIR', '/logs');
  onTestFinished(() => {
    provideDiagnosticsLog(undefined);
    vi.unstubAllEnvs();
  });
  // Gives the kernel's own operations, so that `initialize` can be called without a host.
  const kernel = await resolveRuntimePluginDefinition<KernelOperations>(
    'kernel',
    desktopPlovaniteKernel(),
  );
  const runtime = { logger: { log: vi.fn() }, tracer: {} } as unknown as KernelRuntime;
  await kernel.initialize(undefined, runtime);
  // The second call stands for another start of the kernel in the same process, which mustn't log
  // again.
  await kernel.initialize(undefined, runtime);
  expect(log).toHaveBeenCalledExactlyOnceWith('info', 'kernel.engine', {
    kernelId: 'plovanite',
    version: expect.stringMatching(/^\d+$/), // it changes with what models come out as
    backend: 'manifold-3d',
    versions: process.versions,
  });
});
