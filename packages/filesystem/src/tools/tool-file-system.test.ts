/*
 * Exercises the tool file system on real temporary folders, through an authority and a masked
 * agent view, so that path policy, project guards and conflict handling all take part. Some tests
 * run twice, with and without the provider's checked changes, because both routes have to give the
 * same results. Spies on the view count the provider calls, and other programs are imitated by
 * writing to the folder directly.
 */
import { execFileSync } from 'node:child_process';
import { readFile, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { projectManifestSchemaUrl } from '@zorlen/project';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder, textOf } from '../fixtures/folders.ts';
import { qivPathPolicy } from '../policy.ts';
import { InternalAuthority } from '../served/internal-authority.ts';
import { composeView } from '../view/compose-view.ts';
import type { ApplyTextEdit } from './edit-file.ts';
import type { ToolProvider } from './file-reads.ts';
import { createProviderRpcFileSystem } from './tool-file-system.ts';

const utf8 = (text: string) => new TextEncoder().encode(text);

/** A project as the agent sees it, through the process that holds it. */
async function openProject(entries: Parameters<typeof fill>[1]) {
  const root = await temporaryFolder();
  // In `entries` a string is the text of a file, null makes a folder and `link` makes a link to
  // another path.
  await fill(root, entries);
  // The authority gets a folder apart from the project, whose listings are compared entry by
  // entry.
  const authority = new InternalAuthority({ directory: await temporaryFolder() });
  // Runs whether the test passes or fails, so no authority outlives its test.
  onTestFinished(() => authority.close());
  authority.admit(root);
  const base = authority.open(root);
  const view = composeView({ base, consumer: 'agent', policy: qivPathPolicy, masked: true });
  return { root, view };
}

/** The same files from a provider that has no checked changes. */
function withoutChecks(provider: ToolProvider): ToolProvider {
  // Spreading copies own enumerable properties only, so this relies on the view carrying its
  // methods itself and not on a prototype.
  return { ...provider, writeFileChecked: undefined, deleteFileChecked: undefined } as never;
}

/** Replaces one text by another, once more when the file had changed. */
const applyEdit: ApplyTextEdit = async ({ targetFile, oldString, newString }, files) => {
  let bytes = await files.readFileBytes(targetFile);
  // The loop has no fixed bound. Each conflict hands over the current bytes and the next round
  // plans on those, until a write lands or `oldString` is gone.
  for (let attempt = 0; ; attempt += 1) {
    const originalContent = new TextDecoder().decode(bytes);
    if (!originalContent.includes(oldString)) {
      return { ok: false, message: 'oldString was not found.', errorCode: 'contextNotFound' };
    }
    // With a string as pattern, `replace` changes the first occurrence only, which is why
    // `occurrences` is 1 below.
    const modifiedContent = originalContent.replace(oldString, newString);
    const written = await files.writeFileIfUnchanged(targetFile, bytes, utf8(modifiedContent));
    if (written.status === 'conflict') {
      bytes = written.currentBytes;
      continue;
    }
    const diffStats = { linesAdded: 1, linesRemoved: 1, originalContent, modifiedContent };
    return { ok: true, occurrences: 1, diffStats, ...(attempt > 0 && { staleRecovered: true }) };
  }
};

/**
 * The one precondition is on the very path that changes. An `expected` of null demands that no
 * file is there yet.
 */
function expecting(path: string, expected: string | null) {
  return { path, preconditions: [{ path, expected }] };
}

const providers: [what: string, adapt: (provider: ToolProvider) => ToolProvider][] = [
  ['with checked changes', (provider) => provider],
  ['without checked changes', withoutChecks],
];

test.each(providers)('checks what it changes over a provider %s', async (_what, adapt) => {
  const { root, view } = await openProject({ a: 'old' });
  // The spy has to be in place before `adapt` runs, because withoutChecks copies the methods that
  // the view has at that moment.
  const write = vi.spyOn(view, 'writeFile');
  const files = createProviderRpcFileSystem(adapt(view), { applyEdit });
  // 'a' exists, so expecting nothing there is a conflict, and the result carries the bytes that
  // were found.
  expect(await files.writeFileChecked({ ...expecting('a', null), data: 'new' })).toEqual({
    status: 'conflict',
    conflicts: [{ path: 'a', actual: utf8('old') }],
  });
  // The expectation holds, but the new text equals the old: the result is 'unchanged', and the spy
  // must not have seen a write.
  expect(await files.writeFileChecked({ ...expecting('a', 'old'), data: 'old' })).toEqual({
    status: 'unchanged',
    content: utf8('old'),
  });
  expect(write).not.toHaveBeenCalled();
  // The folder 'src' doesn't exist before, so the write has to create it as well.
  expect(await files.writeFileChecked({ ...expecting('src/b', null), data: 'new' })).toEqual({
    status: 'applied',
    content: utf8('new'),
  });
  expect(await textOf(root, 'src/b')).toBe('new');

  const nothing = new Uint8Array();
  // Deleting what is absent, as expected, is no error but 'unchanged'. Both outcomes of a deletion
  // carry empty content.
  expect(await files.deleteFileChecked(expecting('none', null))).toEqual({
    status: 'unchanged',
    content: nothing,
  });
  expect(await files.deleteFileChecked(expecting('a', 'old'))).toEqual({
    status: 'applied',
    content: nothing,
  });
  expect(await files.exists('a')).toBe(false);
});

test('a checked change has to expect something of the file that it changes', async () => {
  const { view } = await openProject({});
  const files = createProviderRpcFileSystem(view, { applyEdit });
  // The precondition is on 'b' while the change is to 'a', so nothing is said about the file that
  // would be overwritten.
  const elsewhere = { ...expecting('b', null), path: 'a' };
  await expect(files.writeFileChecked({ ...elsewhere, data: '' })).rejects.toThrow(
    new TypeError('Checked writes require a destination precondition.'),
  );
  await expect(files.deleteFileChecked(elsewhere)).rejects.toThrow(
    new TypeError('Checked deletes require a destination precondition.'),
  );
  // An empty list also lacks a destination precondition; the message shows that the count is
  // checked first.
  await expect(files.deleteFileChecked({ path: 'a', preconditions: [] })).rejects.toThrow(
    new TypeError('Checked mutations require 1-64 preconditions.'),
  );
  // The expected text has 67,108,864 characters of one byte each, the new data just one, so it's
  // the expected text that exceeds the limit.
  const large = expecting('a', 'x'.repeat(64 * 1024 * 1024));
  await expect(files.writeFileChecked({ ...large, data: 'x' })).rejects.toThrow(/exceeds/);
});

test.each(providers)('nothing breaks the project over a provider %s', async (_what, adapt) => {
  const manifest = JSON.stringify({ $schema: projectManifestSchemaUrl, name: 'Bracket' });
  const identity = '{"projectId": "bracket"}';
  // 'way' leads back to the root, so 'way/qiv.json' and 'way/way/qiv.json' reach the manifest by
  // another path. 'others' leads to 'parts', whose qiv.json belongs to another project.
  const { root, view } = await openProject({
    'qiv.json': manifest,
    'qiv.identity.json': identity,
    'parts/qiv.json': '',
    way: { link: '.' },
    others: { link: 'parts' },
  });
  const files = createProviderRpcFileSystem(adapt(view), { applyEdit });
  const path = 'qiv.json';
  // The result is still valid JSON but has lost its "name" key, so the refusal has to rest on more
  // than syntax.
  const edit = { targetFile: path, oldString: '"name"', newString: '"nome"', replaceAll: false };
  const broken = 'qiv.json must stay a valid Qiv project manifest.';
  const deletion = 'qiv.json is the project manifest and cannot be deleted; edit it instead.';
  const masked = 'refusing to change the project manifest by another path than its own';
  // The changes are functions so that each starts only when its turn comes and its rejection is
  // awaited at once. './qiv.json' and 'Qiv.JSON' have to count as the manifest too. A message
  // given as a string needs to be only a part of the error's own.
  for (const [change, message] of [
    [() => files.deleteFile('./qiv.json'), deletion],
    [() => files.deleteFile('Qiv.JSON'), deletion],
    [() => files.deleteFileChecked(expecting(path, manifest)), deletion],
    [() => files.writeFile(path, '{}'), broken],
    [() => files.writeBinaryFile(path, utf8('{}')), broken],
    [() => files.writeFileChecked({ ...expecting(path, manifest), data: '{}' }), broken],
    [() => files.appendFile(path, ','), broken],
    [() => files.editFile(edit), broken],
    [() => files.editFile({ ...edit, expectedDigest: 'sha256:0' }), broken],
    [() => files.writeFile('way/qiv.json', '{}'), masked],
    [() => files.writeFileChecked({ ...expecting('way/qiv.json', manifest), data: '{}' }), masked],
    [() => files.deleteFile('way/way/qiv.json'), masked],
    [() => files.deleteFileChecked(expecting('way/qiv.json', manifest)), masked],
    [() => files.appendFile('way/qiv.json', ','), masked],
    [() => files.editFile({ ...edit, targetFile: 'way/qiv.json' }), masked],
    [() => files.writeFile('qiv.identity.json', '{}'), "must stay the record of the project's id"],
    [() => files.deleteFile('qiv.identity.json'), 'cannot be deleted'],
    [() => files.writeFile('way/qiv.identity.json', '{}'), 'by another path than its own'],
  ] as const) {
    await expect(change()).rejects.toThrow(message);
  }
  // A refusal has to come before any byte is written, so both files must be exactly as they were.
  expect(await textOf(root, path)).toBe(manifest);
  expect(await textOf(root, 'qiv.identity.json')).toBe(identity);
  // The manifest isn't frozen: an edit that leaves it valid goes through.
  await files.editFile({ ...edit, oldString: 'Bracket', newString: 'Lattice' });
  expect(await textOf(root, path)).toContain('Lattice');
  // A link as such is no reason to refuse. This one ends at 'parts/qiv.json', which isn't this
  // project's manifest, so even text that is no manifest is accepted.
  await files.writeFile('others/qiv.json', 'of another project');
  expect(await textOf(root, 'parts/qiv.json')).toBe('of another project');
});

test.each(providers)('appends to whatever is there over a provider %s', async (_what, adapt) => {
  const { root, view } = await openProject({ a: '20 \u00b5' });
  const files = createProviderRpcFileSystem(adapt(view), { applyEdit });
  // Both appends to 'a' start at once. Unless the second waits for the first or notices its
  // change, one of them is lost; 'm!' also shows that the order of the calls is kept. 'b' doesn't
  // exist and is created.
  await Promise.all([
    files.appendFile('a', 'm'),
    files.appendFile('a', '!'),
    files.appendFile('b', 'new'),
  ]);
  expect([await textOf(root, 'a'), await textOf(root, 'b')]).toEqual(['20 \u00b5m!', 'new']);
  // The byte 0xff never occurs in UTF-8. Appending by way of decoded text would turn it into the
  // three bytes of U+FFFD, so the old bytes have to be kept as they are; 33 is '!'.
  await writeFile(join(root, 'a'), Buffer.from([0xff]));
  await files.appendFile('a', '!');
  expect(await readFile(join(root, 'a'))).toEqual(Buffer.from([0xff, 33]));
});

test('what another program writes while text is appended is kept', async () => {
  const { root, view } = await openProject({ a: '1' });
  const rival = vi.fn(async () => writeFile(join(root, 'a'), '12'));
  const files = createProviderRpcFileSystem(
    {
      ...view,
      readFile: (async (path: string) => {
        const bytes = await view.readFile(path);
        // Strikes once, between the first read and the write that follows: the append holds '1'
        // while the file already says '12'.
        if (rival.mock.calls.length === 0) await rival();
        return bytes;
      }) as never,
    },
    { applyEdit },
  );
  await files.appendFile('a', '3');
  // '13' would mean that the other program's write was overwritten.
  expect(await textOf(root, 'a')).toBe('123');
});

test('edits are written over the bytes they were planned on', async () => {
  const { root, view } = await openProject({ a: 'width = 1' });
  const edit = { targetFile: 'a', oldString: 'width', newString: 'height', replaceAll: false };
  // Wraps the read that the edit is given, so that the file says 'width = 2' by the time the edit
  // tries to write what it planned on the bytes it read.
  const meanwhile: ApplyTextEdit = (edit, { readFileBytes, ...others }) =>
    applyEdit(edit, {
      ...others,
      async readFileBytes(path) {
        const bytes = await readFileBytes(path);
        await writeFile(join(root, 'a'), 'width = 2');
        return bytes;
      },
    });
  const files = createProviderRpcFileSystem(view, { applyEdit: meanwhile });
  // An edit with a digest is tied to the bytes that were reviewed, so it's refused with
  // 'editConflict' and not planned anew, as the plain edit further down is.
  const reviewed = { ...edit, expectedDigest: 'sha256:0' };
  await expect(files.editFile(reviewed)).rejects.toMatchObject({
    code: 'editConflict',
    message: 'Reviewed bytes changed before commit. Read and review the file again.',
  });
  // Resets the file, so that the next edit again reads 'width = 1' and meets 'width = 2' when it
  // writes.
  await writeFile(join(root, 'a'), 'width = 1');
  expect(await files.editFile(edit)).toMatchObject({ occurrences: 1, staleRecovered: true });
  // The 2 comes from the other write and 'height' from the edit, so neither change was lost.
  expect(await textOf(root, 'a')).toBe('height = 2');

  // Without checked changes a plain edit still gets as far as looking for its text, and reports
  // that it's missing.
  const unchecked = createProviderRpcFileSystem(withoutChecks(view), { applyEdit });
  await expect(unchecked.editFile({ ...edit, oldString: 'none' })).rejects.toMatchObject({
    code: 'contextNotFound',
  });
  // 'height' is in the file, so the text isn't the reason for the refusal: an edit with a digest
  // needs checked changes, and the error states that nothing was applied.
  await expect(unchecked.editFile({ ...reviewed, oldString: 'height' })).rejects.toMatchObject({
    code: 'CHECKED_WRITE_UNSUPPORTED',
    applicationState: 'known-not-applied',
  });
  expect(await textOf(root, 'a')).toBe('height = 2');
});

test('lists a folder with a pipe in it, which nobody can read', async () => {
  const { root, view } = await openProject({ 'a.kcl': '1' });
  // Opening a named pipe for reading blocks until somebody writes to it, so a listing that tried
  // to count its lines would hang. The command `mkfifo` has to exist where the test runs.
  execFileSync('mkfifo', [join(root, 'pipe')]);
  const rows = await createProviderRpcFileSystem(view, { applyEdit }).readdir('');
  expect(Object.fromEntries(rows.map((row) => [row.name, row]))).toMatchObject({
    'a.kcl': { contentKind: 'text', lineCount: 1 },
    pipe: { type: 'file' },
  });
});

test('tells of files and folders what the tools show', async () => {
  // '1\n2' counts as two lines although no newline ends the second, and the NUL character makes
  // 'b.bin' binary.
  const { view } = await openProject({ 'a.kcl': '1\n2', 'b.bin': '\0', src: null });
  const facts = vi.spyOn(view, 'facts');
  const files = createProviderRpcFileSystem(view, { applyEdit });
  const provenance = { source: 'project' };
  const modifiedAt = expect.stringMatching(/^\d{4}-.*Z$/);

  expect(await files.readdir('')).toEqual([
    {
      name: 'a.kcl',
      type: 'file',
      size: 3,
      contentKind: 'text',
      lineCount: 2,
      modifiedAt,
      provenance,
    },
    { name: 'b.bin', type: 'file', size: 1, contentKind: 'binary', modifiedAt, provenance },
    { name: 'src', type: 'dir', size: expect.any(Number), modifiedAt, provenance },
  ]);
  // One call covers both files. The two listings after it pass `contentFacts: false` and must not
  // add another.
  expect(facts).toHaveBeenCalledOnce();
  expect(await files.readdir('src', { contentFacts: false })).toEqual([]);
  expect(await files.readdir('', { contentFacts: false })).toHaveLength(3);
  expect(facts).toHaveBeenCalledOnce();

  const times = { createdAt: modifiedAt, modifiedAt };
  const text = { contentKind: 'text', lineCount: 2 };
  expect(await files.stat('a.kcl')).toEqual({
    size: 3,
    isDirectory: false,
    ...text,
    ...times,
    provenance,
  });
  expect(await files.stat('src')).toMatchObject({ isDirectory: true, ...times });
  // The key is './b.bin' as the caller wrote it, and 'none', which doesn't exist, is left out
  // without an error.
  expect(await files.contentKinds(['./b.bin', 'none'])).toEqual(new Map([['./b.bin', 'binary']]));

  const elsewhere = {
    name: 'mill',
    type: 'dir',
    size: 0,
    mtimeMs: 0,
    provenance: { source: 'skills' },
  } as const;
  // The folder comes from outside the project and has a time of 0, so its entry gains
  // `traverseOnImplicitSearch` and lacks `modifiedAt`.
  vi.spyOn(view, 'readdirWithStats').mockResolvedValue([elsewhere]);
  expect(await files.readdir('')).toEqual([
    {
      name: 'mill',
      type: 'dir',
      size: 0,
      traverseOnImplicitSearch: false,
      provenance: { source: 'skills' },
    },
  ]);
});

test('reads files whole, and says what it cannot read', async () => {
  const { root, view } = await openProject({ a: '\u00b5', src: null });
  const files = createProviderRpcFileSystem(view, { applyEdit });
  expect(await files.readFile('a')).toBe('\u00b5');
  expect(await files.readBinaryFile('a')).toEqual(utf8('\u00b5'));
  await expect(files.readBinaryFile('src')).rejects.toMatchObject({
    code: 'resultTooLarge',
    message: "Cannot read 'src' as a file within the 256 MiB byte limit.",
  });
  // One byte above the limit. `truncate` extends the file without the test having to produce 256
  // MiB of data.
  await truncate(join(root, 'a'), 256 * 1024 * 1024 + 1);
  await expect(files.readFile('a')).rejects.toMatchObject({ code: 'resultTooLarge' });
  await writeFile(join(root, 'a'), Buffer.from([0xff]));
  await expect(files.readFile('a')).rejects.toMatchObject({ code: 'INVALID_TEXT_ENCODING' });
  // Errors of the provider and of the path check keep their own codes; only a failed decoding is
  // renamed.
  await expect(files.readFile('none')).rejects.toMatchObject({ code: 'ENOENT' });
  await expect(files.readFile('../a')).rejects.toMatchObject({ code: 'PATH_OUTSIDE_ROOT' });
});

test('lists a subtree from an index, and asks no more once there is none', async () => {
  const { view } = await openProject({ 'src/a': 'x', 'src/deep/b': 'x', empty: null });
  const files = createProviderRpcFileSystem(view, { applyEdit });
  // The paths are relative to the project, not to the folder that was asked for.
  const indexed = await files.indexedFiles('src');
  expect(indexed!.map(({ path, size }) => [path, size])).toEqual([
    ['src/a', 1],
    ['src/deep/b', 1],
  ]);
  // An empty folder, a missing path and a file all give undefined, while the root of an empty
  // project gives an empty list.
  for (const path of ['empty', 'none', 'src/a']) {
    expect(await files.indexedFiles(path)).toBeUndefined();
  }
  expect(
    await createProviderRpcFileSystem((await openProject({})).view, { applyEdit }).indexedFiles(''),
  ).toEqual([]);

  const unsupported = Object.assign(new Error('no index'), { code: 'ENOTSUP' });
  // `files` was made while the view still had its index, so it has to learn from this first
  // refusal that there is none.
  const statTree = vi.spyOn(view, 'statTree').mockRejectedValue(unsupported);
  const facts = vi.spyOn(view, 'facts');
  expect(await files.indexedFiles('src')).toBeUndefined();
  expect(await files.indexedFiles('src')).toBeUndefined();
  expect(await files.contentKinds(['src/a'])).toEqual(new Map());
  // Two calls of indexedFiles made a single call of `statTree`, and contentKinds returned before
  // it asked for facts.
  expect([statTree.mock.calls.length, facts.mock.calls.length]).toEqual([1, 0]);
});

test('an aborted call changes nothing more, and changes of a path keep their order', async () => {
  const { root, view } = await openProject({ a: '0' });
  const controller = new AbortController();
  const files = createProviderRpcFileSystem(view, { applyEdit, signal: controller.signal });
  // Three writes to one path start together. The first character tells which of them landed last,
  // and that has to be the one called last.
  await Promise.all(['1', '2', '3'].map((text) => files.writeFile('a', text.repeat(100_000))));
  expect((await textOf(root, 'a')).slice(0, 1)).toBe('3');

  const begun = files.writeFile('a', 'begun');
  const late = files.writeFile('a', 'late');
  // `late` may reject before the loop below awaits it, and without a handler that would count as
  // an unhandled rejection. The loop still sees the error.
  late.catch(() => undefined);
  // Gives `begun` a turn of the event loop to reach the provider, while `late` is still waiting
  // behind it.
  await new Promise((resolve) => setImmediate(resolve));
  controller.abort(new Error('stopped'));
  // The write that was under way finishes in spite of the abort; the later changes reject with the
  // reason given to `abort`.
  await begun;
  for (const change of [late, files.deleteFile('a'), files.appendFile('a', '!')]) {
    await expect(change).rejects.toThrow('stopped');
  }
  expect(await textOf(root, 'a')).toBe('begun');
});
