/*
 * Tests when a change of saved parameter values leads to a new build and when it doesn't.
 * `showModel` starts a host whose middleware completes the caller's parameters from a JSON file,
 * and returns helpers to save that file, wait for a picture and list the builds. The box is 1
 * wide, so the width shown equals the scale in use. Some tests swap the file system for one that
 * reports no changes or whose content differs from read to read.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createKernelSuccess } from '../../contracts/results.ts';
import { adaptInlineFileSystem } from '../../memory-file-system/index.ts';
import { defineMiddlewareV2 } from '../../plugins/capability-factories.ts';
import { startHost } from '../fixtures/start-host.ts';
import { filesReadBy } from '../fixtures/files-read-by.ts';

const savedPath = 'a.box.json';

/** Shows a model that is as wide as its scale, which a file gives where the caller doesn't. */
async function showModel({
  watch = true,
  openFileSystem = adaptInlineFileSystem,
}: { readonly watch?: boolean; readonly openFileSystem?: typeof adaptInlineFileSystem } = {}) {
  // Counts the completions that got as far as reading the file; `save` waits on it.
  let completions = 0;
  const savedValues = defineMiddlewareV2({
    id: 'saved',
    name: 'Saved values',
    resolve: () => [{ path: savedPath }],
    async completeParameters({ parameters }, { filesystem, describe }) {
      const described = await describe();
      if (!described.success) return described;
      const saved = JSON.parse(await filesystem.readFile(savedPath, 'utf8'));
      completions += 1;
      // Later spreads win: the caller's value, then the saved one, then the model's default.
      return createKernelSuccess({ ...described.data.defaults, ...saved, ...parameters });
    },
  });
  const { client, kernel, files } = await startHost({
    files: { 'a.box': '1', [savedPath]: '{ "scale": 2 }' },
    runtime: { middleware: [savedValues()] },
    openFileSystem,
  });
  const document = client.open({ source: { path: 'a.box' }, watch });
  const view = document.view();
  // The first picture, 2 wide, has to be finished before the calls are cleared. Otherwise its
  // evaluation could turn up in `builds()`.
  await view.read();
  kernel.calls.length = 0;
  return {
    document,
    kernel,
    files,
    builds: () => kernel.calls.filter((call) => call.startsWith('evaluate')),
    /** Waits until the client has a picture of this width. */
    shows: (width: number) =>
      eventually(async () => {
        const content = `<svg width="${width}" fill="black"/>`;
        expect(await view.read()).toMatchObject({ rendering: { artifact: { content } } });
      }),
    /** Settles once the host has looked what the file makes of the parameters. */
    async save(text: string) {
      // Noted before the write, since the host may react before `writeFile` settles, and that
      // completion would then be missed.
      const before = completions;
      await files.writeFile(savedPath, text);
      await eventually(() => expect(completions).toBeGreaterThan(before));
    },
  };
}

test('a value that is chosen and then saved is built once', async () => {
  const { document, builds, save, shows } = await showModel();
  await document.update({ parameters: { scale: 5 } });
  await save('{ "scale": 5 }');
  // Without the caller's 5 the saved 5 takes its place, so the completed parameters are the same
  // and the first build still serves.
  await document.update({ parameters: {} });
  await shows(5);
  expect(builds()).toEqual(['evaluate 5']);
});

test.each([
  ['goes on', 'the same value', '{"scale":3}', false, ['evaluate 3']],
  ['ends', 'another value', '{ "scale": 4 }', true, ['evaluate 3', 'evaluate 4']],
])('a running build %s when %s is saved', async (_, __, text, isStopped, expectedBuilds) => {
  const { kernel, builds, save, shows } = await showModel();
  // Holds the build of scale 3 while the file is saved once more, so that the outcome can be seen
  // in its abort signal.
  const held = kernel.hold('evaluate');
  await save('{ "scale": 3 }');
  const signal = await held.reached;
  // In the first case only the spacing differs: the file has changed, but the values it gives have
  // not.
  await save(text);
  await eventually(() => expect(signal?.aborted).toBe(isStopped));
  held.release();
  await shows(JSON.parse(text).scale);
  expect(builds()).toEqual(expectedBuilds);
});

test('what is looked at stays while the value before it is saved, but not when others come', async () => {
  const { document, save, shows } = await showModel();
  await document.update({ parameters: { scale: 5 } });
  // The transient 6 lies over the chosen 5. Saving 5 changes nothing beneath it, so 6 stays in
  // view.
  await document.update({ parameters: { scale: 6 }, transient: true });
  await save('{ "scale": 5 }');
  await document.export('txt'); // after an evaluation, if there were one
  await shows(6);
  await document.update({ parameters: {} });
  await document.update({ parameters: { scale: 6 }, transient: true });
  // Now the value beneath comes from the file and goes from 5 to 7, which ends the transient 6.
  await save('{ "scale": 7 }');
  await shows(7);
});

test('a model whose values were saved since can still be built for an export', async () => {
  const { document, kernel, files } = await showModel({ watch: false });
  await document.update({ parameters: { scale: 5 } });
  // With `watch` off the host doesn't follow this write. The file now gives the value that the
  // caller chose, so the export must still come out 5 wide.
  await files.writeFile(savedPath, '{ "scale": 5 }');
  kernel.boxes.clear(); // its geometry is lost
  const bytes = new TextEncoder().encode('width 5');
  expect(await document.export('txt')).toMatchObject({ files: [{ bytes }] });
});

test('saved values count at once, though the host has heard nothing of them', async () => {
  const { document, files, shows } = await showModel({
    openFileSystem: (memory) => ({
      ...adaptInlineFileSystem(memory),
      // The watch says it is ready and then stays silent: no change is reported, and `closed`
      // never settles.
      watchReady: () => ({
        ready: Promise.resolve(),
        closed: new Promise(() => undefined),
        unsubscribe() {},
      }),
    }),
  });
  await files.writeFile(savedPath, '{ "scale": 4 }');
  // Only this update can bring the new value in, so completing has to read the file again.
  await document.update({ parameters: {} });
  await shows(4);
});

test('values that are saved again and again while they are read are built in the end', async () => {
  // Each read of the saved file gives a larger scale, from 1 up to 6, where it settles. Until then
  // two reads in a row never agree.
  let reads = 0;
  const { shows } = await showModel({
    openFileSystem: (memory) =>
      filesReadBy(memory, async (path) =>
        path === savedPath
          ? new TextEncoder().encode(`{ "scale": ${Math.min((reads += 1), 6)} }`)
          : memory.readFile(path),
      ),
  });
  await shows(6);
});
