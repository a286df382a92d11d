/*
 * Exercises the replacement of a project's files on disk by those of another revision, and the way
 * back when it fails. `openFolder` lays out `old`, saves both trees as revisions and hands out
 * `replace` and `repair`, which run the tested code on that one folder. Trouble comes in through
 * `watched`, which runs a function before changing calls of the writer and the links, or through a
 * `publish` that throws. Afterwards the folder is captured anew and compared with the old or the
 * fresh texts. The tests at the end need no folder: they check which paths may arrive at all.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import {
  InternalAuthority,
  NodeFsProvider,
  openFolderLinks,
  qivPathPolicy,
} from '@zorlen/filesystem';
import { expect, onTestFinished, test, vi } from 'vitest';
import { captureRevisionTree } from '../capture/capture.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, textsOf, treeOf } from '../fixtures/revisions.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { changesBetween } from '../merge/compare.ts';
import { openControlRecord } from '../records/control-record.ts';
import { treeReplacementOf } from '../records/tree-replacement.ts';
import { assertMaterializableRevisionTree, assertNothingRuns } from './checks.ts';
import type { TreeWriter } from './landing.ts';
import {
  materializeTree,
  repairTornCheckout,
  type CheckoutFolder,
  type EditKeeping,
} from './materialize.ts';

/**
 * Read this together with `fresh`: the pairs cover a file, a folder and a link turning into one
 * another. `file-then-folder` has to go before `file-then-folder/b` can be written, and
 * `link-then-folder` points nowhere, so a write that went through it would fail.
 */
const old = {
  'same.kcl': 'same',
  'changed.kcl': 'old',
  'gone/deep/file.kcl': 'gone',
  'file-then-folder': 'file',
  'folder-then-file/a': 'a',
  'tool.sh': 'run',
  'gone-link': { to: 'same.kcl' },
  turned: { to: 'gone' },
  'link-then-folder': { to: '/nowhere' },
};
/**
 * `gone/deep` was a folder and becomes a link, while `turned` stays a link and gets another
 * target. `tool.sh` has the same text in both, since only its mode changes, which `openFolder`
 * adds.
 */
const fresh = {
  'same.kcl': 'same',
  'changed.kcl': 'new',
  'added/file.kcl': 'added',
  'file-then-folder/b': 'b',
  'folder-then-file': 'file',
  'tool.sh': 'run',
  'link-then-folder/c': 'c',
  turned: { to: 'added' },
  'gone/deep': { to: '../same.kcl' },
  new: { to: '..' },
};

/**
 * With false as the answer, the tests expect an edit to stay in the folder. The one test whose
 * `keepEdit` returns true expects the former text there instead.
 */
const keeping: EditKeeping = { mergeOptions: {}, keepEdit: async () => false };

/** A folder with the old files, and the revisions of the old and the new ones. */
async function openFolder(scans?: { readonly old: Buffer; readonly fresh: Buffer }) {
  const { folder: root, port, save, git } = openProject();
  await port.initStore();
  // `scan.stl` is part of the trees only for tests that pass scans, so the others can compare the
  // whole folder with `old` and `fresh`.
  const withScan = (tree: ImmutableRevisionTree, content: Buffer | undefined) =>
    content ? tree.with(new Map([['scan.stl', { content }]])) : tree;
  if (scans) writeFileSync(join(root, 'scan.stl'), scans.old);
  for (const [path, content] of Object.entries(old)) {
    // `join` resolves the `..` as text, so this is the parent of the path, which need not exist
    // yet.
    mkdirSync(join(root, path, '..'), { recursive: true });
    if (typeof content === 'string') writeFileSync(join(root, path), content);
    else symlinkSync(content.to, join(root, path));
  }
  // Changes go through the authority and captures read through a provider of their own, so a check
  // doesn't rely on the object that made the change.
  const authority = new InternalAuthority({ directory: temporaryFolder() });
  authority.admit(root, { largeObjectStore: join(root, '.git/lfs/objects') });
  onTestFinished(() => authority.close());
  const files = new NodeFsProvider(root, { policy: qivPathPolicy });
  const folder = {
    files,
    writer: authority.open(root) as TreeWriter,
    links: openFolderLinks(root, { policy: qivPathPolicy }),
  };
  // Leaves out `.git`, what is below it, `.gitignore` and names that end in `.log`. So
  // `gone/ignored.log` and the link `out.log` lie on the disk without any captured tree having
  // them.
  const exclude = (path: string) => /^\.git(?:\/|ignore|$)|\.log$/.test(path);
  // The rule says yes to every path. Tests that want a large file make it one byte longer than
  // `largeObjectThresholdBytes`.
  const largeFiles = { ruleFor: async () => () => true, store: port.storeLargeObject };
  const capture = () => captureRevisionTree(files, { exclude, largeFiles });
  const before = await save(withScan(treeOf(old), scans?.old));
  const run = treeOf(fresh).file('tool.sh')!;
  // The mode is set on the tree alone, so `tool.sh` differs between the revisions although its
  // bytes are equal.
  const tool = new Map([['tool.sh', { ...run, mode: '100755' as const }]]);
  const after = await save(withScan(treeOf(fresh).with(tool), scans?.fresh), 'side');
  const target = (await port.readTree(after))!;
  const replacement = { branch: 'main', head: before, before, target: after };
  const record = openControlRecord(join(root, '.git/qiv/replacing/live.json'), treeReplacementOf);
  return {
    root,
    git,
    port,
    folder,
    capture,
    replacement,
    record,
    target,
    // `before` is captured at each call, so whatever lies in the folder by then counts as
    // expected. Only what a test changes after that, from a watched call or from `publish`, is an
    // edit made meanwhile.
    replace: async (changed: Partial<CheckoutFolder> = {}, to: ImmutableRevisionTree = target) =>
      materializeTree({
        ...keeping,
        folder: { ...folder, ...changed },
        port,
        record,
        replacement,
        before: await capture(),
        target: to,
      }),
    // By default the place has the branch and head of the record itself, as if nobody had used Git
    // since.
    repair: (place: { branch: string; head: string } = replacement) =>
      repairTornCheckout({ ...keeping, folder, record, port, place }),
  };
}

/** The folder, with the function called before each change. */
function watched({ writer, links }: CheckoutFolder, beforeChange: () => void) {
  // Goes by the start of the name: `changeFilesChecked` and `rmdir` count, `hashFiles` and
  // `exists` don't. A new method that changes files under another kind of name has to be added
  // here, or no test would interrupt it.
  const changing = /^(?:change|write|delete|apply|unlink|rename|rmdir|mkdir|create|remove)/;
  const watch = <Target extends object>(watchedObject: Target): Target =>
    new Proxy(watchedObject, {
      get(target, name) {
        const value: unknown = Reflect.get(target, name);
        if (typeof value !== 'function') return value;
        // Being async, it turns an error thrown by `beforeChange` into a rejection, as a failing
        // disk would give. The method then runs on the target and not on the proxy, so calls it
        // makes to its own object aren't counted again.
        return async (...parameters: readonly unknown[]) => {
          if (changing.test(String(name))) beforeChange();
          return Reflect.apply(value, target, parameters) as unknown;
        };
      },
    });
  return { writer: watch(writer), links: watch(links) };
}

test('puts all files of a revision in place, and leaves others alone', async () => {
  const { root, replace, capture, record } = await openFolder();
  writeFileSync(join(root, 'gone/ignored.log'), 'log');
  // Empty folders are in no revision, yet these lie where a file or a link is to be.
  // `new/left/over` has to go from the inside out before the link `new` can be made.
  for (const empty of ['folder-then-file/left', 'gone/deep/left', 'new/left/over']) {
    mkdirSync(join(root, empty), { recursive: true });
  }
  const paths = await replace();
  // Nine paths of files and five of links. The mode of `tool.sh` counts as a change, `same.kcl`
  // doesn't, and `link-then-folder` is counted as a link that goes, beside the file `c` below it.
  expect(paths).toHaveLength(14);
  expect(textsOf(await capture())).toEqual(fresh);
  expect(existsSync(join(root, 'gone/ignored.log'))).toBe(true);
  expect((await capture()).mode('tool.sh')).toBe('100755');
  expect(await record.read()).toBeNull();
});

// With Infinity, every change after the first failure fails too, so putting the files back can't
// work either and is left to `repair`. With 1, a single change fails and the replacement has to
// undo itself.
test.each([
  ['the process ends', Infinity],
  ['the disk is full for a moment', 1],
])('whenever %s on the way, the files are as they were', async (_what, failures) => {
  // Both are over the threshold, so the steps that move a large file aside and fetch another from
  // the store are interrupted as well.
  const [old, fresh] = ['a', 'b'].map((one) => Buffer.alloc(largeObjectThresholdBytes + 1, one));
  const { folder, root, capture, replace, repair, record } = await openFolder({
    old: old!,
    fresh: fresh!,
  });
  const whole = await capture();
  // Each round lets one more change through. With `steps` at 2 and one failure, changes 1 and 2
  // succeed, the third throws and the fourth succeeds again. The loop ends with the first round
  // that has no change left to fail.
  for (let steps = 0; ; steps += 1) {
    let step = 0;
    const failing = watched(folder, () => {
      step += 1;
      if (step > steps && step <= steps + failures) throw new Error('ENOSPC');
    });
    const error = await replace(failing).catch((error: unknown) => error);
    // A finished replacement resolves to its paths, so anything but an Error means success. Were
    // no call watched, that would happen in the first round, which the count below rules out.
    if (!(error instanceof Error)) {
      expect(steps).toBeGreaterThan(5);
      break;
    }
    if (failures === 1) expect(await record.read()).toBeNull();
    else await repair(); // the next process
    expect([...changesBetween(whole, await capture())]).toEqual([]);
  }
  expect(await repair()).toBeUndefined();
  // A large file is moved to a temporary sibling before it goes. None may be left beside
  // `scan.stl` after all those interruptions.
  expect(readdirSync(root).filter((name) => name.includes('.qiv-'))).toEqual([]);
});

test('what the person edits meanwhile stays, and everything else is put back', async () => {
  const { root, folder, capture, replace, repair, record, replacement } = await openFolder();
  let edits = 0;
  const edited = watched(folder, () => {
    edits += 1;
    // This comes after `before` was captured and ahead of the first change, so the file no longer
    // holds the expected `old` when its turn comes.
    if (edits === 1) writeFileSync(join(root, 'changed.kcl'), 'mine');
  });
  await expect(replace(edited)).rejects.toMatchObject({
    code: 'CHECKOUT_CONFLICT',
    message: 'changed.kcl changed while these files were being updated.',
  });
  expect(textsOf(await capture())).toEqual({ ...old, 'changed.kcl': 'mine' });

  writeFileSync(join(root, 'changed.kcl'), 'old');
  mkdirSync(join(root, 'added'));
  // Writes the file before every change, also while the others are put back, so it is there
  // whenever the replacement gets to it.
  const created = watched(folder, () => writeFileSync(join(root, 'added/file.kcl'), 'mine'));
  await expect(replace(created)).rejects.toThrow('added/file.kcl was created while');
  expect(textsOf(await capture())).toEqual({ ...old, 'added/file.kcl': 'mine' });

  // Somebody has gone on with their own Git since.
  await record.write(replacement);
  // `new` is what the target has, so a repair that went ahead would turn it back into `old`. The
  // place names another branch and head than the record does, and the file must stay.
  writeFileSync(join(root, 'changed.kcl'), 'new');
  expect(await repair({ branch: 'side', head: replacement.target })).toBeDefined();
  expect(readFileSync(join(root, 'changed.kcl'), 'utf8')).toBe('new');
});

test('an edit while files are put back stays, and keeps none of the others from it', async () => {
  const { root, port, folder, capture, record, replacement, target } = await openFolder();
  // Infinity plus one is still Infinity, so the edit can't happen while the new files are written.
  // `publish` sets the count to 0, and the first change of the way back then meets it.
  let edits = Infinity;
  const edited = watched(folder, () => {
    edits += 1;
    if (edits === 1) writeFileSync(join(root, 'changed.kcl'), 'mine');
  });
  const publish = async () => {
    edits = 0;
    throw new Error('ENOSPC');
  };
  const options = {
    ...keeping,
    port,
    folder: { ...folder, ...edited },
    record,
    replacement,
    target,
  };
  const replacing = materializeTree({ ...options, before: await capture(), publish });
  // The pattern is anchored because the caller is to get the first error as it was, not one about
  // the edit.
  await expect(replacing).rejects.toThrow(/^ENOSPC$/);
  expect(textsOf(await capture())).toEqual({ ...old, 'changed.kcl': 'mine' });
  expect(await record.read()).toBeNull();
});

test('an edit that a called-off replacement meets goes into the text that was there before', async () => {
  const { root, port, folder, record, replacement } = await openFolder();
  // Three texts meet on the way back: the target is the base, with the edit on one side and this
  // tree on the other. For `same`, the edit adds a line on top and this tree has `mine` at the
  // end, so both survive.
  const before = treeOf({
    same: 'a\nb\nmine\n',
    early: 'a\nb\nmine\n',
    both: 'mine\n',
    removed: '1\n2\n',
  });
  const target = treeOf({ same: 'a\nb\n', early: 'a\nb\n', both: 'a\nb\n' });
  for (const { path, content } of before.entries()) writeFileSync(join(root, path), content);
  const kept: string[] = [];
  const publish = async () => {
    writeFileSync(join(root, 'same'), 'edit\na\nb\n');
    // This edit has `mine` already, and the result must not have it twice.
    writeFileSync(join(root, 'early'), 'edit\na\nb\nmine\n'); // by a program that had read it before
    // Here the edit changes the second line, while the former text replaced both. That can't be
    // merged, so the edit goes to `keepEdit` and `mine` comes back.
    writeFileSync(join(root, 'both'), 'a\nb edited\n');
    // The target has no such file, so there is no base to merge with.
    writeFileSync(join(root, 'removed'), 'edit\n');
    throw new Error('ENOSPC');
  };
  const keepEdit: EditKeeping['keepEdit'] = async ({ path, edited }) => {
    kept.push(`${path}: ${Buffer.from(edited.content).toString()}`);
    return true;
  };
  const options = { folder, port, record, replacement, before, target, publish };
  await expect(materializeTree({ ...options, mergeOptions: {}, keepEdit })).rejects.toThrow(
    /^ENOSPC$/,
  );
  const read = (path: string) => readFileSync(join(root, path), 'utf8');
  expect(['same', 'early', 'both', 'removed'].map(read)).toEqual([
    'edit\na\nb\nmine\n',
    'edit\na\nb\nmine\n',
    'mine\n',
    '1\n2\n',
  ]);
  // Only edits that couldn't be merged get here. They are sorted, as their order isn't part of
  // what is promised.
  expect(kept.toSorted()).toEqual(['both: a\nb edited\n', 'removed: edit\n']);
});

test('nothing is written through a link', async () => {
  const { root, capture, replace } = await openFolder();
  symlinkSync('gone', join(root, 'out.log')); // left out by the rules, so no revision knows of it
  // Through the link, this path would be `gone/deep/file.kcl`, a file that exists. The captured
  // texts show that it still says `gone`.
  const target = treeOf({ ...old, 'out.log/deep/file.kcl': 'through the link' });
  await expect(replace({}, target)).rejects.toThrow(
    'out.log is a link here, and a folder in these',
  );
  expect(textsOf(await capture())).toEqual(old);
});

test('files and links come back on a disk that can’t hold links', async () => {
  const { root, port, folder, capture, record, replacement, target } = await openFolder();
  // The links that lie there are real ones, made by `openFolder`. Only what is created from here
  // on becomes a text, so the three old links come back as files that hold their targets.
  const links = openFolderLinks(root, { policy: qivPathPolicy, areTexts: async () => true });
  const options = { ...keeping, port, folder: { ...folder, links }, record, replacement, target };
  const publish = () => Promise.reject(new Error('ENOSPC'));
  const before = await capture();
  await expect(materializeTree({ ...options, before, publish })).rejects.toThrow('ENOSPC');
  const texts = { 'gone-link': 'same.kcl', turned: 'gone', 'link-then-folder': '/nowhere' };
  expect(textsOf(await capture())).toEqual({ ...old, ...texts });
});

test('files stay new once their branch has moved on, also on a disk that is full then', async () => {
  const { port, folder, capture, record, replacement, target } = await openFolder();
  // Writing the record works, and only clearing it fails. That is the last moment at which a
  // replacement can go wrong.
  const write = (value: typeof replacement | null) =>
    value ? record.write(value) : Promise.reject(new Error('ENOSPC'));
  const options = { ...keeping, port, folder, record: { ...record, write }, replacement, target };
  const before = await capture();
  await expect(materializeTree({ ...options, before })).rejects.toThrow('ENOSPC');
  expect(textsOf(await capture())).toEqual(old);
  // Once `publish` has succeeded, the branch stands at the new files, and putting back the old
  // ones would contradict it. So the same failure to clear the record no longer rejects or undoes
  // anything.
  const publish = vi.fn(async () => undefined);
  await materializeTree({ ...options, before, publish });
  expect(publish).toHaveBeenCalledOnce();
  expect(textsOf(await capture())).toEqual(fresh);
});

test('files that are read only while others are written come whole, and go again when the rest fails', async () => {
  // The old scan is large and the fresh one small, so one path goes from the store's large files
  // to ordinary contents and back.
  const scans = { old: Buffer.alloc(largeObjectThresholdBytes + 1), fresh: Buffer.from('small') };
  const { root, port, folder, capture, record, replacement, target } = await openFolder(scans);
  // `old` and `fresh` don't list the scan, so it is taken out before comparing and checked by its
  // bytes at the end.
  const textsBesideScan = async () => {
    return textsOf((await capture()).with(new Map([['scan.stl', undefined]])));
  };
  const options = {
    ...keeping,
    folder,
    record,
    replacement,
    target: await deferredFrom(port, target),
  };
  const publish = () => Promise.reject(new Error('ENOSPC'));
  const before = await capture();
  const failing = materializeTree({ ...options, port, before, publish });
  await expect(failing).rejects.toThrow('ENOSPC');
  expect(await textsBesideScan()).toEqual(old);
  // Answers without any of the contents asked for. That must fail and leave the old files, rather
  // than write empty ones.
  const unreadable = { readContents: async () => new Map<string, Uint8Array>() };
  await expect(materializeTree({ ...options, port: unreadable, before })).rejects.toThrow(
    'The store could not read',
  );
  expect(await textsBesideScan()).toEqual(old);
  await materializeTree({ ...options, port, before: await capture() });
  expect(await textsBesideScan()).toEqual(fresh);
  expect(readFileSync(join(root, 'scan.stl'))).toEqual(scans.fresh);

  /** The same tree, with the contents of its files still in the store. */
  async function deferredFrom(store: typeof port, tree: ImmutableRevisionTree) {
    // Each file gets empty content and only the `oid` and `size` of the real one. If landing used
    // `content` without reading the store first, the files would come out empty and the last
    // comparison would fail.
    const files = (await store.listTree(replacement.target)).map(({ path, mode, oid, size }) => {
      return [path, { content: new Uint8Array(), mode, deferred: { oid, size } }] as const;
    });
    return tree.with(new Map(files));
  }
});

test('large files come from the store, and one that was changed stays', async () => {
  const { root, capture, replace, folder, record } = await openFolder();
  const large = (letter: string) => Buffer.alloc(largeObjectThresholdBytes + 1, letter);
  writeFileSync(join(root, 'scan.stl'), large('b'));
  // Capturing also puts the large bytes into the store. Both versions have to be captured before
  // the first replacement, since it fetches `b` from there and the next one fetches `a`.
  const second = await capture();
  writeFileSync(join(root, 'scan.stl'), large('a'));
  const first = await capture();
  await replace({}, second);
  expect(readFileSync(join(root, 'scan.stl')).equals(large('b'))).toBe(true);
  await replace({}, first);
  // The file holds `c` before it can be moved aside, so its digest isn't the one expected of `a`,
  // and `c` has to end up under its own name again.
  const edited = watched(folder, () => writeFileSync(join(root, 'scan.stl'), large('c')));
  await expect(replace(edited, second)).rejects.toMatchObject({ code: 'CHECKOUT_CONFLICT' });
  expect(readFileSync(join(root, 'scan.stl')).equals(large('c'))).toBe(true);
  expect(await record.read()).toBeNull();
});

// The first rows are spellings that some filesystem takes for `.git`: other case, trailing dots
// and spaces, a Windows short name, a character that is ignored, and an NTFS stream. The last two
// clash with the `a.txt` that each tree has.
test.each([
  ['.git/config', 'reserved'],
  ['deep/.GIT/config', 'reserved'],
  ['deep/.git. /config', 'reserved'],
  ['GIT~1/config', 'reserved'],
  ['.g\u200cit/config', 'reserved'],
  ['.git::$INDEX_ALLOCATION/config', 'reserved'],
  ['.qiv/chats/a', 'reserved'],
  ['A.txt', 'collide on a supported filesystem: A.txt, a.txt'],
  ['a.txt./b', 'collide as a file and directory on a supported filesystem: a.txt, a.txt./b'],
])('never writes %s', (path, reason) => {
  const tree = treeOf({ 'a.txt': '', [path]: '' });
  const ignoreCase = true;
  expect(() => assertMaterializableRevisionTree(tree, { ignoreCase })).toThrow(reason);
  // Only the collisions depend on the disk and on what lies there, so reserved paths end here.
  if (reason === 'reserved') return;
  // They do no harm where both lie already, and where the disk tells them apart.
  const present = tree;
  expect(() => assertMaterializableRevisionTree(tree, { ignoreCase, present })).not.toThrow();
  expect(() => assertMaterializableRevisionTree(tree)).not.toThrow();
});

test('names a file that Windows can’t have, and has it elsewhere', () => {
  // A colon, device names with and without an extension, and a dot or a space at the end, in
  // folder names as well as file names.
  for (const path of ['part:1.scad', 'parts/con', 'AUX.txt/a', 'lid.', 'a /b']) {
    const tree = treeOf({ 'a.txt': '', [path]: '' });
    expect(() => assertMaterializableRevisionTree(tree)).not.toThrow();
    vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
    expect(() => assertMaterializableRevisionTree(tree)).toThrow(`“${path}”`);
    // Has to happen within the loop, or the next path would meet the pretended Windows in its
    // first check.
    vi.restoreAllMocks();
  }
});

test.each([
  ['.qiv', { to: '../other/.qiv' }],
  ['.QIV', { to: '../other/.qiv' }],
  ['.qiv', 'text'],
  ['.qiv/parameters', { to: '/tmp' }],
  ['.qiv/parameters', 'text'],
  ['.qiv/parameters/parts', { to: '/tmp' }],
])('no %s arrives that stands in the way of records: %j', (path, entry) => {
  const tree = treeOf({ 'a.txt': '', [path]: entry });
  expect(() => assertMaterializableRevisionTree(tree)).toThrow(`${path} must be a folder`);
  expect(() => assertMaterializableRevisionTree(tree, { present: tree })).not.toThrow();
  // Something else at the same path is no excuse: an item may stand in the way only if that very
  // item lies there already.
  const other = treeOf({ [path]: { to: 'elsewhere' } });
  expect(() => assertMaterializableRevisionTree(tree, { present: other })).toThrow();
});

// `arriving` and `lying` are names within `parts`, and a row without a reason has to pass. `HEAD`
// beside `objects` and `refs` makes a repository, no matter which of them were there before. With
// `objects` alone, `HEAD` is just a file.
test.each<[what: string, arriving: readonly string[], lying: readonly string[], reason?: string]>([
  ['repository', ['HEAD', 'config', 'objects/a', 'refs/a'], [], 'would be a repository'],
  ['linked repository', ['HEAD', 'commondir'], [], 'would be a repository'],
  ['repository on a Mac', ['head', 'ob\u200cjects', 'objectſ/a', 'refſ/a'], [], 'repository'],
  ['rest of a repository', ['HEAD'], ['objects', 'refs'], 'would be a repository'],
  ['repository that lies there', ['HEAD', 'objects/a', 'refs/a'], ['HEAD', 'objects', 'refs']],
  ['file called HEAD', ['HEAD', 'config'], ['objects']],
  ['hook', ['post-index-change'], [], 'Git would run parts/post-index-change'],
  ['hook that lies there', ['post-index-change'], ['post-index-change']],
  ['hook for commits', ['pre-commit'], []],
])('a %s arrives only where Git runs nothing new by it', async (_what, arriving, lying, reason) => {
  const tree = treeOf(Object.fromEntries(arriving.map((path) => [`parts/${path}`, ''])));
  // Only `parts` has anything in it, so a check that looked into another folder would miss what
  // lies there.
  const namesIn = async (folder: string) =>
    folder === 'parts' ? lying.map((name) => ({ name })) : [];
  const checked = assertNothingRuns(tree, namesIn, async () => false);
  if (reason === undefined) await checked;
  else await expect(checked).rejects.toThrow(reason);
});
