/*
 * Checks three-way merges of file trees, JSON values and saved parameter records, and the reading
 * of conflicts that a revision has recorded. The tables describe each side as a plain map of paths
 * to texts or links; helpers turn the maps into trees, run the merge and turn the outcome back
 * into plain values to compare. Saved parameters are tested both through whole trees and directly
 * on records, with a codec passed in. The test of recorded conflicts instead writes revisions to
 * an opened project and depends on its store being initialised first.
 */
import type { JsonObject } from '@zorlen/core';
import { requireParameterRecord, serializeParameterRecord } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import {
  bytes,
  openProject,
  revisionOf,
  textsOf,
  treeOf,
  type FixtureFiles,
} from '../fixtures/revisions.ts';
import { generatedGitattributesContent } from '../large-objects/generated-blocks.ts';
import { pointerFileOf } from '../large-objects/pointer.ts';
import { compareRevisionFile, diffRevisionTrees } from './compare.ts';
import { mergeJsonValue, mergeParameterRecord } from './json.ts';
import { readConflictTerms, sidesOf } from './terms.ts';
import { mergeRevisionTrees } from './trees.ts';

type Files = FixtureFiles;
/**
 * An item that isn't a file. Rows show a changed link by giving it another `to`.
 */
const link = { to: 'a' };
const attributesOf = generatedGitattributesContent;

/**
 * Gives a clean merge no `conflicts` key at all, so a row that expects only `merged` fails as soon
 * as one conflict turns up. Conflicts are cut down to type and path, which keeps the tables short.
 */
const merge = (base: Files, ours: Files, theirs: Files) => {
  const result = mergeRevisionTrees(treeOf(base), treeOf(ours), treeOf(theirs));
  return result.status === 'merged'
    ? { merged: textsOf(result.tree) }
    : {
        merged: textsOf(result.merged),
        conflicts: result.conflicts.map(({ type, path }) => `${type} ${path}`),
      };
};

// Base, ours, theirs and the expected result, in that order. In the row of deletions each side
// drops another file, so nothing is left. Where `a` became `a/b`, our untouched `a` is settled as
// deleted before collisions of files and folders are looked for; otherwise the two would clash.
test.each<[what: string, base: Files, ours: Files, theirs: Files, merged: Files]>([
  [
    'files that one side left alone',
    { a: '1', b: '1' },
    { a: '2', b: '1' },
    { a: '1', b: '2' },
    { a: '2', b: '2' },
  ],
  ['files that one side deleted', { a: '1', b: '1' }, { b: '1' }, { a: '1' }, {}],
  ['files that both added alike', {}, { a: '1' }, { a: '1' }, { a: '1' }],
  ['a file that became a folder', { a: '1' }, { a: '1' }, { 'a/b': '1' }, { 'a/b': '1' }],
  [
    'links that one side changed',
    { b: link, c: link, d: '1' },
    { b: { to: 'b' }, c: link, d: '1' },
    { b: link, 'c/e': '1', d: link },
    { b: { to: 'b' }, 'c/e': '1', d: link },
  ],
  [
    'changes in one file',
    { a: 'a\nb\nc\n' },
    { a: 'A\nb\nc\n' },
    { a: 'a\nb\nC\n' },
    { a: 'A\nb\nC\n' },
  ],
  [
    'lines of the application in attributes',
    { '.gitattributes': attributesOf('*.md text\n', ['gone', 'stays']) },
    { '.gitattributes': attributesOf('*.md text\n', ['gone', 'ours', 'stays']) },
    { '.gitattributes': attributesOf('*.md text\n*.txt text\n', ['stays', 'theirs']) },
    { '.gitattributes': attributesOf('*.md text\n*.txt text\n', ['ours', 'stays', 'theirs']) },
  ],
  [
    'lines of the application in new attributes',
    {},
    { '.gitattributes': attributesOf('', ['ours']) },
    { '.gitattributes': attributesOf('', ['theirs']) },
    { '.gitattributes': attributesOf('', ['ours', 'theirs']) },
  ],
])('merges %s', (_what, base, ours, theirs, merged) => {
  expect(merge(base, ours, theirs)).toEqual({ merged });
});

// A clash of file and folder swallows the conflicts below it. With base `a/b`, ours changing it
// and adding `a/c`, and theirs putting a link at `a`, the path `a/b` is first a `modify-delete`.
// The collision then takes out `a`, `a/b` and `a/c` and leaves one conflict at `a`.
test.each<[conflict: string, base: Files, ours: Files, theirs: Files]>([
  ['add-add a', {}, { a: '1' }, { a: '2' }],
  ['modify-delete a', { a: '1' }, {}, { a: '2' }],
  ['modify-delete a', { a: '1' }, { a: '2' }, {}],
  ['binary a', { a: '\0' }, { a: '\0a' }, { a: '\0b' }],
  ['text a', { a: '1' }, { a: '2' }, { a: '3' }],
  [
    'parameters .qiv/parameters/a',
    { '.qiv/parameters/a': '1' },
    { '.qiv/parameters/a': '2' },
    { '.qiv/parameters/a': '3' },
  ],
  ['link a', { a: link }, { a: { to: 'b' } }, { a: { to: 'c' } }],
  ['link a', {}, { a: link }, { a: '1' }],
  ['link a', { a: '1' }, { a: '2' }, { a: link }],
  ['file-directory a', { 'a/b': '1' }, { 'a/b': '2', 'a/c': '1' }, { a: link }],
  ['file-directory a', {}, { a: '1' }, { 'a/b': '1', 'a/c/d': '1' }],
  ['file-directory a', { a: '1' }, { a: '2' }, { 'a/b': '1' }],
])('tells a conflict of the type and path "%s"', (conflict, base, ours, theirs) => {
  // Only their side changes `settled`, so it must arrive in `merged` beside each conflict, while
  // the conflicting paths themselves are absent there.
  const other = { settled: 'yes' };
  expect(
    merge({ ...base, settled: '' }, { ...ours, settled: '' }, { ...theirs, ...other }),
  ).toEqual({
    merged: other,
    conflicts: [conflict],
  });
});

test('merges modes, and never the texts that stand for large files', () => {
  const file = (content: Uint8Array, mode: '100644' | '100755' = '100644') =>
    new ImmutableRevisionTree([{ path: 'a', content, mode }]);
  const [one, two] = [bytes('1'), bytes('2')];
  // Our side changes just the mode and theirs just the content. The content is taken from theirs,
  // then the modes are merged on their own: base and theirs are both 100644, so our 100755 stands.
  const merged = mergeRevisionTrees(file(one), file(one, '100755'), file(two));
  expect(merged).toMatchObject({ status: 'merged' });
  // After a conflict the left side is `false`, which fails the comparison; the check also narrows
  // the type so that `tree` can be read.
  expect(merged.status === 'merged' && merged.tree.file('a')).toEqual({
    content: two,
    mode: '100755',
  });
  const none = new ImmutableRevisionTree();
  // Equal contents settle the file, but without a base there is no mode to tell which side changed
  // it, so two different modes are a conflict.
  expect(mergeRevisionTrees(none, file(one), file(one, '100755'))).toMatchObject({
    conflicts: [{ type: 'mode', path: 'a', ours: '100644', theirs: '100755' }],
  });
  // Three pointers with different ids and sizes. They are readable text, yet must end as `binary`,
  // since a merge by lines could mix the id of one object with the size of another.
  const scans = [1, 2, 3].map((size) => file(pointerFileOf({ oid: `${size}`.repeat(64), size })));
  expect(mergeRevisionTrees(scans[0]!, scans[1]!, scans[2]!)).toMatchObject({
    conflicts: [{ type: 'binary' }],
  });
});

test('merges saved parameters value by value', () => {
  // `never` fits any parameter type, so the compiler doesn't check this codec against the expected
  // one.
  const codec = { read: requireParameterRecord, serialize: serializeParameterRecord } as never;
  const record = (values: object) => bytes(JSON.stringify({ version: 1, ...values }));
  // The merge adds the paths it can't settle to this object. Both calls below share it, so the
  // list is checked before the second call.
  const notes = { conflicts: [] as string[] };
  const sides = (base: unknown, ours: unknown, theirs: unknown) =>
    ({ base, ours, theirs }) as never;
  // `a` changed only in ours and gives 2, `c/d` only in theirs and gives 2, and `gone` is dropped
  // because ours left it as it was. Both sides changed `b`: arrays aren't merged by element, so
  // ours stays and `/b` is noted.
  const merged = mergeJsonValue(
    sides(
      { a: 1, b: [1], 'c/d': 1, gone: 1 },
      { a: 2, b: [2], 'c/d': 1, gone: 1 },
      { a: 1, b: [3], 'c/d': 2 },
    ),
    '',
    notes,
  );
  expect(merged).toEqual({ a: 2, b: [2], 'c/d': 2 });
  expect(notes.conflicts).toEqual(['/b']);
  // `JSON.parse` makes `__proto__` an own key, where an object literal would set the prototype.
  // The merge has to keep it as a key; a plain assignment to an ordinary object would lose it.
  const sneaky = JSON.parse('{"__proto__":{"a":1}}') as object;
  expect(Object.keys(mergeJsonValue(sides({}, sneaky, { b: 1 }), '', notes) as object)).toEqual([
    '__proto__',
    'b',
  ]);

  // Our bytes are no complete JSON. That has to come back as a conflict with a reason, not as an
  // exception that stops the merge of the other files.
  const invalid = mergeParameterRecord(
    'p',
    { base: record({}), ours: bytes('{'), theirs: record({}) },
    { codec },
  );
  expect(invalid).toMatchObject({ conflict: { reason: 'invalid' } });
});

test('tells what a comparison of texts would not show', () => {
  const compare = (
    original: string | Buffer | undefined,
    modified: string | Buffer | undefined,
  ) => {
    // `undefined` means that the side has no file, which differs from a file without content: the
    // first gives `added`, the second `modified`.
    const file = (content?: string | Buffer) =>
      content === undefined
        ? undefined
        : ({ content: Buffer.from(content), mode: '100644' } as const);
    const { kind, change, notices } = compareRevisionFile({
      original: file(original),
      modified: file(modified),
    });
    // Flattened to kind, change and then the notices, so a case without `slice` also fails on a
    // notice too many.
    return [kind, change, ...notices];
  };
  expect(compare('a\n', 'a')).toEqual(['text', 'modified', 'final-newline']);
  expect(compare('a\r\nb', 'a\nb')).toEqual(['text', 'modified', 'line-endings']);
  expect(compare(undefined, '')).toEqual(['text', 'added', 'empty-added']);
  // Both sides decode to the same letter, so the encoding is all that differs.
  expect(compare('a', Buffer.from('\ufeffa', 'utf16le'))).toEqual(['text', 'modified', 'encoding']);
  expect(compare('a', Buffer.from('fffe000061000000', 'hex')).slice(0, 2)).toEqual([
    'unsupported',
    'modified',
  ]);
  expect(compare('a', 'a\0').slice(0, 2)).toEqual(['binary', 'modified']);
  // Paths come back sorted with upper case before lower case, so `B` precedes `a` whatever the
  // locale.
  expect(
    diffRevisionTrees({
      original: treeOf({ a: '', 'b/c': '' }),
      modified: treeOf({ 'b/c': '1', B: '' }),
    }),
  ).toEqual([
    { path: 'B', kind: 'added' },
    { path: 'a', kind: 'deleted' },
    { path: 'b/c', kind: 'modified' },
  ]);
});

test('a recorded conflict is read as each device sees it, also after its branch moved on', async () => {
  const { port, save } = openProject();
  await port.initStore();
  const base = await save(treeOf({ a: '1', same: 's' }));
  // Each side is a child of the given parent and changes only `a`, so `same` can never be in
  // conflict.
  const side = async (text: string, parent: string) =>
    (await port.writeRevision(revisionOf(treeOf({ a: text, same: 's' }), [parent]))).commitId;
  const [other, recorder] = [await side('other', base), await side('mine', base)];
  const treeId = (await port.readRevision(base))!.treeId;
  // The first parent is the other side and the second the one that recorded the conflict. All
  // three recorded trees are that of the base, so the texts `mine` and `other` expected below can
  // only come from the parents. The labels stand in the order ours, base, theirs.
  const { commitId } = await port.writeRevision({
    ...revisionOf(treeOf({ a: 'other' }), [other, recorder]),
    conflict: { trees: [treeId, treeId, treeId], labels: ['main', 'base', 'side'] },
  });
  const terms = await readConflictTerms(port, commitId);
  expect(terms).toMatchObject({
    revisions: { base, ours: recorder, theirs: other },
    labels: { ours: 'main', theirs: 'side' },
    conflicts: [{ type: 'text', path: 'a', ours: 'mine', theirs: 'other' }],
  });
  // Both parents still have `same`, but the recorded tree left it out, and our side of the terms
  // follows the recorded tree there.
  expect(textsOf(terms!.ours)).toEqual({ a: 'mine' });
  // A revision that recorded no conflict has no terms.
  expect(await readConflictTerms(port, base)).toBeUndefined();

  // The branch of the other side gets one more revision after the conflict was recorded.
  const later = await side('later', other);
  const sides = { otherSide: other, recorderSide: recorder };
  // Whoever didn't record the conflict sees their own head as `mine`. For the recorder, below, the
  // two swap places. In both views `later` replaces `other`, so nobody settles against an outdated
  // revision.
  expect(await sidesOf(port, sides, { head: later, recorder: false })).toEqual({
    mine: later,
    theirs: recorder,
  });
  expect(await sidesOf(port, sides, { head: later, recorder: true })).toEqual({
    mine: recorder,
    theirs: later,
  });
});

test('merges the first values that two computers have set for a model', () => {
  const codec = { read: requireParameterRecord, serialize: serializeParameterRecord } as never;
  const path = '.qiv/parameters/bracket.scad.json';
  const first = (values: JsonObject) => {
    const content = serializeParameterRecord({
      activeGroup: 'default',
      groups: { default: { values } },
    });
    return new ImmutableRevisionTree([{ path, content }]);
  };
  const none = new ImmutableRevisionTree();
  // Neither side has a base record, so the merge puts the default record in its place. Height and
  // width then count as changes of separate values; without that base the two files would be an
  // `add-add` conflict.
  const merged = mergeRevisionTrees(none, first({ height: 90 }), first({ width: 5 }), {
    parameters: codec,
  });
  expect(merged.status === 'merged' && merged.tree.get(path)).toEqual(
    first({ height: 90, width: 5 }).get(path),
  );
  // Both set the same value differently, and the conflict points at that value rather than at the
  // whole file.
  expect(
    mergeRevisionTrees(none, first({ height: 90 }), first({ height: 75 }), { parameters: codec }),
  ).toMatchObject({ conflicts: [{ path, pointers: ['/groups/default/values/height'] }] });
});

const all = ['a', 'b', 'c'];

// Each row starts from group `a` in force and all three present. In the second row both sides
// chose anew, `c` and `b`, and `b` wins as the first by name. In the third `b` would win too, but
// ours deleted it, so `c` stays. In the last theirs deleted the chosen `b`, so `a` remains.
test.each<[what: string, ours: Chosen, theirs: Chosen, merged: string, preferred?: string]>([
  ['that one side chose', ['b', all], ['a', all], 'b'],
  ['that is the first of two', ['c', all], ['b', all], 'b', 'c'],
  ['that is still there', ['c', ['a', 'c']], ['b', all], 'c'],
  ['from before, where the other side deleted the chosen one', ['b', all], ['a', ['a', 'c']], 'a'],
])('puts the group into force %s', (_what, ours, theirs, merged, preferred = merged) => {
  // The base has all groups, so one that is missing on either side was deleted there, and the
  // deletion holds.
  const names = all.filter((name) => ours[1].includes(name) && theirs[1].includes(name));
  const content = groupsOf([merged, names]);
  expect(mergeGroups(ours, theirs)).toEqual({ status: 'merged', content });
  // Swapped sides must give the same bytes, so that two computers that merge from opposite ends
  // agree.
  expect(mergeGroups(theirs, ours)).toEqual({ status: 'merged', content });
  // So it is saved where one side is the person's beside an agent.
  const beside = { status: 'merged', content: groupsOf([preferred, names]) };
  expect(mergeGroups(ours, theirs, 'ours')).toEqual(beside);
  // The preference moves along with the side, so the same person's choice wins in both calls.
  expect(mergeGroups(theirs, ours, 'theirs')).toEqual(beside);
});

// Only `b` is left in ours and only `c` in theirs. No group survives both deletions, so none could
// be in force.
test('asks which groups stay where each side has deleted that of the other', () => {
  const conflict = { reason: 'overlap', pointers: ['/activeGroup'] };
  expect(mergeGroups(['b', ['b']], ['c', ['c']])).toMatchObject({ conflict });
});

/** The group in force, and all that there are. */
type Chosen = readonly [string, readonly string[]];

function groupsOf([activeGroup, names]: Chosen): Uint8Array {
  const groups = Object.fromEntries(names.map((name) => [name, { values: {} }]));
  return serializeParameterRecord({ activeGroup, groups });
}

function mergeGroups(ours: Chosen, theirs: Chosen, prefer?: 'ours' | 'theirs') {
  const codec = { read: requireParameterRecord, serialize: serializeParameterRecord } as never;
  const sides = { base: groupsOf(['a', all]), ours: groupsOf(ours), theirs: groupsOf(theirs) };
  // Spreading `undefined` adds nothing, so without a preference the options lack the key
  // altogether.
  return mergeParameterRecord('p', sides, { codec, ...(prefer && { prefer }) });
}

/**
 * Units are keyed by a pointer to the value inside the group, beside the values and not within
 * them.
 */
const inch = { units: { '/w': '[in_i]' }, sourceUnits: { '/w': '[in_i]' } };
const centimetre = { units: { '/w': 'cm' }, sourceUnits: { '/w': 'cm' } };
const place = '/groups/default/values/w';

// A number and its unit are merged as one. If ours sets only a unit on 5 and theirs changes 5 to
// 6, the result is 6 without that unit, which was chosen for another number. Likewise 12 against
// 12 inches is a conflict although the digits agree. A string as the last entry is the pointer of
// the expected conflict, which stands at the number even where neither side has one.
test.each<[what: string, base: Group, ours: Group, theirs: Group, merged: Group | string]>([
  ['of the number', {}, { w: 12 }, { ...inch }, { w: 12 }],
  ['of the number', { w: 5 }, { w: 5, ...centimetre }, { w: 6 }, { w: 6 }],
  ['that one side chose', { w: 0 }, { w: 0, ...inch }, { w: 0 }, { w: 0, ...inch }],
  ['that one side gave up', { w: 1, ...inch }, { w: 25.4 }, { w: 1, ...inch }, { w: 25.4 }],
  ['of either number', { w: 5 }, { w: 12 }, { w: 1, ...inch }, place],
  ['of one number', { w: 5 }, { w: 12 }, { w: 12, ...inch }, place],
  ['of no number', {}, { ...centimetre }, { ...inch }, place],
])('merges saved numbers with the unit %s', (_what, base, ours, theirs, merged) => {
  const parameters = { read: requireParameterRecord, serialize: serializeParameterRecord } as never;
  const recordOf = ({ w, ...units }: Group) => {
    // Compares with `undefined` because 0 is a real number in these rows and must be saved.
    const values = { ...(w !== undefined && { w }) };
    return serializeParameterRecord({
      activeGroup: 'default',
      groups: { default: { values, ...units } },
    });
  };
  const sides = { base: recordOf(base), ours: recordOf(ours), theirs: recordOf(theirs) };
  const asked = mergeParameterRecord('p', sides, { codec: parameters });
  if (typeof merged === 'string') expect(asked).toMatchObject({ conflict: { pointers: [merged] } });
  else expect(asked).toEqual({ status: 'merged', content: recordOf(merged) });
  // A preference settles each conflict with the whole record of that side, but must not alter rows
  // that merge without it.
  for (const prefer of ['ours', 'theirs'] as const) {
    const content = typeof merged === 'string' ? sides[prefer] : recordOf(merged);
    expect(mergeParameterRecord('p', sides, { codec: parameters, prefer })).toEqual({
      status: 'merged',
      content,
    });
  }
});

interface Group {
  readonly w?: number;
  readonly units?: Readonly<Record<string, string>>;
  readonly sourceUnits?: Readonly<Record<string, string>>;
}
