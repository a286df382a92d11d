/*
 * Runs an authority over real temporary folders and checks what reaches the disk, what is refused
 * and how many requests go over the channel. Tests start from setUp, which admits one project root
 * and opens a client for it; many go on to the executor view, which puts a stricter policy over
 * the same client. Refusals come back in two ways: single calls reject, while batches resolve with
 * a failed outcome for an entry. Tests that count requests spy on the channel's prototype, so the
 * spy must be restored when the test ends.
 */
import { appendFile, lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import type { Changeset } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ImportGrant } from '../disk/imports/import-source.ts';
import { fill, temporaryFolder, textOf } from '../fixtures/folders.ts';
import { NodeFsChannel } from './channel.ts';
import { NodeFsProviderClient } from './client.ts';
import { InternalAuthority } from './internal-authority.ts';
import { toNodeFsPort } from './port.ts';
import { maximumHashFilesPaths } from './protocol.ts';

/**
 * 256 KiB, the most bytes that one chunk of a stream holds in the expectations below.
 */
const CHUNK = 256 * 1024;
const encoded = (text: string) => new TextEncoder().encode(text);

/**
 * Puts the authority's lock directory beside the project and not in it, so listings of the root
 * show project files alone. The root is admitted before it is opened, because open throws for a
 * root without an admission.
 */
async function setUp(entries: Parameters<typeof fill>[1] = {}) {
  const folder = await temporaryFolder();
  const root = join(folder, 'project');
  await fill(folder, { project: null });
  await fill(root, entries);
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  onTestFinished(() => authority.close());
  const release = authority.admit(root);
  return { folder, root, authority, release, files: authority.open(root) };
}

test('serves a folder as long as somebody has it admitted', async () => {
  const { folder, root, authority, release, files } = await setUp({ a: 'a' });
  // The trailing slash is resolved away, so this is a second admission of the same root. Each
  // admission is its own object in a set: calling the first release twice removes one entry, and
  // the second admission still keeps the root served.
  const releaseAgain = authority.admit(`${root}/`);
  release();
  release();
  expect(await files.readFile('a', 'utf8')).toBe('a');
  releaseAgain();
  expect(authority.isInternalRoot(root)).toBe(false);
  const code = 'EACCES';
  const message = `Refusing to serve an unadmitted filesystem root: ${root}`;
  // The client was opened while the root was admitted and still exists, yet its requests are now
  // refused. Admission is thus asked again while serving, not just when a client is made.
  await expect(files.readFile('a')).rejects.toMatchObject({ code, message });
  await expect(files.watch({ paths: [''] }, () => undefined)).rejects.toMatchObject({ code });
  // A batch doesn't reject here. The refusal is the outcome of its entry.
  expect(await files.applyBatch([{ op: 'delete', path: 'a' }])).toMatchObject([
    { outcome: 'failed', error: { code } },
  ]);
  // open throws at once, without a promise. The folder is the parent of the project: an admission
  // matches one exact path and says nothing about the folders around it.
  expect(() => authority.open(folder)).toThrow(
    `The desktop services host refused an unadmitted filesystem root: ${folder}`,
  );
});

test('cannot be closed by whoever holds a claim, and goes on', async () => {
  const { root, authority, files } = await setUp({ a: 'a' });
  const { signal } = new AbortController();
  await authority.run({ root, signal }, async () => {
    // Refused with this code, close leaves the channel open, which the read after the claim relies
    // on. With another error the channel would be closed as well.
    await expect(authority.close()).rejects.toMatchObject({ code: 'AUTHORITY_CLOSE_IN_CLAIM' });
  });
  expect(await files.readFile('a', 'utf8')).toBe('a');
});

test('shows a kernel host everything but what is hidden', async () => {
  const { root, authority } = await setUp({ '.git/config': 'old', a: 'a' });
  const view = authority.executorViewFor(root);
  expect(await view.readdir('')).toEqual(['a']);
  await expect(view.writeFile('.git/config', 'new')).rejects.toMatchObject({ code: 'EACCES' });
  // An expected value of null means that the file must not exist yet. The first write meets that;
  // the second carries the same precondition and finds the file there.
  const write = {
    path: './b',
    data: encoded('b'),
    preconditions: [{ path: './b', expected: null }],
  };
  expect(await view.writeFileChecked?.(write)).toMatchObject({ status: 'applied' });
  // The conflict carries the bytes now on disk, 'b', and not the refused 'c', so a caller can see
  // what it ran into.
  expect(await view.writeFileChecked?.({ ...write, data: encoded('c') })).toEqual({
    status: 'conflict',
    conflicts: [{ path: './b', actual: encoded('b') }],
  });
});

test('models change neither what other programs obey nor the id of their project', async () => {
  const identity = '{"projectId":"p1"}';
  const { root, authority } = await setUp({ 'qiv.identity.json': identity, a: null });
  const view = authority.executorViewFor(root);
  // The odd case of .VSCode checks that a protected name is recognised however it is spelled, as
  // it would be the same folder on a disk that ignores case.
  for (const path of ['qiv.identity.json', '.agents/skills/x/SKILL.md', 'a/.VSCode/tasks.json']) {
    const code = expect.stringMatching(/^EACCES$|^CONSENT_REQUIRED$/);
    await expect(view.writeFile(path, 'x'), path).rejects.toMatchObject({ code });
    // Moving an allowed folder onto a protected path must fail like a write, or a rename would be
    // a way round the rule.
    await expect(view.rename('a', path), path).rejects.toMatchObject({ code });
  }
  await expect(view.unlink('qiv.identity.json')).rejects.toMatchObject({ code: 'EACCES' });
  // The identity file is read-only for the executor, not hidden, so reading it still works and
  // shows that nothing above altered it.
  expect(await view.readFile('qiv.identity.json', 'utf8')).toBe(identity);
});

test('models make no file by which Git would take its folder for a repository', async () => {
  const entries = { config: '[core]', folder: null, 'theirs/HEAD': 'ref: refs/heads/main' };
  const { root, authority } = await setUp(entries);
  const view = authority.executorViewFor(root);
  const bytes = encoded('ref: refs/heads/main');
  // apply resolves even when an entry failed. Throwing the first entry's error lets the batches
  // below be checked like the single calls.
  const apply = async (...entries: Changeset['entries']) => {
    const receipt = await view.apply({ entries });
    for (const { error } of receipt.entries) if (error) throw error;
  };
  const missing = [{ path: 'HEAD', expected: null }];
  // The writes are wrapped in functions so that they run one after another, and the source text of
  // each names the case that failed.
  for (const write of [
    () => view.writeFile('HEAD', bytes),
    () => view.writeFile('./a/head/', bytes),
    () => view.writeFileStream!('HEAD', new Response('x').body!),
    () => view.writeFileChecked!({ path: 'HEAD', data: bytes, preconditions: missing }),
    () => view.rename('config', 'HEAD'),
    () => apply({ op: 'write', path: 'a/Head', data: bytes }),
    () => apply({ op: 'append', path: 'HEAD', data: bytes }),
    () => apply({ op: 'move', from: 'config', to: 'HEAD' }),
    // When this is asked, a folder lies there.
    () =>
      apply(
        { op: 'delete', path: 'folder', recursive: true },
        { op: 'write', path: 'folder', data: bytes, phase: 1 },
        { op: 'move', from: 'folder', to: 'HEAD', phase: 2 },
      ),
  ]) {
    await expect(write(), String(write)).rejects.toThrow(/by which Git finds|ENOTDIR/);
  }
  // Looks at the disk itself, past every view: no path ending in HEAD, in any case, may exist
  // except the one under theirs that the test put there.
  expect(await readdir(root, { recursive: true })).not.toContainEqual(
    expect.stringMatching(/^(?!theirs).*HEAD$/i),
  );

  // A model of a head may well have a folder of that name.
  await view.mkdir('parts/head', { recursive: true });
  await view.writeFile('parts/head/ear.scad', 'sphere(1);');
  // A folder may take the name, by a rename and by a move that changes nothing but its case. What
  // counts is whether a file would end up there.
  await view.rename('parts/head', 'HEAD');
  await apply({ op: 'move', from: 'HEAD', to: 'head' });
  expect(await textOf(root, 'head/ear.scad')).toBe('sphere(1);');
  // Removing an existing HEAD file is allowed; the ban is on making one.
  await view.unlink('theirs/HEAD');
});

// The columns are title, file size, range, expected chunk lengths and expected requests. Two full
// chunks need a third request, which finds the end. With CHUNK + 5 bytes the second chunk is
// short, which already tells the end, so two suffice. A length of 0 needs none.
test.for([
  ['a whole number of chunks', 2 * CHUNK, {}, [CHUNK, CHUNK], 3],
  ['a short end', CHUNK + 5, {}, [CHUNK, 5], 2],
  ['a range', CHUNK, { position: 3, length: 4 }, [4], 1],
  ['nothing', 5, { length: 0 }, [], 0],
] as const)('streams %s by one request a chunk', async ([, size, range, lengths, requests]) => {
  // Repeats the ten digits often enough and cuts to size, so the byte at offset n is the digit n %
  // 10. For size 5, repeat(1.5) counts as 1 and the slice keeps '01234'.
  const { files } = await setUp({ a: '0123456789'.repeat(size / 10 + 1).slice(0, size) });
  const request = vi.spyOn(NodeFsChannel.prototype, 'request');
  onTestFinished(() => request.mockRestore());
  const chunks = await Array.fromAsync(files.readFileStream('a', range));
  expect(chunks.map(({ length }) => length)).toEqual(lengths);
  expect(request).toHaveBeenCalledTimes(requests);
  // The first byte proves the offset: a range from position 3 must begin with '3', and a whole
  // file with '0'.
  const start = 'position' in range ? range.position : 0;
  expect(chunks[0]?.[0]).toBe(chunks.length > 0 ? encoded(String(start))[0] : undefined);
});

test('a stream gives the bytes of one file, or fails', async () => {
  const { root, files } = await setUp({ a: 'a'.repeat(2 * CHUNK) });
  // Reads one chunk, lets something happen to the file, then reads the rest. The file must be
  // longer than a chunk, or nothing would be left to read afterwards.
  const text = async (between: () => Promise<unknown>) => {
    const reader = files.readFileStream('a').getReader();
    const chunks = [(await reader.read()).value!];
    await between();
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      chunks.push(next.value);
    }
    return Buffer.concat(chunks).toString();
  };
  expect(await text(() => appendFile(join(root, 'a'), 'more'))).toMatch(/^a+more$/);
  // The new text is as long as the old, so the size can't give the change away. The stream has to
  // notice that it is another file, or it would join a's and b's.
  await expect(text(() => files.writeFile('a', 'b'.repeat(2 * CHUNK)))).rejects.toMatchObject({
    code: 'ESTALE',
    message: 'ESTALE: the file was replaced while it was read: a',
  });
});

test('asks for nothing that can be answered here', async () => {
  const { files } = await setUp();
  const request = vi.spyOn(NodeFsChannel.prototype, 'request');
  onTestFinished(() => request.mockRestore());
  expect(await files.hashFiles([])).toEqual({});
  await expect(files.readFile('../a')).rejects.toMatchObject({ code: 'PATH_OUTSIDE_ROOT' });
  const outside = { op: 'delete', path: '../a' } as const;
  await expect(files.applyBatch([outside])).rejects.toMatchObject({ code: 'PATH_OUTSIDE_ROOT' });
  const signal = AbortSignal.abort(new Error('enough'));
  // An aborted batch resolves too, and the entry's error is the very reason given to the signal.
  expect(await files.applyBatch([{ op: 'delete', path: 'a' }], { signal })).toEqual([
    { outcome: 'failed', error: signal.reason },
  ]);
  expect(request).not.toHaveBeenCalled();

  // One path more than a request may carry. The client splits the list in two and joins the
  // answers, with a key even for paths that don't exist.
  const paths = Array.from({ length: maximumHashFilesPaths + 1 }, (_, index) => `${index}`);
  expect(Object.keys(await files.hashFiles(paths))).toHaveLength(paths.length);
  expect(request).toHaveBeenCalledTimes(2);
});

test('takes objects of the large-object store of a root that has one', async () => {
  const { folder, root, authority, files } = await setUp();
  // An object is named by the SHA-256 of its bytes and lies two folders deep, named by the first
  // and second pair of its digits.
  const oid = sha256Hex(encoded('large'));
  const store = join(folder, 'store');
  await fill(store, { [`${oid.slice(0, 2)}/${oid.slice(2, 4)}/${oid}`]: 'large' });
  const write = { op: 'write', path: 'a', data: { oid, size: 5 } } as const;
  expect(files.capabilities.largeObjectSources).toBeUndefined();
  expect(await files.applyBatch([write])).toMatchObject([
    { outcome: 'failed', error: { code: 'ENOTSUP' } },
  ]);
  // Adds an admission beside the first, which has no store. The last admission that names one is
  // used. A client learns of large objects when it is opened, hence the new client.
  authority.admit(root, { largeObjectStore: store });
  const withStore = authority.open(root);
  expect(withStore.capabilities.largeObjectSources).toBe(true);
  expect(await withStore.applyBatch([write])).toMatchObject([
    { outcome: 'applied', largeObject: write.data },
  ]);
  expect(await textOf(root, 'a')).toBe('large');
});

test('copies what the person at a connection chose, and nothing else', async () => {
  const { folder, root, authority } = await setUp();
  await fill(folder, { 'elsewhere/part.step': 'solid' });
  const path = join(folder, 'elsewhere');
  // Read as bigint because device and inode numbers can exceed what a number holds exactly; the
  // grant carries them as strings.
  const { dev, ino } = await lstat(path, { bigint: true });
  const chosen: ImportGrant = {
    path,
    kind: 'directory',
    identity: { dev: `${dev}`, ino: `${ino}` },
  };

  // What a person chose belongs to one connection, so the test builds its own instead of using
  // open, whose clients share the authority's inner channel.
  const { port1, port2 } = new MessageChannel();
  const server = authority.serve(toNodeFsPort(port1), {
    importSource: async (grant) => (grant === 'mine' ? chosen : undefined),
  });
  const files = new NodeFsProviderClient(new NodeFsChannel(toNodeFsPort(port2)), root);
  const { rows } = await files.listImportSource('mine', '');
  expect(rows).toMatchObject([{ name: 'part.step', size: 5 }]);
  // Two bytes from offset 2 of 'solid' are 'li'.
  const range = { position: 2, maximumBytes: 2 };
  expect(await files.readImportSource('mine', 'part.step', range)).toEqual(encoded('li'));
  const copies = [{ from: 'part.step', path: 'import/part.step', size: 5 }];
  expect(await files.copyFromImportGrant('mine', copies)).toMatchObject([
    { outcome: 'applied', facts: { contentKind: 'text', sha256: sha256Hex(encoded('solid')) } },
  ]);
  expect(await files.copyFromImportGrant('yours', copies)).toEqual([
    { outcome: 'failed', error: { message: expect.stringContaining('was not chosen here') } },
  ]);
  // The authority's own close ends just its inner server, so this one is closed by whoever brought
  // the port.
  await server.close();
});
