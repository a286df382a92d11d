/*
 * Joins a ModelHost to a kernel dispatcher through a message channel, with files in memory, and
 * checks what looks and listeners get from its builds. One helper sets up the pair, and another
 * adds a look and turns an edit into a promise of the state that follows. Edits have to be awaited
 * one after the other, because they share the callback that settles them. The last test holds a
 * kernel in the middle of its work to control how two builds overlap.
 */
import { readGlbChunks } from '@zorlen/gltf/topology';
import { wrapMessagePort } from '@zorlen/rpc';
import { defineRuntime, type RuntimeDefinition } from '@zorlen/runtime';
import { createDocumentWorkerDispatcher } from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { nativeKernelsFrameType } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createDesktopRuntimeImplementation } from '../../../packages/desktop-runtime/src/desktop-runtime.ts';
import { BoxKernel } from '../../../packages/runtime/src/host/fixtures/box-kernel.ts';
import { Look, type ShownPicture } from './look.ts';
import type { ModelListener, ModelState } from './model-builder.ts';
import { ModelHost } from './model-host.ts';
import { Output } from './output.ts';

/** A host with what it tells of its models. */
function startHost(runtime: RuntimeDefinition, told: Partial<ModelListener>) {
  // ModelHost asks for the colour scheme as it is constructed. The bare EventTarget accepts its
  // listener and has no matches, so pictures with themes are light.
  vi.stubGlobal('matchMedia', () => new EventTarget());
  const { port1, port2 } = new MessageChannel();
  const files = new MemoryFileSystem();
  const kernelHost = createDocumentWorkerDispatcher({
    port: wrapMessagePort(port1),
    runtime,
    openFileSystem: () => adaptInlineFileSystem(files),
  });
  const ignore = () => undefined;
  const host = new ModelHost(
    port2,
    {
      onState: ignore,
      onDescribed: ignore,
      onOffers: ignore,
      onFirstPicture: ignore,
      onLog: ignore,
      onRestart: ignore,
      ...told,
    },
    ignore,
  );
  onTestFinished(() => {
    host.close();
    kernelHost.dispose('the test is over');
    port1.close();
  });
  return { host, kernelHost, files };
}

/** Builds a model. `edit` gives its state and the number of its shapes after an edit. */
function openModel(path = 'box.scad') {
  const look = new Look();
  let tell: (state: ModelState) => void = () => undefined;
  const runtime = createDesktopRuntimeImplementation({
    nativeKernels: async () => ({ type: nativeKernelsFrameType, store: '', kernels: [] }),
  });
  const { host, files } = startHost(runtime, {
    // Only an outcome settles an edit; the building state comes before it and is passed over.
    onState: (state) => state.name !== 'building' && tell(state),
  });
  const edit = async (text: string) => {
    await files.writeFile(path, text);
    // The callback is in place before the build is asked for, so its outcome can't be missed.
    const built = new Promise<ModelState>((resolve) => (tell = resolve));
    // Until a picture has been shown, the model is opened; after that the same document is built
    // again.
    if (look.shown.value) host.buildAnew();
    else host.open({ source: { path } }, [look]);
    const { name } = await built;
    // Counts what the look still shows, which after a faulty build is the picture from before.
    return [name, countShapes(look.shown.value)];
  };
  /** Reads the picture at once, while the model is still built, and looks away. */
  const editAndRead = async (text: string) => {
    await files.writeFile(path, text);
    host.buildAnew();
    // An earlier call has left the look, so it needs a subscription again before it can be left
    // during the reading.
    host.show(look);
    const reading = host.readPicture(look.shown.value!.picture);
    // Closes the look's view while the reading waits, which mustn't end it, as readPicture opens a
    // view of its own.
    host.leave(look);
    return countShapes(await reading);
  };
  return { edit, editAndRead };
}

/**
 * No picture and a GLB without meshes both count as 0.
 */
function countShapes(shown: ShownPicture | undefined): number {
  const meshes = shown && readGlbChunks(shown.content as Uint8Array)?.json['meshes'];
  return (meshes as readonly unknown[] | undefined)?.length ?? 0;
}

test('a fault that leaves nothing of a model leaves its last good shape', async () => {
  const { edit: after } = openModel();
  expect(await after('cube(1);')).toEqual(['current', 1]);
  for (const broken of ['cube(1);\nfoo = ', 'assert(false);\ncube(1);', 'cubx(1);']) {
    // The 1 is the cube of the first edit, which the look keeps.
    expect(await after(broken)).toEqual(['faulty', 1]);
  }
  // The cube comes before the failed assertion and is left over. With one mesh the picture isn't
  // empty, so it is shown in spite of the issue.
  expect(await after('cube(1);\nassert(false);\nsphere(1);')).toEqual(['current', 1]);
  // A module that isn't called gives an empty model without any issue, so here the empty picture
  // does replace the last one.
  expect(await after('module lid() cube(1);')).toEqual(['current', 0]);
});

test('a function that returns nothing yet leaves the last good shape', async () => {
  const { edit } = openModel('box.manifold.ts');
  const after = (lines: string) =>
    edit(`import { Manifold } from 'manifold-3d/manifoldCAD';\nexport default () => {${lines}};`);
  expect(await after('return Manifold.cube(1);')).toEqual(['current', 1]);
  expect(await after('const box = Manifold.cube(1);')).toEqual(['faulty', 1]);
  // An empty list is a result, unlike a missing return, so the shape goes.
  expect(await after('return [];')).toEqual(['current', 0]);
});

test('a picture that is read while the model is built is of what is saved by now', async () => {
  const { edit, editAndRead } = openModel();
  // The first build gives the look the picture that editAndRead asks for.
  await edit('cube(1);');
  // The look still had one shape from the cube, so 0 shows that the reading waited for the new
  // build.
  expect(await editAndRead('module lid() cube(1);')).toBe(0);
  expect(await editAndRead('sphere(1);')).toBe(1);
  expect(await editAndRead('cube(2);')).toBe(1);
  // Files aren't made of what an error has left, though it may be looked at.
  const broken = editAndRead('cube(1);\nassert(false, "too thin");\nsphere(1);');
  await expect(broken).rejects.toThrow('too thin');
});

test('what a build has printed goes when another one takes its place', async () => {
  const output = new Output();
  const kernel = new BoxKernel();
  const { host, kernelHost, files } = startHost(defineRuntime({ kernels: [kernel.registration] }), {
    onState: ({ name }) => name === 'building' && output.beginBuild(),
    onLog: (entries) => output.add(entries),
  });
  const buildAndPrint = async (text: string, begin: () => void) => {
    // The hold has to be set before the build begins, or the kernel could be past this point
    // already.
    const held = kernel.hold('evaluate');
    await files.writeFile('a.box', text);
    begin();
    await held.reached;
    kernelHost.print({ level: 'info', message: text, origin: { component: 'console' } });
    // The print reaches the output through the message channel, so it isn't there at once.
    await expect.poll(() => output.lines.value.at(-1)?.text).toBe(text);
    return held;
  };
  const first = await buildAndPrint('1', () => host.open({ source: { path: 'a.box' } }, []));
  // Not awaited yet: the call has already set its own hold when the first build is let go on the
  // next line.
  const second = buildAndPrint('2', () => host.buildAnew());
  first.release();
  (await second).release();
  // The line of the first build went when the second one was told as building.
  expect(output.lines.value.map(({ text }) => text)).toEqual(['2']);
});
