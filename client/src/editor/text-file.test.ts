/*
 * Plays a person and another program at one file, in real time, and checks the disk, the text and
 * the state that the page ends in. The disk is a piece of memory behind the store that TextFile
 * calls, and the tests change it through the functions beside that store. A page is opened by
 * waiting for its first look, and is closed when its test ends. A heard save resolves only after
 * the page has looked, so its state can be checked straight afterwards, while what hangs on a
 * timer is waited for.
 */
import { sameBytes } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import type { CheckedWrite } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import type { UnsavedText } from './crash-copy.ts';
import { TextFile, type TextStore } from './text-file.ts';

const bytesOf = (text: string) => new TextEncoder().encode(text);

/** A disk with one file, which other programs change by `save`. */
function createDisk(text: string | undefined) {
  // Undefined stands for no file, an empty array for an empty one.
  let bytes = text === undefined ? undefined : bytesOf(text);
  let tell = async () => {};
  // A failure stops a write before the disk changes; a lost answer comes after it has changed.
  let failure: Error | undefined;
  let losesAnswers = false;
  let unsaved: UnsavedText | undefined;
  const kept: string[] = [];
  const missing = Object.assign(new Error('ENOENT: no such file'), { code: 'ENOENT' });
  const store: TextStore = {
    async sizeOf() {
      if (!bytes) throw missing;
      return bytes.length;
    },
    read: async () => bytes!,
    async write({ data, preconditions: [expectation] }: CheckedWrite) {
      if (failure) throw failure;
      const wanted = expectation as { expected?: null; expectedSha256?: string };
      const actual = bytes && Buffer.from(await crypto.subtle.digest('SHA-256', bytes));
      // Both sides are undefined where there is no file and none was expected.
      const isAsExpected = actual?.toString('hex') === wanted.expectedSha256;
      // What the disk already holds may be written again whatever was expected, as when a page
      // repeats a write whose answer was lost.
      if (!isAsExpected && !(bytes && sameBytes(bytes, data))) {
        return { status: 'conflict', conflicts: [{ path: 'a', actual: bytes ?? null }] };
      }
      bytes = data as Uint8Array<ArrayBuffer>;
      if (losesAnswers) throw new Error('The connection has ended.');
      return { status: 'applied', content: data };
    },
    follow(_path, read) {
      tell = read;
      void read();
      return () => (tell = async () => {});
    },
    leftUnsaved: async () => unsaved,
    keepUnsaved: async (_path, text) => void (unsaved = text),
    keepSaved: async () => void kept.push(new TextDecoder().decode(bytes)),
  };
  return {
    store,
    kept,
    unsaved: () => unsaved?.text,
    // With ignoreBOM the mark stays in the text. By default the decoder drops it, and no test
    // could see whether it was written.
    text: () => bytes && new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes),
    save: async (next: string | undefined) => {
      bytes = next === undefined ? undefined : bytesOf(next);
      await tell();
    },
    // The page isn't told, so its next write is refused.
    saveUnheard: (next: string) => (bytes = bytesOf(next)),
    fail: (error?: Error) => (failure = error),
    loseAnswers: (loses: boolean) => (losesAnswers = loses),
  };
}

/**
 * A second page gets the disk of the first one, and then the text given here isn't used.
 */
async function open(text: string | undefined, disk = createDisk(text)) {
  const file = new TextFile('a', disk.store);
  onTestFinished(() => file.close());
  await eventually(() => expect(file.state.value.name).not.toBe('loading'));
  return { disk, file, type: (typed: string) => file.edit(() => typed) };
}

test('typed text saves itself, and is written with the line breaks and the mark that the file had', async () => {
  const { disk, file, type } = await open('\u{feff}one\r\ntwo\r\n');
  expect(file.text).toBe('one\ntwo\n');
  type('one\n2\n');
  // Nobody calls save: the pause after the edit does. The disk changes before the page has its
  // answer, hence the second wait.
  await eventually(() => expect(disk.text()).toBe('\u{feff}one\r\n2\r\n'));
  await eventually(() => expect(file.state.value.name).toBe('saved'));
});

test('a text that nobody edits follows its file, also when that is gone for a while', async () => {
  const { disk, file } = await open('one');
  await disk.save('two');
  expect(file.loaded.value?.text).toBe('two');
  // Takes half a second, as the page looks once more before it takes the file for gone.
  await disk.save(undefined);
  expect(file.state.value).toMatchObject({
    name: 'closed',
    problem: expect.stringMatching(/there/),
  });
  await disk.save('three');
  expect([file.state.value.name, file.loaded.value?.text]).toEqual(['saved', 'three']);
});

// Heard of first, the other text is a conflict before save is called. Otherwise the write is
// refused and the page reads the file again. Both ways must end alike.
test.each([
  ['is heard of first', (disk: ReturnType<typeof createDisk>) => disk.save('theirs')],
  ['meets the write', (disk: ReturnType<typeof createDisk>) => disk.saveUnheard('theirs')],
])('what another program saves is never overwritten when it %s', async (_, save) => {
  const { disk, file, type } = await open('base');
  type('mine');
  await save(disk);
  expect(await file.save()).toBe(false);
  expect(disk.text()).toBe('theirs');
  expect(file.state.value).toMatchObject({ name: 'conflict', theirs: { text: 'theirs' } });
  expect(await file.keepMine()).toBe(true);
  expect(disk.text()).toBe('mine');
  expect(disk.kept).toEqual(['theirs']);

  type('mine again');
  await disk.save('theirs again');
  // Text and state change at once, so nothing is awaited; only the copy is removed later.
  file.takeTheirs();
  expect([file.state.value.name, file.text]).toEqual(['saved', 'theirs again']);
});

/**
 * Each space ends a line, so the last one gives the last line its line break.
 */
const lines = (text: string) => text.replaceAll(' ', '\n');

test.each([
  ['is heard of first', (disk: ReturnType<typeof createDisk>, text: string) => disk.save(text)],
  [
    'meets the write',
    async (disk: ReturnType<typeof createDisk>, text: string) => disk.saveUnheard(text),
  ],
])('changes of different lines come together when the other one %s', async (_, save) => {
  const { disk, file, type } = await open(lines('a b c d '));
  type(lines('a b c D '));
  await save(disk, lines('A new b c d '));
  expect(await file.save()).toBe(true);
  expect(disk.text()).toBe(lines('A new b c D '));
  expect([file.state.value.name, file.loaded.value?.text]).toEqual(['saved', disk.text()]);
});

test('a change of the same lines is asked about, and only it differs when the texts are compared', async () => {
  const { disk, file, type } = await open(lines('a b c d '));
  type(lines('mine a B c d '));
  await disk.save(lines('a b2 c D '));
  expect(file.state.value).toMatchObject({ name: 'conflict', lines: [3], isCompared: false });
  expect(file.text).toBe(lines('mine a B c d '));
  // Comparing takes over D, and further down the added line, but leaves B in question against b2.
  file.compare(true);
  expect(file.text).toBe(lines('mine a B c D '));
  await disk.save(lines('a b2 c D new '));
  expect(file.text).toBe(lines('mine a B c D new '));
  expect(await file.save()).toBe(false);

  file.compare(false);
  // With b as in the base, only the other side has changed this line, so save takes b2 and the
  // conflict ends.
  type(lines('mine a b c D new ')); // the person gives way in the line itself
  expect(await file.save()).toBe(true);
  expect(disk.text()).toBe(lines('mine a b2 c D new '));
});

test('what isn’t saved when the page ends is there in the next one, with its question', async () => {
  const { disk, file, type } = await open('base');
  type('mine');
  await disk.save('theirs');
  // Closing gives up the edit, so the next page has only this copy to go on from.
  await eventually(() => expect(disk.unsaved()).toBe('mine'));
  file.close();

  const { file: next } = await open(undefined, disk);
  expect(next.text).toBe('mine');
  expect(next.state.value).toMatchObject({ name: 'conflict', theirs: { text: 'theirs' } });
  await next.keepMine();
  expect([disk.text(), disk.unsaved()]).toEqual(['mine', undefined]);
});

test.each(['the same page', 'the next page'])(
  'what was written before its answer was lost is no change of others, for %s',
  async (page) => {
    const { disk, file, type } = await open('');
    // The write of 'a' lands but throws, so the page still expects the empty text and its write of
    // 'ab' is refused. It then finds 'a', knows the digest as one it has sent, begins from there
    // and writes again.
    disk.loseAnswers(true);
    type('a');
    expect([await file.save(), disk.text()]).toEqual([false, 'a']);
    type('ab');
    expect([await file.save(), disk.text()]).toEqual([false, 'ab']);
    type('abc');
    if (page === 'the next page') {
      // This write must not land, so that 'abc' is left to the copy. The sent digests go with it,
      // and by them the next page knows 'ab' as its own.
      disk.fail(new Error('The services have ended.'));
      await file.save();
      file.close();
      disk.fail();
    }
    disk.loseAnswers(false);
    const { file: later } = page === 'the next page' ? await open(undefined, disk) : { file };
    expect([await later.save(), disk.text()]).toEqual([true, 'abc']);
  },
);

test('a file that is deleted while it is edited can be saved again', async () => {
  const { disk, file, type } = await open('base');
  type('mine');
  await disk.save(undefined);
  expect(file.state.value).toMatchObject({ name: 'conflict', theirs: undefined });
  // The page now expects no file, which is what the store finds, so the write is applied.
  await file.keepMine();
  expect([disk.text(), file.state.value.name]).toEqual(['mine', 'saved']);
});

test('who saves again while the drive is away is asked nothing once it is back', async () => {
  const { disk, file, type } = await open('base');
  type('mine');
  await disk.save(undefined);
  disk.fail(new Error('The folder isn’t there.'));
  // Now the edit begins from no file, but the digest of 'base' is added to those sent. When 'base'
  // comes back it is thus known and can be replaced; otherwise it would count as a change by
  // others.
  expect(await file.keepMine()).toBe(false);
  disk.fail();
  await disk.save('base');
  await eventually(() => expect(disk.text()).toBe('mine'));
  expect(file.state.value.name).toBe('saved');
});

test('a file that another program only writes anew is no conflict', async () => {
  const { disk, file, type } = await open('base');
  type('mine');
  await disk.save(undefined); // some programs delete it first
  await disk.save('base');
  // The digest is that of the base again, so the conflict from the deletion ends without a choice.
  expect(file.state.value.name).toBe('edited');
  await disk.save('mine'); // as after the same edit elsewhere
  expect(file.state.value.name).toBe('saved');
});

test('an edit that can’t be written stays, and is written once that is possible', async () => {
  const { disk, file, type } = await open('base');
  disk.fail(new Error('The disk is full.'));
  type('mine');
  expect(await file.save()).toBe(false);
  expect(file.state.value).toEqual({ name: 'failed', problem: 'The disk is full.' });
  disk.fail();
  // The page tries again two seconds after the failure.
  await eventually(() => expect(file.state.value.name).toBe('saved')); // nobody has to ask for it
  expect(disk.text()).toBe('mine');
});

/**
 * Git LFS leaves such a small text in the place of a large file. It is valid UTF-8, so only its
 * form tells it from a text to edit.
 */
const pointer = `version https://git-lfs.github.com/spec/v1\noid sha256:${'0'.repeat(64)}\nsize 5\n`;

test.each([
  ['binary data', Uint8Array.of(1, 0, 2), 'This file is no text.'],
  [
    'another encoding',
    Uint8Array.of(0x6d, 0xfc, 0x6c, 0x6c),
    'This text isn’t in UTF-8. To edit it here, save it so in another text editor first.',
  ],
  ['what stands for a large file', bytesOf(pointer), 'What is in this file is still to come.'],
])('%s is not opened as text', async (_, bytes, problem) => {
  const { store } = createDisk('');
  // Only read is replaced and sizeOf still answers 0, so the refusal comes from the bytes, not
  // from their length.
  const file = new TextFile('a', { ...store, read: async () => bytes });
  onTestFinished(() => file.close());
  await eventually(() => expect(file.state.value).toEqual({ name: 'closed', problem }));
});

test('who takes their own text gives up only what they have seen', async () => {
  const { disk, file, type } = await open(lines('a b c d '));
  type(lines('a mine c d '));
  await disk.save(lines('a theirs c d '));
  // The other program saves again while keepMine waits. That look leaves the conflict alone, as it
  // is being decided. The edit then begins from the text that the person saw, and the next look
  // merges the new line in.
  disk.store.keepSaved = async () => {
    disk.store.keepSaved = async () => undefined;
    await disk.save(lines('a theirs c d new '));
  };
  await file.keepMine();
  await eventually(() => expect(file.state.value.name).toBe('saved'));
  expect(disk.text()).toBe(lines('a mine c d new '));
});
