/*
 * Checks what happens to open documents when the files of their models change: which changes
 * evaluate them again, which don't, and what exports and descriptions get in the meantime. The
 * tests start a host with files in memory, change those, and poll the picture or the failure until
 * the expected one shows. Where something must not happen, a short fixed wait gives it the time to
 * happen before the calls are counted. The formulas in the files are chosen so that the width
 * tells which files and which scale were used.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import { refusal } from '@zorlen/filesystem/client';
import { expect, test } from 'vitest';
import type { RuntimeDocumentView } from '../../client/documents/runtime-document-view.ts';
import { adaptInlineFileSystem, type MemoryFileSystem } from '../../memory-file-system/index.ts';
import { BoxKernel } from '../fixtures/box-kernel.ts';
import { filesReadBy } from '../fixtures/files-read-by.ts';
import { startHost } from '../fixtures/start-host.ts';

const source = { path: 'a.box' };
const bytesOf = (text: string) => new TextEncoder().encode(text);

/** The width of the picture, or what is wrong with the model. */
async function shownIn(view: RuntimeDocumentView): Promise<string> {
  const outcome = await view.read();
  // A superseded read has no rendering to look at, so it is repeated until one holds.
  if (outcome.superseded) return shownIn(view);
  const { rendering } = outcome;
  // Returning the message lets the same polling wait for a picture or for a failure.
  if (!rendering.success) return rendering.issues[0]!.message;
  return /width="(\d+)"/.exec(rendering.artifact.content as string)![1]!;
}

// Each row starts from 3 + 1 = 4. Renaming "new.txt" over "side.txt" gives 3 + 7 = 10, and the
// failures have to name the file at fault.
test.each<[name: string, save: (files: MemoryFileSystem) => Promise<unknown>, shown: string]>([
  ['saved', (files) => files.writeFile('a.box', '5'), '5'],
  ['deleted', (files) => files.unlink('side.txt'), `The file "side.txt" isn't in the project.`],
  [
    'its own and deleted',
    (files) => files.unlink('a.box'),
    `The file "a.box" isn't there. It may have been renamed, moved or deleted.`,
  ],
  ['replaced by another', (files) => files.rename('new.txt', 'side.txt'), '10'],
  ['faulty', (files) => files.writeFile('side.txt', 'wide'), 'side.txt tells no width.'],
])(
  'a model follows a file that is %s, and one that makes it right again',
  async (_, save, shown) => {
    const { client, files } = await startHost({
      files: { 'a.box': '3 + side.txt', 'side.txt': '1', 'new.txt': '7' },
    });
    const view = client.open({ source }).view();
    // The first picture has to be there before the save, or the document could simply start out
    // with the changed files.
    expect(await shownIn(view)).toBe('4');
    await save(files);
    await expect.poll(() => shownIn(view)).toBe(shown);
    // Both files are written because the row may have spoiled either. 4 + 2 = 6 is a width that no
    // row shows before, so an old picture can't pass for the repaired one.
    await files.writeFile('side.txt', '2');
    await files.writeFile('a.box', '4 + side.txt');
    await expect.poll(() => shownIn(view)).toBe('6');
  },
);

test('saves that belong together are one change, and one that changes nothing is none', async () => {
  const { client, kernel, files } = await startHost({ files: { 'a.box': '1' } });
  const document = client.open({ source, parameters: { scale: 2 } });
  const view = document.view();
  // A transient scale shows 1 * 3 = 3, while the committed scale remains 2.
  await document.update({ parameters: { scale: 3 }, transient: true });
  expect(await shownIn(view)).toBe('3');
  kernel.calls.length = 0;
  // The writes follow each other without a pause. Only the last may count: 4 * 2 = 8 with the
  // committed scale, where the transient one would give 12.
  for (const text of ['', 'half', '2', '4']) await files.writeFile('a.box', text);
  await expect.poll(() => shownIn(view)).toBe('8'); // what was only looked at is over
  // The text is the same as before, so its hash is too, and the wait below would bring to light an
  // evaluation made in vain.
  await files.writeFile('a.box', '4');
  await wait(50);
  // Looking for files and describing are left out, since the test is about evaluations and
  // pictures.
  expect(kernel.calls.filter((call) => !/^(resolve|describe)$/.test(call))).toEqual([
    'evaluate 8',
    'render drawing 8',
  ]);
});

test('files that one document brings along reach the others, and evaluate each once', async () => {
  const { client, kernel, told } = await startHost({
    files: { 'a.box': '1 + side.txt', 'b.box': '2 + side.txt', 'side.txt': '0' },
  });
  const document = client.open({ source });
  const other = client.open({ source: { path: 'b.box' } }).view();
  // The same model as `other`, but without a watch, so it has to stay as it is.
  const deaf = client.open({ source: { path: 'b.box' }, watch: false }).view();
  expect([await shownIn(other), await shownIn(deaf)]).toEqual(['2', '2']);
  // Its evaluation has to be over before the count is taken, or it would be counted as one that
  // the update caused.
  await document.evaluation();
  const before = told('evaluated').length;
  kernel.calls.length = 0;
  await document.update({ stage: { 'side.txt': '5' } });
  // 2 + 5 = 7 in the second model, whose document was never updated itself.
  await expect.poll(() => shownIn(other)).toBe('7');
  await wait(50);
  expect(await shownIn(deaf)).toBe('2');
  // One evaluation is for the updated document and one for `other`. A third would mean that the
  // staged file was also followed as a change from outside.
  expect(told('evaluated')).toHaveLength(before + 2);
});

test('an edit stops an evaluation, but not one that an export waits for', async () => {
  const { client, kernel, files, told, delivered } = await startHost({ files: { 'a.box': '1' } });
  const document = client.open({ source });
  // Stops the evaluation midway, so that the save is sure to meet one that has begun.
  const first = kernel.hold('evaluate');
  const exported = document.export('txt');
  const wanted = await first.reached;
  // The export has to have reached the host before the save; otherwise nothing would wait for the
  // held evaluation.
  await delivered();
  await files.writeFile('a.box', '2');
  await wait(50);
  expect(wanted?.aborted).toBe(false);
  first.release();
  // The export keeps the text that it began with, although the file says 2 by now. The view
  // catches up afterwards.
  expect(await exported).toMatchObject({ files: [{ bytes: bytesOf('width 1') }] });
  const view = document.view();
  await expect.poll(() => shownIn(view)).toBe('2');

  const before = told('evaluated').length;
  const second = kernel.hold('evaluate');
  // Nothing but the document itself wants this evaluation, so the save may abort it.
  const updated = document.update({ parameters: { scale: 2 } });
  const unwanted = await second.reached;
  await files.writeFile('a.box', '3');
  // The abort takes a moment, as changes are followed only after a quiet period and a comparison
  // of hashes.
  await eventually(() => expect(unwanted?.aborted).toBe(true));
  second.release();
  await updated;
  // 3 * 2 = 6 comes from the new file. The aborted evaluation would have shown 2 * 2 = 4, and it
  // adds nothing to the count below.
  expect(await shownIn(view)).toBe('6');
  expect(told('evaluated')).toHaveLength(before + 1);
});

test('an export has the latest files, also when a look at other values found them first', async () => {
  const { client, files } = await startHost({ files: { 'a.box': '1' } });
  // Without a watch nobody tells this document of the save, so the transient update is the first
  // to come across it.
  const document = client.open({ source, watch: false });
  await document.evaluation();
  await files.writeFile('a.box', '2');
  await document.update({ parameters: { scale: 3 }, transient: true });
  // Width 2 is the new file at the committed values: 1 would be the old file, and 6 the scale that
  // was only tried.
  expect(await document.export('txt')).toMatchObject({ files: [{ bytes: bytesOf('width 2') }] });
});

test('a document whose files have changed is evaluated before its parameters are told', async () => {
  const { client, kernel, files } = await startHost({ files: { 'a.box': '1' } });
  await client.open({ source }).evaluation();
  kernel.calls.length = 0;
  await files.writeFile('a.box', '2');
  expect(await client.describe({ source })).toMatchObject({ success: true });
  await wait(50);
  // The order matters here: the new text is evaluated first. The wait before it shows that no
  // further evaluation follows.
  expect(kernel.calls.filter((call) => call !== 'resolve')).toEqual(['evaluate 2', 'describe']);
});

test('a file that changes while it is read is built once it is left alone', async () => {
  let reads = 0;
  const { client, kernel } = await startHost({
    files: { 'a.box': '' },
    // The read function counts its own calls and gives "1", "2" and so on up to "20", then stays
    // there, like a file that is written while it is being read.
    openFileSystem: (memory) =>
      filesReadBy(memory, async () => bytesOf(`${Math.min((reads += 1), 20)}`)),
  });
  const view = client.open({ source }).view();
  await expect.poll(() => shownIn(view)).toBe('20');
  // None of the passing texts may become a picture, so exactly one is drawn.
  expect(kernel.calls.filter((call) => call.startsWith('render'))).toEqual(['render drawing 20']);
});

test('where nothing can be watched, each evaluation looks at the files itself', async () => {
  const { client, files, told } = await startHost({
    files: { 'a.box': '1' },
    openFileSystem: (memory) => ({
      ...adaptInlineFileSystem(memory),
      // The watch is refused with the code that Linux gives when it has no watches left.
      watchReady: () => ({
        ready: Promise.reject(refusal('ENOSPC', 'no further watches', '')),
        closed: Promise.resolve(),
        unsubscribe() {},
      }),
    }),
  });
  const document = client.open({ source });
  await document.evaluation();
  await files.writeFile('a.box', '2');
  await document.update({ parameters: { scale: 2 } });
  // 2 * 2 = 4 proves that the update read the saved file without being told of it; the old text
  // would give 2.
  expect(await shownIn(document.view())).toBe('4');
  // Polled because the log entry may arrive later than the picture.
  await expect.poll(() => JSON.stringify(told('log'))).toContain('Files can not be watched');
});

test('a kernel is asked for the files of a model again only once one of them has changed', async () => {
  const { client, kernel, files } = await startHost({
    files: { 'a.box': '3 + side.txt', 'side.txt': '1', 'more.txt': '7' },
    kernel: new BoxKernel({ rarelyResolves: true }),
  });
  // Counts how often the kernel was asked which files a model needs.
  const resolved = () => kernel.calls.filter((call) => call === 'resolve').length;
  const document = client.open({ source });
  const view = document.view();
  await client.describe({ source });
  expect(await shownIn(view)).toBe('4');
  await document.update({ parameters: { scale: 2 } });
  expect(await shownIn(view)).toBe('8');
  // Opening, describing and scaling share one answer, because none of them changes a file.
  expect(resolved()).toBe(1);
  await files.writeFile('side.txt', '1 + more.txt');
  // (3 + 1 + 7) * 2 = 22. The changed "side.txt" brings in a file that wasn't part of the model
  // before.
  await expect.poll(() => shownIn(view)).toBe('22');
  await files.writeFile('more.txt', '8');
  // (3 + 1 + 8) * 2 = 24 is reached only if the newly found "more.txt" is followed as well.
  await expect.poll(() => shownIn(view)).toBe('24');
});
