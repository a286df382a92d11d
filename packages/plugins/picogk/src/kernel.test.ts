/*
 * Runs the kernel from end to end against a played worker, which acts on the JSON in the first
 * line of a model. The played files are offered before the plugin is first imported, and withdrawn
 * after all tests. Each test starts a kernel of its own on a small set of files, then follows
 * builds through display, export, snapshots, failures, cancellation and reuse of computed results.
 */
import { readCadTopology, readGlbChunks, readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { offerPlayedKernel } from '@zorlen/native-kernels/testing';
import type { KernelOperations } from '@zorlen/runtime';
import { createComputeCapabilityHost } from '@zorlen/runtime/compute';
import type { KernelIssue } from '@zorlen/types';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { makePlayedClosure } from './fixtures/played-closure.ts';
import type { PicogkHandle } from './handle.ts';

/** A model that has the played worker do something. */
const modelOf = (actions: object) => `// ${JSON.stringify(actions)}\nclass Model {}`;

describe.skipIf(process.platform === 'win32')('a C# model', () => {
  let withdraw: () => void;
  beforeAll(() => {
    withdraw = offerPlayedKernel(makePlayedClosure);
  });
  afterAll(() => withdraw());

  // The plugin is imported here and not at the top, because deployment.ts looks for its packaged
  // files on import. A static import would run before beforeAll has offered the played ones.
  async function start(files: Readonly<Record<string, string>>) {
    const { picogk } = await import('./index.ts');
    const started = await startKernel<PicogkHandle>(picogk!(), files);
    onTestFinished(() => started.dispose());
    return started;
  }

  // Builds a model that is alone in its project.
  const build = async (actions: object) => {
    const kernel = await start({ 'a.picogk.cs': modelOf(actions) });
    return { kernel, handle: await kernel.evaluate('a.picogk.cs') };
  };

  test('tells its parameters, and is shown and exported', async () => {
    // What the worker prints arrives at console.log. The spy keeps it out of the test's output and
    // records it for the check below.
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    const kernel = await start({
      'ball.picogk.cs': modelOf({ parameters: { radius: 3 } }),
      'thumbnail.webp': '',
    });
    expect(await kernel.describe('ball.picogk.cs')).toMatchObject({
      success: true,
      data: { parameters: { defaults: { radius: 3 } } },
    });
    // The given radius of 4 has to win over the default of 3, which the printed line proves.
    const handle = await kernel.evaluate('ball.picogk.cs', { radius: 4 });
    expect(log).toHaveBeenCalledWith('{"radius":4} ball.picogk.cs');
    const { content, tessellation } = await kernel.render(handle);
    const chunks = readGlbChunks(content as Uint8Array)!;
    expect(readGlbJson(content as Uint8Array)).toMatchObject({
      nodes: [
        { name: 'Tip', matrix: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 1, 3, -2, 1] },
        { name: 'Tip 2' },
        {},
      ],
      meshes: [
        { primitives: [{ mode: 4 }] },
        { primitives: [{ mode: 4 }] },
        { primitives: [{ mode: 1 }] },
      ],
      materials: [{ doubleSided: false }, { extensions: { KHR_materials_unlit: {} } }],
      accessors: { length: 5 }, // both copies of the solid have the same
    });
    expect(readCadTopology(chunks)!['components']).toMatchObject([{ id: 'component:tip' }, {}, {}]);
    const counts = { triangles: 8, vertices: 8, elapsed: 6, voxelSize: 0.5, adaptivity: 0.1 };
    // The counts are compared with toEqual, so the report may hold no further defined member.
    expect(tessellation).toEqual(counts);

    const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
    const { files } = await kernel.export('glb', handle, { options });
    // The view places the tip at (1, 3, -2) with y up and in metres, as glTF has it. With z up
    // that is (1, 2, 3), and in millimetres (1000, 2000, 3000). Rounding hides the error of
    // floating-point numbers.
    const [translation] = readGlbJson(files[0]!.bytes).nodes!.map((node) => node.translation);
    expect(translation!.map(Math.round)).toEqual([1000, 2000, 3000]);
    // The topology must survive the change of axes and unit.
    expect(readCadTopology(readGlbChunks(files[0]!.bytes)!)).toBeDefined();
    expect((await kernel.export('gltf', handle)).files).toMatchObject([{ name: 'model.gltf' }]);

    const snapshot = (await kernel.serialize(handle))!;
    expect(await kernel.restore(snapshot)).toEqual(handle);
    // A snapshot may also be the GLB alone, and then gives a handle without tessellation.
    expect(await kernel.restore(handle.glb)).toEqual({ glb: handle.glb });
    // These errors must be thrown at once and not as a rejected promise, hence the function around
    // each call.
    expect(() => kernel.restore({ glb: 'text' })).toThrow('expected GLB bytes');
    const file = { name: 'a', mimeType: 'b', bytes: 'text' };
    expect(() => kernel.restore({ glb: handle.glb, authoredFiles: [file] })).toThrow(
      'Invalid authored file bytes.',
    );
  });

  test('gives the files that it has written itself', async () => {
    const stl = { name: 'print.stl', mimeType: 'model/stl', text: 'solid' };
    const { kernel, handle } = await build({ files: [stl] });
    const { files } = await kernel.export('authoredStl', handle);
    expect(files).toMatchObject([{ name: 'print.stl', mimeType: 'model/stl' }]);
    // The model wrote an STL but no VDB, so the second authored export has nothing to give.
    await expect(kernel.export('authoredVdb', handle)).rejects.toThrow('has written no file');
    expect(await kernel.restore((await kernel.serialize(handle))!)).toEqual(handle);
  });

  test('depends on the sources that are compiled with it, and on all other files', async () => {
    // The files cover each case of the filter: compiled and other sources, a project file, data,
    // what Qiv writes itself, and a source below obj.
    const kernel = await operationsOf({
      'a.cs': modelOf({ sources: ['a.cs', 'parts/b.cs'] }),
      'torn.cs': modelOf({ unreadable: true }),
      'parts/b.cs': '',
      'other.cs': '',
      'a.csproj': '<PackageReference Include="PicoGK" Version="1.0" />',
      'scan.csv': '',
      'qiv.json': '{}',
      'qiv.identity.json': '{}',
      'thumbnail.webp': '',
      'obj/made.cs': '',
    });
    const resolved = async (entryPath: string) =>
      (await kernel.resolve(entryPath)).resolved.toSorted();
    // other.cs is missing here because it isn't compiled with a.cs, although it lies in the same
    // project.
    expect(await resolved('a.cs')).toEqual(['a.cs', 'a.csproj', 'parts/b.cs', 'scan.csv']);
    // The sources of a torn project are unknown, so all mirrored ones count: four .cs files,
    // a.csproj and scan.csv make six. Qiv's own files and obj/made.cs stay out.
    expect(await resolved('torn.cs')).toHaveLength(6);
    // The project file asks for 1.0, which the kernel doesn't run.
    expect(await kernel.warningsOf('a.cs')).toMatchObject([{ code: 'LIBRARY_VERSION_MISMATCH' }]);
  });

  test('is given large files that only it can name', async () => {
    // The s of scan is written as an escape, so a search of the source text for scan.stl finds
    // nothing. Only the running model yields the name.
    const reading = (path: string) => modelOf({ reads: [path] }).replace('scan', '\\u0073can');
    // With one byte more than 1 MiB, scan.stl counts as large and is copied only once a build has
    // missed it. No file is called none.stl, so b.cs must keep its error.
    const kernel = await start({
      'a.cs': reading('scan.stl'),
      'b.cs': reading('none.stl'),
      'scan.stl': ' '.repeat(1024 * 1024 + 1),
    });
    // It is built again once they are known.
    Object.assign(kernel.runtime, { readModelFiles: async () => new Map() });
    // The order matters: the first evaluation rejects and names the file it wants, after which
    // resolve lists it and the same evaluation succeeds.
    await expect(kernel.evaluate('a.cs')).rejects.toMatchObject({ wantedFiles: ['scan.stl'] });
    expect((await kernel.resolve('a.cs'))!.resolved).toContain('scan.stl');
    await expect(kernel.evaluate('a.cs')).resolves.toHaveProperty('glb');
    await expect(kernel.evaluate('b.cs')).rejects.toThrow('none.stl');
  });

  /** Starts the kernel with the operation that tests of kernels seldom need. */
  async function operationsOf(files: Readonly<Record<string, string>>) {
    const started = await start(files);
    const kernel: KernelOperations<never> = (await import('./kernel.ts')) as never;
    const context = (await kernel.initialize({}, started.runtime)) as never;
    // The test has made this context itself, so it must also dispose of it, apart from the started
    // kernel.
    onTestFinished(async () => kernel.onDispose!(context));
    const resolve = async (entryPath: string) =>
      kernel.resolve!({ entryPath }, started.runtime, context);
    return { ...started, resolve };
  }

  // Each row pairs what the worker is told to do with the issue that must come of it. The message
  // is taken out of the issue because it is matched as a part or a pattern, not as a whole.
  test.each([
    [{ thrown: 'no room' }, { message: 'no room', details: { workerType: 'runtime' } }],
    [{ byteLength: 9 }, { message: 'PicoGK C# returned an artifact with an invalid size.' }],
    [{ sha256: 'beef' }, { message: 'PicoGK worker mesh failed its SHA-256 integrity check.' }],
    [{ artifactPath: '../project/a.picogk.cs' }, { message: /outside its private directory/ }],
    [{ prototypes: [] }, { message: 'PicoGK component "tip" is placed, but missing.' }],
    [{ occurrences: 7 }, { message: /answered "build" in a form .* occurrences/s }],
    [{ answer: {} }, { message: 'Expected exactly one of result or error.' }],
    [{ answer: { result: 1, error: { issues: [] } } }, { message: /error/ }],
    [{ crash: 5 }, { message: 'PicoGK C# exited (5).' }],
  ])('that goes wrong in its worker tells how: %j', async (actions, { message, ...issue }) => {
    const kernel = await start({ 'a.cs': modelOf(actions), 'b.cs': modelOf({}) });
    const failure = kernel
      .evaluate('a.cs')
      .catch((error: { issues: KernelIssue[] }) => error.issues);
    // An issue without a place of its own points to the start of the entry file. Rows that expect
    // details are not checked for it.
    const location = { fileName: 'a.cs', startLineNumber: 1, startColumn: 1 };
    const issues = (await failure) as KernelIssue[];
    expect(issues).toMatchObject([
      { code: 'RUNTIME', severity: 'error', ...issue, ...(!('details' in issue) && { location }) },
    ]);
    expect(issues[0]!.message).toMatch(message);
    // A failure must not spoil the kernel. Even after the worker has exited with 5, another model
    // builds.
    await expect(kernel.evaluate('b.cs')).resolves.toHaveProperty('glb');
  });

  test('with an error in its source is no model', async () => {
    const kernel = await start({ 'a.cs': modelOf({ syntax: '; expected' }) });
    // A compile error comes back as an unsuccessful result, where evaluate would reject.
    expect(await kernel.describe('a.cs')).toMatchObject({
      success: false,
      issues: [{ message: '; expected', type: 'compilation', details: { workerType: 'syntax' } }],
    });
  });

  test('that never ends is given up, and its worker stays', async () => {
    const kernel = await start({ 'a.cs': modelOf({ hang: true }), 'b.cs': modelOf({}) });
    // One build runs first, so that the worker is already in use when the endless one begins.
    await kernel.evaluate('b.cs');
    const stop = new AbortController();
    // The build gets a signal of its own, so aborting it leaves the kernel's signal untouched.
    const endless = kernel.evaluate('a.cs', {}, { ...kernel.runtime, signal: stop.signal });
    stop.abort(new Error('enough'));
    await expect(endless).rejects.toThrow('enough');
    await expect(kernel.evaluate('b.cs')).resolves.toHaveProperty('glb');
  });

  test('takes from earlier builds what they have computed, also after its worker has ended', async () => {
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    const kernel = await start({
      'a.cs': modelOf({ sphere: 3 }),
      'b.cs': modelOf({ sphere: 4, claim: 10 }), // tells a false length
      'crash.cs': modelOf({ crash: 5 }),
    });
    // The host lives outside the worker and in memory, so its results outlast a crash.
    const host = createComputeCapabilityHost({ binding: { mode: 'memory' }, workspace: 'worker' });
    onTestFinished(() => host.dispose());
    const evaluate = async (entryPath: string) => {
      // Earlier calls are cleared, so that the first recorded one belongs to this evaluation.
      log.mockClear();
      Object.assign(kernel.runtime, { compute: host.capability(kernel.runtime.signal) });
      await kernel.evaluate(entryPath);
      return log.mock.calls[0]![0] as string;
    };
    // The result that a.cs computes is still reused after crash.cs has ended the worker, so it
    // can't have come from the worker's memory.
    expect(await evaluate('a.cs')).toBe('computed');
    await expect(evaluate('crash.cs')).rejects.toThrow('exited (5)');
    expect(await evaluate('a.cs')).toBe('reused');
    // b.cs claims a wrong length for its result, which must not be kept. Hence its second build
    // computes again.
    expect(await evaluate('b.cs')).toBe('computed');
    expect(await evaluate('b.cs')).toBe('computed');
  });
});
