/*
 * Checks models that name files while they run, both those they read and those they write. The
 * text of a box file gives a number and the files to read or write, so the number in an "evaluate"
 * call is the sum that shows which contents the kernel got. Tests change the files in memory and
 * compare the recorded calls, the told evaluations or the written file.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { RuntimeDocument } from '../../client/documents/runtime-document.ts';
import { startHost, type StartedHost } from '../fixtures/start-host.ts';

const evaluationsOf = ({ kernel }: Pick<StartedHost, 'kernel'>) =>
  kernel.calls.filter((call) => call.startsWith('evaluate'));

async function succeeds(document: RuntimeDocument): Promise<void> {
  expect(await document.evaluation()).toMatchObject({ evaluation: { success: true } });
}

test('a model gets the files that it asks for while it runs, and follows them', async () => {
  const texts = { 'b.txt': '1', 'c.txt': '1', 'd.txt': '1', 'e.txt': '1' };
  const host = await startHost({
    files: { 'a.box': '3 reads none.txt b.txt c.txt d.txt e.txt', ...texts },
  });
  const { client, files } = host;
  // This document is not watched, so the later saves can lead to new evaluations only through the
  // one opened after it.
  const once = client.open({ source: { path: 'a.box' }, watch: false });
  // The file that isn't there is no failure, but it is recorded as missing, so that its appearing
  // later counts as a change.
  expect(await once.evaluation()).toMatchObject({
    evaluation: { success: true, sourceRevision: { files: { 'none.txt': 'missing' } } },
  });
  await succeeds(client.open({ source: { path: 'a.box' } }));
  // 3 + 1 + 1 + 1 + 1 = 7, with nothing added for the missing file.
  expect(evaluationsOf(host)).toEqual(['evaluate 7', 'evaluate 7']);
  await files.writeFile('e.txt', '5');
  // 3 + 1 + 1 + 1 + 5 = 11, and with "none.txt" at 10 it becomes 21 below.
  await eventually(() => expect(evaluationsOf(host).at(-1)).toBe('evaluate 11'));
  await files.writeFile('none.txt', '10');
  await eventually(() => expect(evaluationsOf(host).at(-1)).toBe('evaluate 21'));
});

test.each([
  ['data', 'data/new.txt'],
  ['.', 'new.txt'],
])('a model that lists the folder "%s" follows what comes there', async (folder, path) => {
  const { client, files, told } = await startHost({ files: { 'a.box': `3 reads ${folder}` } });
  await succeeds(client.open({ source: { path: 'a.box' } }));
  const { length } = told('evaluated');
  // A new file counts by the folder that it lies in directly, so this one concerns neither "data"
  // nor ".".
  await files.writeFile('elsewhere/new.txt', '1');
  await wait(50);
  expect(told('evaluated')).toHaveLength(length);
  await files.writeFile(path, '1');
  await eventually(() => expect(told('evaluated')).toHaveLength(length + 1));
});

test('a model that never has all the files that it asks for fails', async () => {
  // None of these files exists. One missing file is tolerated in the first test, but a model that
  // asks for 201 has to end with a failure and not go on asking.
  const names = Array.from({ length: 201 }, (_, index) => `${index}.txt`);
  const { client } = await startHost({ files: { 'a.box': `1 reads ${names.join(' ')}` } });
  expect(await client.open({ source: { path: 'a.box' } }).evaluation()).toMatchObject({
    evaluation: { success: false, issues: [{ code: 'RESOURCE_LIMIT' }] },
  });
});

test('what a model writes is that of its lasting build, and builds only others anew', async () => {
  const host = await startHost({
    files: { 'a.box': '1 reads sum.txt writes sum.txt', 'b.box': '5 reads sum.txt' },
  });
  const { client, files } = host;
  const written = () => files.readFile('sum.txt', 'utf8');
  const document = client.open({ source: { path: 'a.box' } });
  await succeeds(document);
  // "sum.txt" wasn't there when the model read it, so the sum is 1 + 0.
  expect(await written()).toBe('1');
  await succeeds(client.open({ source: { path: 'b.box' } }));
  await wait(50);
  // The second model reads what the first wrote: 5 + 1 = 6. An "evaluate 2" would mean that the
  // first was set off again by its own output.
  expect(evaluationsOf(host)).toEqual(['evaluate 1', 'evaluate 6']);
});

test('values that are only tried write nothing, and those from before write again', async () => {
  const { client, files } = await startHost({ files: { 'a.box': '1 writes out/sum.txt' } });
  const written = () => files.readFile('out/sum.txt', 'utf8');
  const source = { path: 'a.box' };
  const document = client.open({ source });
  await succeeds(document);
  // Evaluated with scale 2, but not committed, so the file has to keep its 1.
  await document.update({ parameters: { scale: 2 }, transient: true });
  await succeeds(document);
  // Another document with other values, opened without a watch, mustn't replace the file either.
  await succeeds(client.open({ source, parameters: { scale: 3 }, watch: false }));
  expect(await written()).toBe('1');
  // The same scale as the one tried before, now committed. It has to write its 2 even though these
  // values were evaluated already.
  await document.update({ parameters: { scale: 2 } });
  await succeeds(document);
  expect(await written()).toBe('2');
  // Back to the values of the first build, whose output has been overwritten since and has to be
  // put back.
  await document.update({ parameters: {} });
  await succeeds(document);
  expect(await written()).toBe('1');
});
