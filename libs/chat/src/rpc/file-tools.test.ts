/*
 * Runs the file tools on projects in a real folder: openProject writes the given files, and call
 * runs a tool by its name. Where a tool changes files, the tests also look at the disk with node's
 * own functions, so that an answer isn't its own proof. The third argument of call carries what
 * the agent knows of a file, such as knownDigest, on which replacing and deleting a text depend.
 * Appending and some searches go straight to their handlers, the searches so that they can get a
 * file system with parts taken away.
 */
import { readdir, readFile, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { contentDigestOf } from '@zorlen/core';
import { composeView, createProviderRpcFileSystem, type ViewOverlay } from '@zorlen/filesystem';
import { expect, test } from 'vitest';
import { fileChangesOf } from '../contract/index.ts';
import { openProject } from '../fixtures/project.ts';
import { handleAppendFile } from './handlers/handle-append-file.ts';
import { handleGrep } from './handlers/handle-grep.ts';

/**
 * Digest of the text's UTF-8 bytes, in the form that the tools report and take as knownDigest.
 */
const digestOf = (text: string) => contentDigestOf(new TextEncoder().encode(text));

test('creating a file tells what stood there before', async () => {
  const { root, call } = await openProject({ 'a.kcl': 'x\ny\nz' });
  // The file already holds text, so replacing it takes the digest of that text.
  const known = { knownDigest: digestOf('x\ny\nz') };
  const created = await call('create_file', { targetFile: 'a.kcl', content: 'x\ny' }, known);
  // Whole texts are counted, not a minimal diff: x and y stay the same, yet 2 lines count as added
  // and all 3 old ones as removed.
  expect(created).toMatchObject({
    message: 'File created: a.kcl',
    revision: { path: 'a.kcl', digest: digestOf('x\ny') },
    diffStats: { linesAdded: 2, linesRemoved: 3 },
  });
  expect(fileChangesOf(created)).toEqual([
    {
      path: 'a.kcl',
      kind: 'written',
      lines: { added: 2, removed: 3, before: 'x\ny\nz', after: 'x\ny' },
    },
  ]);
  // An empty text counts as one line, so linesAdded is 1, while a file that wasn't there removes
  // none. The folder is made along the way.
  expect(await call('create_file', { targetFile: 'new/b.kcl', content: '' })).toMatchObject({
    diffStats: { linesAdded: 1, linesRemoved: 0, originalContent: '' },
  });
  expect(await readFile(join(root, 'new/b.kcl'), 'utf8')).toBe('');
});

test('deleting a file tells what it held, if it was text', async () => {
  const { root, call } = await openProject({ a: 'x\ny', b: new Uint8Array([0xff, 0]), 'c/d': '' });
  const known = { knownDigest: digestOf('x\ny') };
  const deleted = await call('delete_file', { targetFile: 'a' }, known);
  expect(deleted).toMatchObject({ message: 'File deleted: a', revision: { digest: 'missing' } });
  expect(fileChangesOf(deleted)).toEqual([
    {
      path: 'a',
      kind: 'deleted',
      lines: { added: 0, removed: 2, before: 'x\ny', after: '' },
    },
  ]);
  // No digest is given: a file that isn't text can be deleted without one, and the answer then has
  // no lines to tell of.
  const binary = await call('delete_file', { targetFile: 'b' });
  expect(binary).not.toHaveProperty('diffStats');
  expect(fileChangesOf(binary)).toEqual([{ path: 'b', kind: 'deleted' }]);
  // The folder still holds d, so it is refused here and can go only after the next call has
  // emptied it.
  expect(await call('delete_file', { targetFile: 'c' })).toMatchObject({ isError: true });
  await call('delete_file', { targetFile: 'c/d' });
  await call('delete_file', { targetFile: 'c' });
  expect(await readdir(root)).toEqual([]);
  // The pattern wants the path right after the colon, as the project names it. An absolute path
  // would not match.
  expect(await call('delete_file', { targetFile: 'a' })).toMatchObject({
    errorCode: 'fileNotFound',
    message: expect.stringMatching(/: a$/),
  });
});

test('a text that the agent doesn’t know as it is now is neither replaced nor deleted', async () => {
  const { root, call } = await openProject({ a: 'cube(1);', empty: '' });
  const since = {
    errorCode: 'editConflict',
    message: 'a has changed since you read it. Read it again.',
  };
  const unread = {
    errorCode: 'editConflict',
    message: expect.stringMatching(/^a is there already/),
  };
  // The first case gives the digest of another text, so the agent's knowledge is stale. The second
  // gives none, as if the file had never been read.
  for (const [more, refused] of [
    [{ knownDigest: digestOf('cube(2);') }, since],
    [{}, unread],
  ] as const) {
    const write = { targetFile: 'a', content: 'sphere(1);' };
    expect(await call('create_file', write, more)).toMatchObject(refused);
    expect(await call('delete_file', { targetFile: 'a' }, more)).toMatchObject(refused);
  }
  expect(await readFile(join(root, 'a'), 'utf8')).toBe('cube(1);');
  // No digest is needed where no text would be lost: a already holds the same text, and the other
  // file is empty.
  for (const targetFile of ['a', 'empty']) {
    const same = { targetFile, content: 'cube(1);' };
    expect(await call('create_file', same)).toMatchObject({ isError: false });
  }
});

test('deleting a link leaves alone what it leads to', async () => {
  const { root, call } = await openProject({ a: 'cube(1);' });
  await symlink('a', join(root, 'b'));
  // This is the digest of the text behind the link, since that is what reading b gives.
  const knownDigest = digestOf('cube(1);');
  expect(await call('delete_file', { targetFile: 'b' }, { knownDigest })).toMatchObject({
    isError: false,
  });
  // Only the link is gone. Had the deletion followed it, b would be left here, leading nowhere.
  expect(await readdir(root)).toEqual(['a']);
});

test('appending tells how many bytes were added', async () => {
  const { root, files } = await openProject({});
  // The sign is one character but two bytes in UTF-8, so a count of characters would show up as 1.
  expect(await handleAppendFile({ targetFile: 'a', content: 'µ' }, files)).toEqual({
    success: true,
    message: 'Appended 2 bytes to a',
    bytesWritten: 2,
  });
  expect(await readFile(join(root, 'a'), 'utf8')).toBe('µ');
});

// Each case breaks another rule. The first path leaves the project, and offset 3 lies behind the
// end of a text with one line break. Twenty pairs of braces would expand to 2^20 patterns, over a
// million, so the glob is refused.
test.for<[tool: string, input: object, errorCode: string]>([
  ['read_file', { targetFile: '../a' }, 'validationError'],
  ['read_file', { targetFile: 'none' }, 'fileNotFound'],
  ['read_file', { targetFile: '.git/config' }, 'fileNotFound'],
  ['read_file', { targetFile: 'image' }, 'validationError'],
  ['read_file', { targetFile: 'utf16' }, 'unsupportedTextEncoding'],
  ['read_file', { targetFile: 'text', offset: 3 }, 'validationError'],
  ['create_file', { targetFile: '.qiv/chats/c/events.jsonl', content: '' }, 'validationError'],
  ['delete_file', { targetFile: 'qiv.json' }, 'validationError'],
  ['list_directory', { path: 'none' }, 'fileNotFound'],
  ['glob_search', { pattern: '{a,b}'.repeat(20) }, 'validationError'],
  ['grep', { pattern: 'a', path: 'none' }, 'fileNotFound'],
])('%s with %o is refused', async ([tool, input, errorCode]) => {
  // The .git/config and qiv.json files exist, so their refusals come from rules about these paths
  // and not from a missing file. The utf16 file starts with a byte order mark, which sets its
  // error apart from that of the image.
  const { call } = await openProject({
    text: 'a\n',
    image: new Uint8Array([1, 0]),
    utf16: new Uint8Array([0xff, 0xfe, 97, 0]),
    '.git/config': '',
    'qiv.json': '',
  });
  expect(await call(tool, input as never)).toMatchObject({ isError: true, errorCode });
});

test('of a picture in the project, the agent is told how it can see it', async () => {
  // The bytes are the beginning of a JPEG, so the file is a picture by content as well as by name.
  const { call } = await openProject({ 'photo.jpg': Uint8Array.of(0xff, 0xd8, 0xff, 0xe0, 0, 16) });
  const { message } = await call('read_file', { targetFile: 'photo.jpg' });
  expect(message).toContain('have the person attach it to a message');
});

test('long files are read in parts, each of whole lines', async () => {
  const lines = Array.from({ length: 5000 }, (_, index) => `width${index} = ${index}`);
  const text = lines.join('\r\n');
  const { call } = await openProject({ a: text, b: `a\n${'x'.repeat(50_000)}\nc` });
  const parts: string[] = [];
  // The loop has no step of its own: each answer's endLine sets the next offset. An endLine that
  // didn't advance would keep it from ending.
  for (let offset = 1; offset <= lines.length;) {
    const part = await call('read_file', { targetFile: 'a', offset });
    expect(part).toMatchObject({ startLine: offset, totalLines: 5000 });
    parts.push(part['content']);
    offset = part['endLine'] + 1;
  }
  expect(parts.length).toBeGreaterThan(1);
  // Parts are joined with a bare line feed although the text has CRLF. They add up only if each
  // part keeps the carriage return of its last line and drops nothing but the line feed.
  expect(parts.join('\n')).toBe(text);

  expect(await call('read_file', { targetFile: 'b', offset: 2 })).toMatchObject({
    content: 'x'.repeat(40_000),
    message: 'Line 2 is cut: it has 50000 characters. Go on with offset 3.',
  });
  const last = await call('read_file', { targetFile: 'b', offset: 3, limit: 1 });
  expect(last).toMatchObject({ content: 'c' });
  expect(last).not.toHaveProperty('message');
});

test('lists a folder with the facts of its files', async () => {
  const { call } = await openProject({ 'a.kcl': 'x\ny', 'b.png': new Uint8Array(2), 'c/d': '' });
  const { path, entries } = await call('list_directory', {});
  expect(path).toBe('');
  // Extra members would fail toEqual, so the binary file and the folder must come without a
  // lineCount. The size of a folder depends on the disk, hence any number.
  expect(entries).toEqual([
    { name: 'a.kcl', type: 'file', size: 3, contentKind: 'text', lineCount: 2, modifiedAt },
    { name: 'b.png', type: 'file', size: 2, contentKind: 'binary', modifiedAt },
    { name: 'c', type: 'dir', size: expect.any(Number), modifiedAt },
  ]);
});

/**
 * The test above may use this before its declaration, because its callback runs only after the
 * module has loaded.
 */
const modifiedAt = expect.any(String);

// A pattern without a slash matches names at any depth, dot files included, and ** also stands for
// no folder at all, as src/c.kcl shows. Folders are not found, so deep gives nothing. Results are
// named from the project's root even when the search starts in src.
test.for<[pattern: string, path: string, found: string[]]>([
  ['*.scad', '', ['a.scad', 'src/deep/b.scad']],
  ['*rc', '', ['src/.lintrc']],
  ['src/**/*.{scad,kcl}', '', ['src/c.kcl', 'src/deep/b.scad']],
  ['*.scad', 'src', ['src/deep/b.scad']],
  ['deep', '', []],
  ['!(*.scad)', 'src', ['src/.lintrc', 'src/c.kcl']],
])('finds %s in “%s”', async ([pattern, path, found]) => {
  const names = ['a.scad', 'src/.lintrc', 'src/c.kcl', 'src/deep/b.scad'];
  const { call } = await openProject(Object.fromEntries(names.map((name) => [name, ''])));
  const result = await call('glob_search', { pattern, path });
  expect(result).toMatchObject({ files: found, totalFiles: found.length });
  expect(result['entries']).toMatchObject(
    found.map((path) => ({ path, isDirectory: false, size: 0 })),
  );
});

test('finds lines, with those around them', async () => {
  // The .stl file starts with a zero byte, so it counts as binary and is searched only when path
  // names it. The large file exceeds 5 MiB by the five letters of its match and is reported as
  // oversized.
  const { call } = await openProject({
    'a.kcl': 'one\nwidth = 4\nthree',
    'src/b.kcl': 'Width = {5}',
    'src/c.stl': new Uint8Array([0, 119, 105, 100, 116, 104]),
    'large.txt': `${'x'.repeat(5 * 1024 * 1024)}width`,
  });
  const width = { line: 2, text: 'width = 4' };
  // Case counts by default, so the Width in src/b.kcl is no match here.
  expect(await call('grep', { pattern: 'width', contextLines: 1 })).toMatchObject({
    files: [{ path: 'a.kcl', matches: [{ ...width, before: ['one'], after: ['three'] }] }],
    totalMatches: 1,
    oversized: ['large.txt'],
  });
  // The lone brace must be taken literally, as JavaScript does without the u flag. It alone
  // matches src/b.kcl, where a brace and no digit follows the equals sign.
  const insensitive = await call('grep', { pattern: '^width = \\d|{', caseSensitive: false });
  expect(insensitive).toMatchObject({
    files: [
      { path: 'a.kcl', matches: [width] },
      { path: 'src/b.kcl', matches: [{ line: 1, text: 'Width = {5}' }] },
    ],
  });
  const none = { files: [], totalMatches: 0 };
  expect(await call('grep', { pattern: 'width', glob: '*.scad' })).toMatchObject(none);
  expect(await call('grep', { pattern: 'width', path: 'src/c.stl' })).toMatchObject({
    files: [{ path: 'src/c.stl' }],
  });
  // Both conditions must hold: naming the file by path doesn't exempt it from the glob.
  const rejected = await call('grep', { pattern: 'width', path: 'src/c.stl', glob: '*.kcl' });
  expect(rejected).toMatchObject({ ...none, filesSearched: 0 });
});

test.for<[pattern: string, message: RegExp]>([
  ['(?i)foo', /Inline flags such as \(\?i\) are not JavaScript regex syntax/],
  ['(a+)+b', /catastrophic backtracking/],
  ['a(', /not a valid JavaScript regular expression: .*group\.$/],
])('tells what is wrong with the pattern %s', async ([pattern, message]) => {
  const { call } = await openProject();
  // These patterns fail the check of the tool's input, so the answer names the field. The endless
  // pattern in the next test passes that check and fails only while it runs.
  expect(await call('grep', { pattern })).toMatchObject({
    errorCode: 'TOOL_INPUT_VALIDATION_FAILED',
    toolName: 'grep',
    toolCallId: 'c1',
    validationErrors: [{ path: 'pattern', message: expect.stringMatching(message) }],
  });
});

test('a pattern that never ends is given up, and the next search works', async () => {
  const { call } = await openProject({ a: `${'a'.repeat(60)}!` });
  // Each of the 60 letters can match in two ways, and the final mark makes every attempt fail, so
  // backtracking would try about 2^60 paths.
  expect(await call('grep', { pattern: '(a|a)*$' })).toMatchObject({
    errorCode: 'validationError',
    message: expect.stringMatching(/pattern took longer than/),
  });
  expect(await call('grep', { pattern: 'a!' })).toMatchObject({ totalMatches: 1 });
});

test('searches exports and stored results only when they are named', async () => {
  const artifact = '.qiv/artifacts/c1__plate-step/plate.step';
  const { call, files } = await openProject({ 'plate.ts': 'width = 14', [artifact]: '#14 = A;' });
  // Without these lists the handler has to walk the folders itself, and that must find the same
  // files as the index does.
  const unindexed = {
    ...files,
    indexedFiles: async () => undefined,
    filePaths: async () => undefined,
  };
  // Gives the paths found by grep with the index, by grep without it and by glob_search, in this
  // order.
  const found = async (path: string) => {
    const searched = await call('grep', { pattern: '14', path });
    const walked = await handleGrep({ pattern: '14', path }, unindexed);
    const named = await call('glob_search', { pattern: 'plate.*', path });
    return [
      ...[searched, walked].map((result) => (result as any).files.map((file: any) => file.path)),
      named.files,
    ];
  };
  expect(await found('')).toEqual([['plate.ts'], ['plate.ts'], ['plate.ts']]);
  expect(await found('.qiv/artifacts')).toEqual([[artifact], [artifact], [artifact]]);
  expect(await call('grep', { pattern: '14', path: artifact })).toMatchObject({ totalMatches: 1 });
});

test.for<[place: { path?: string; glob?: string }, found: string[]]>([
  [{}, ['.gitignore', 'lib/.gitignore', 'lib/a.ts', 'plate.ts']],
  [{ glob: '*.ts' }, ['lib/a.ts', 'plate.ts']],
  [{ glob: '**/index.js' }, []],
  [{ path: 'node_modules/replicad' }, ['node_modules/replicad/index.js']],
  [{ glob: 'node_modules/**' }, ['node_modules/replicad/index.js']],
  [{ glob: '.qiv/parameters/*' }, ['.qiv/parameters/plate.ts.json']],
  [{ glob: '{dist,lib}/*.js' }, ['dist/index.js']],
  [{ glob: 'old.js' }, ['lib/old.js']],
])('the person’s sources come alone, unless others are named: %j', async ([place, found]) => {
  const { call } = await openProject({
    '.gitignore': 'dist/\n# radius',
    '.qiv/parameters/plate.ts.json': 'radius',
    'dist/index.js': 'radius',
    'lib/.gitignore': 'old.js\n# radius',
    'lib/a.ts': 'radius',
    'lib/old.js': 'radius',
    'node_modules/replicad/index.js': 'radius',
    'plate.ts': 'radius',
  });
  const { files } = (await call('grep', { pattern: 'radius', ...place })) as any;
  // Sorted first, so that the order of the answer doesn't matter here.
  expect(files.map(({ path }: any) => path).toSorted()).toEqual(found);
});

/**
 * The .venv folder ignores itself through its own rules, whatever the root's rules say.
 */
const ignoring = (rules: string) => ({
  '.gitignore': rules,
  'plate.ts': '',
  'scan.stl': 'solid',
  'build/cache.stl': 'solid',
  'node_modules/replicad/cube.stl': 'solid',
  '.venv/.gitignore': '*',
  '.venv/cube.stl': 'solid',
});
const packages = 'node_modules';
const hiding = { totalFiles: 2, places: ['.venv', packages] };

// In the first case the glob lists scan.stl despite the rules and leaves out three files, one in
// each place; grep leaves out scan.stl too, which makes four. A root rule of * would hide
// everything, so there it has no effect, and just .venv and the packages stay out.
test.for<[rules: string, listed: object, searched: object]>([
  [
    '*.stl\nbuild\n# solid',
    { files: ['scan.stl'], leftOut: { totalFiles: 3, places: ['.venv', 'build', packages] } },
    { files: [], leftOut: { totalFiles: 4, places: ['.venv', 'build', packages, 'scan.stl'] } },
  ],
  [
    '*\n',
    { files: ['build/cache.stl', 'scan.stl'], leftOut: hiding },
    { files: ['build/cache.stl', 'scan.stl'], leftOut: hiding },
  ],
])('searches tell what they leave out for the rules %j', async ([rules, listed, searched]) => {
  const { call } = await openProject(ignoring(rules));
  const pattern = '*.stl';
  expect(await call('glob_search', { pattern })).toMatchObject(listed);
  const { files, leftOut } = (await call('grep', { pattern: 'solid', glob: pattern })) as any;
  expect({ files: files.map(({ path }: any) => path), leftOut }).toEqual(searched);
});

test('searches what came with the application only when it is named', async () => {
  const { provider } = await openProject({ 'a.md': 'screw' });
  const text = new TextEncoder().encode('screw');
  const root = '.agents/skills';
  const overlay: ViewOverlay = {
    root,
    source: 'qiv',
    unit: (path) =>
      path.startsWith(`${root}/`) ? { root: `${root}/cad`, identity: '1' } : undefined,
    // A tree of two folders and one file, written by hand. For other paths undefined says that the
    // overlay has nothing there.
    node: (path) => {
      if (path === root) return { type: 'dir', children: ['cad'] };
      if (path === `${root}/cad`) return { type: 'dir', children: ['SKILL.md'] };
      if (path !== `${root}/cad/SKILL.md`) return undefined;
      return { type: 'file', size: text.length, contentKind: 'text', lineCount: 1 };
    },
    read: async () => text,
  };
  // Access is open everywhere, so a skill missing from the results is left out by the search and
  // not by the policy.
  const policy = { classify: () => ({ agentAccess: 'read-write' }) as never };
  const view = composeView({
    base: provider as never,
    consumer: 'agent',
    policy,
    overlays: [overlay],
  });
  // The second round takes away the tree functions, so both ways of finding files must keep the
  // same rule.
  for (const withIndex of [true, false]) {
    const files = createProviderRpcFileSystem(
      withIndex ? view : ({ ...view, statTree: undefined, listTree: undefined } as never),
      { applyEdit: undefined as never },
    );
    const found = async (path: string) => {
      const result = await handleGrep({ pattern: 'screw', path }, files);
      return (result as { files?: { path: string }[] }).files?.map((file) => file.path);
    };
    // Both files hold the word, but a search from the root gives only the project's own.
    expect(await found('')).toEqual(['a.md']);
    expect(await found(root)).toEqual([`${root}/cad/SKILL.md`]);
  }
});
