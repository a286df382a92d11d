/*
 * Checks through a client how a started host evaluates, shows, changes and exports documents. The
 * models are short texts that add up to a width, such as `3 + side.txt`, and the `scale` parameter
 * multiplies it, so most expectations come down to one number. Where order matters, a test holds
 * the kernel at a step, sends further requests while it waits, and then releases it. Recorded
 * kernel calls and the boxes left over show whether work was repeated and whether native results
 * were let go.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DocumentEvents } from '../../client/documents/runtime-document.ts';
import { BoxKernel } from '../fixtures/box-kernel.ts';
import { startHost } from '../fixtures/start-host.ts';

const source = { path: 'a.box' };
const bytesOf = (text: string) => new TextEncoder().encode(text);
/**
 * Black is the default colour of the drawing, so this fits views that were given no colour. It is
 * matched with `toMatchObject`, which lets a real answer carry more fields.
 */
const drawing = (width: number) => ({
  rendering: { success: true, artifact: { content: `<svg width="${width}" fill="black"/>` } },
});

test('a model is evaluated, shown, changed and exported', async () => {
  const { client, kernel } = await startHost({
    files: { 'a.box': '3 + side.txt', 'side.txt': '4' },
  });
  const document = client.open({ source });
  const view = document.view();
  expect(await document.evaluation()).toMatchObject({
    evaluation: {
      success: true,
      kernelId: 'box',
      sourceRevision: { entry: 'a.box', files: { 'a.box': expect.any(String) } },
      views: [{ id: 'drawing', options: { defaults: { colour: 'black' } } }, { id: 'model' }],
      exports: [{ id: 'text', extension: 'txt' }],
    },
  });
  // 3 from the model and 4 from `side.txt` make 7. The scale of 2 below turns that into 14.
  expect(await view.read()).toMatchObject(drawing(7));
  await document.update({ parameters: { scale: 2 } });
  expect(await view.read()).toMatchObject(drawing(14));
  expect(await document.export('txt')).toMatchObject({
    success: true,
    exportId: 'text',
    files: [{ name: 'box.txt', mimeType: 'text/plain', bytes: bytesOf('width 14') }],
  });
  // One evaluation for the opening and one for the update: neither the two reads nor the export
  // may add another.
  expect(kernel.calls.filter((call) => call.startsWith('evaluate'))).toHaveLength(2);
  // The box of the first evaluation must be gone once the second has replaced it.
  expect(kernel.boxes.size).toBe(1);
});

test('the files of a model are told before it runs, since it may never end', async () => {
  const { client, kernel } = await startHost({
    files: { 'a.box': '3 + side.txt', 'side.txt': '4' },
  });
  // The evaluation can't finish until the release below, so `told` resolves only if the sources
  // are announced while the kernel is still at work. Were they told afterwards, the test would
  // hang at that wait.
  const held = kernel.hold('evaluate');
  const document = client.open({ source });
  const { promise: told, resolve } = Promise.withResolvers<DocumentEvents['sources']>();
  document.on('sources', resolve);
  expect(Object.keys((await told).files)).toEqual(['a.box', 'side.txt']);
  held.release();
  // The revision in the result must be the one announced earlier, not a second reading.
  expect(await document.evaluation()).toMatchObject({ evaluation: { sourceRevision: await told } });
});

test('a lasting update starts from the lasting values, not from those that were looked at', async () => {
  const { client } = await startHost({ files: { 'a.box': '1' } });
  const document = client.open({ source, parameters: { scale: 2 } });
  const view = document.view();
  await document.update({ parameters: { scale: 5 }, transient: true });
  expect(await view.read()).toMatchObject(drawing(5));
  // A transient update without parameters keeps those looked at last, so the width stays 1 × 5.
  await document.update({ evaluateOptions: {}, transient: true });
  expect(await view.read()).toMatchObject(drawing(5));
  // A lasting update without parameters goes back to the committed scale, which is still the 2
  // from the opening: 1 × 2.
  await document.update({});
  expect(await view.read()).toMatchObject(drawing(2));
});

test('a faulty model tells its fault, and works again once its file is mended', async () => {
  const { client, files, told } = await startHost({ files: { 'a.box': '3 + side.txt' } });
  await files.writeFile('side.txt', 'wide');
  const document = client.open({ source });
  const view = document.view();
  const fault = { success: false, issues: [{ message: 'side.txt tells no width.' }] };
  expect(await document.evaluation()).toMatchObject({ evaluation: fault });
  expect(await view.read()).toMatchObject({ rendering: fault });
  // A faulty model is an answer and not a rejection: the evaluation, the view and the export
  // resolve with the same issues.
  expect(await document.export('txt')).toMatchObject(fault);
  expect(told('state')).toContainEqual({ state: 'error', detail: 'side.txt tells no width.' });

  await files.writeFile('side.txt', '2');
  // An update without any change reads the disk again, so the mended file counts: 3 + 2 makes 5.
  await document.update({});
  expect(await view.read()).toMatchObject(drawing(5));
});

// Each row gives a file name, its text and the endings that the advice should name. The last three
// rows expect no advice: one imports both libraries, one imports a library that neither kernel
// names, and one has the plain `js` ending.
test.each([
  ['a.box.js', `import 'lattice/cells'`, ['.lattice.js']],
  ['a.box.js', 'from lattice.cells import *', ['.lattice.js']],
  ['a.py', `const box = require('box')`, ['.js']],
  ['a.box.js', `import 'lattice'; import 'box'`, []],
  ['a.box.js', `import 'other'`, []],
  ['a.js', `import 'lattice'`, []],
])('a faulty %s with %j is told to end in %j', async (path, text, endings) => {
  const kernels = [
    { id: 'box', extensions: ['box.js', 'js'], scripts: { library: 'box' } },
    { id: 'lattice', extensions: ['lattice.js', 'py'], scripts: { library: 'lattice' } },
  ].map((names) => new BoxKernel({ names }).registration);
  const { client } = await startHost({ runtime: { kernels }, files: { [path]: text } });
  const advice = endings.map((ending) => expect.stringContaining(`ends in "${ending}", not in`));
  // The advice comes before the kernel's own fault. Arrays have to match in length, so a row
  // without endings also proves that nothing was added.
  const issues = [...advice, `${path} tells no width.`].map((message) => ({ message }));
  expect(await client.open({ source: { path } }).evaluation()).toMatchObject({
    evaluation: { success: false, issues },
  });
});

test('a file without a kernel is refused by name', async () => {
  const { client } = await startHost({ files: { 'a.step': '' } });
  const step = { path: 'a.step' };
  const issues = [
    {
      code: 'KERNEL_CAPABILITY_MISSING',
      message: expect.stringMatching(/^No kernel handles "\.step"/),
    },
  ];
  // Both ways to ask resolve with the issue, so a client needs no separate handling for a file
  // that no kernel takes.
  expect(await client.open({ source: step }).evaluation()).toMatchObject({
    evaluation: { issues },
  });
  expect(await client.describe({ source: step })).toMatchObject({ success: false, issues });
});

test('files of an update are written, also when a newer update takes its place', async () => {
  const { client, kernel, files } = await startHost({ files: { 'a.box': '1' } });
  const held = kernel.hold('evaluate');
  const document = client.open({ source });
  await held.reached;
  // The next update overtakes this one before the held kernel goes on. Its file has to reach the
  // disk all the same, because the newer model reads it: 1 + 10 makes 11.
  void document.update({ stage: { 'side.txt': '10' } });
  const last = document.update({ stage: { 'a.box': '1 + side.txt' } });
  held.release();
  await last;
  expect(await document.view().read()).toMatchObject(drawing(11));
  expect(await files.readFile('side.txt', 'utf8')).toBe('10');
});

test('an export gets the model as it was asked for, whatever is changed or looked at meanwhile', async () => {
  const { client, kernel, delivered } = await startHost({ files: { 'a.box': '1' } });
  const document = client.open({ source });
  const held = kernel.hold('evaluate');
  void document.update({ parameters: { scale: 2 } });
  // Asked for after the lasting scale of 2 and before the transient 3. The export must give 2,
  // while the view goes on to show 3.
  const exported = document.export('txt');
  void document.update({ parameters: { scale: 3 }, transient: true });
  await held.reached;
  held.release();
  expect(await exported).toMatchObject({ files: [{ bytes: bytesOf('width 2') }] });
  expect(await document.view().read()).toMatchObject(drawing(3));

  // Something to look at took the place of the lasting evaluation: the export sees to it.
  const overtaken = kernel.hold('resolve');
  // This lasting evaluation is stopped at `resolve` and overtaken by the transient scale of 6
  // before anything has pinned it. The export comes after both and must still give 5, the latest
  // lasting value.
  void document.update({ parameters: { scale: 5 } });
  await overtaken.reached;
  void document.update({ parameters: { scale: 6 }, transient: true });
  const late = document.export('txt');
  await delivered();
  overtaken.release();
  expect(await late).toMatchObject({ files: [{ bytes: bytesOf('width 5') }] });
});

test('a view whose options shape the geometry has it built, and only once', async () => {
  const { client, kernel } = await startHost({ files: { 'a.box': '1' } });
  const document = client.open({ source });
  const view = document.view({ options: { lid: true } });
  await view.read();
  // Only the colour differs from the first request, so the box that was built with the lid serves
  // again. The export adds no build either, which leaves the two calls below.
  await view.update({ options: { lid: true, colour: 'red' } });
  await document.export('txt');
  expect(kernel.calls.filter((call) => call.startsWith('evaluate'))).toEqual([
    'evaluate 1',
    'evaluate 1 with lid',
  ]);
  document.close();
  // Closing doesn't wait for the lane to tidy up. The description takes a turn in the same lane,
  // so the boxes are counted after that.
  await client.describe({ source });
  expect(kernel.boxes.size).toBe(0);
});

test('who names no view may give options for several', async () => {
  const { client } = await startHost({ files: { 'a.box': '1' } });
  const document = client.open({ source });
  // The drawing refuses these options together when it is named. Without a name they are accepted,
  // and the colour still reaches the drawing.
  const options = { colour: 'red', finish: 'matt' };
  expect(await document.view({ options }).read()).toMatchObject({
    rendering: { artifact: { content: '<svg width="1" fill="red"/>' } },
  });
  expect(await document.view({ view: 'drawing', options }).read()).toMatchObject({
    rendering: { issues: [{ code: 'VIEW_OPTIONS_INVALID' }] },
  });
});

// The columns are the test's name, whether the kernel can take snapshots, and the evaluate calls
// expected once the export is done. A restored box adds no call, while a rebuilt one adds a
// second.
test.each([
  ['a lost handle is restored from its snapshot', true, ['evaluate 1']],
  ['without a snapshot the model is built again', false, ['evaluate 1', 'evaluate 1']],
])('%s', async (_, snapshots, evaluations) => {
  const kernel = new BoxKernel({ snapshots });
  const { client, files } = await startHost({ files: { 'a.box': '1' }, kernel });
  // Without watching, the file written further down doesn't set off an evaluation of its own,
  // which would hide the case under test.
  const document = client.open({ source, watch: false });
  await document.evaluation();
  // Drops the native boxes behind the host's back, so the evaluation it remembers points to a
  // handle that no longer exists.
  kernel.boxes.clear();
  expect(await document.export('txt')).toMatchObject({ success: true });
  expect(kernel.calls.filter((call) => call.startsWith('evaluate'))).toEqual(evaluations);
  expect(kernel.boxes.size).toBe(1);

  // Other sources would give another model under the same name.
  if (snapshots) return;
  kernel.boxes.clear();
  // The box must be rebuilt, but the file now says 2 where the evaluation was made from 1. The
  // export has to refuse instead of passing off a different model.
  await files.writeFile('a.box', '2');
  expect(await document.export('txt')).toMatchObject({ issues: [{ code: 'SOURCE_CHANGED' }] });
});

test('what takes too long is stopped and told', async () => {
  const { client, kernel, told } = await startHost({ files: { 'a.box': '1' } });
  // Just these two timers are faked, so other scheduling goes on as usual while the test moves the
  // clock by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Runs when the test ends, also after a failure, so the fake clock can't leak into later tests.
  onTestFinished(() => void vi.useRealTimers());
  client.setOperationTimeout(500);
  const held = kernel.hold('evaluate');
  const document = client.open({ source, parameters: { scale: 2 } });
  const overdue = expect(document.evaluation()).rejects;
  // The kernel must have begun before the clock moves, since the test needs the signal that was
  // handed to it.
  const signal = await held.reached;
  vi.advanceTimersByTime(500);
  await overdue.toMatchObject({ code: 'OPERATION_TIMEOUT' });
  await eventually(() => expect(signal?.aborted).toBe(true));
  held.release();
  client.setOperationTimeout(0);
  // The timed-out evaluation left the inputs alone, so an empty update starts from the scale of 2
  // given at the opening.
  await document.update({});
  expect(await document.view().read()).toMatchObject(drawing(2));
  // The array has to match in length too: the timeout is reported once, and the later success adds
  // no error.
  expect(told('errorEvent')).toMatchObject([{ code: 'OPERATION_TIMEOUT', phase: 'evaluate' }]);
});
