/*
 * Checks how versions are created, renamed, refused and renumbered, and that their tag messages
 * can be read back. The helpers derive ids, names, revisions and times from the number, so two
 * versions built from one number count as the same unless a test overrides the id.
 */
import { expect, test } from 'vitest';
import type { VersionTag } from '../contract/provenance.ts';
import { ada } from '../fixtures/revisions.ts';
import {
  numberOfVersionTag,
  parseRevisionTagMessage,
  planVersionRenumbering,
  revisionTagMessage,
  versionTagWrite,
} from './versions.ts';

const id = (digit: string | number) => String(digit).repeat(32);
const version = (number: number, changes: Partial<VersionTag> = {}): VersionTag => ({
  id: id(number),
  number,
  name: `Number ${number}`,
  revisionId: `revision-${number}`,
  actor: ada,
  createdAt: number * 1000,
  ...changes,
});
const input = { name: 'New', revisionId: 'revision-9', actor: ada };
/**
 * Number 2 is a version here, while 7 is only held by some other tag, so the next free number is
 * 8.
 */
const write = (changes: object) =>
  versionTagWrite({ tags: [version(2)], held: [2, 7], input: { ...input, ...changes }, now: 5 });

test('a new version gets the next free number', () => {
  expect(write({})).toMatchObject({
    number: 8,
    name: 'New',
    createdAt: 5,
    id: expect.stringMatching(/^[0-9a-f]{32}$/),
  });
  expect(write({ number: 4, id: id('a'), note: 'n' })).toMatchObject({
    number: 4,
    id: id('a'),
    note: 'n',
  });
  expect(versionTagWrite({ tags: [], held: [], input, now: 5 }).number).toBe(2);
});

test('an existing version changes its name and nothing else', () => {
  const changes = { number: 2, revisionId: 'revision-2', name: 'Other' };
  // The time stays 2000 although now is 5: a rename takes over everything else from the existing
  // tag.
  expect(write(changes)).toEqual(version(2, { name: 'Other' }));
});

test.each([
  [{ name: ' ' }, 'A version needs a name.'],
  [{ number: 1 }, 'V1 is not a version number: versions start at V2, after Start.'],
  [{ id: 'ABC' }, 'A version id is 32 lowercase hex digits.'],
  [{ number: 7 }, 'v7 is held by a tag that is not a version.'],
  [{ number: 2, id: id('a') }, 'v2 holds another version.'],
  [{ number: 2 }, 'v2 names another entry: a version keeps the entry it was made on.'],
])('refuses %j', (changes, message) => {
  expect(() => write(changes)).toThrow(message);
});

test('versions of two devices that have the same numbers make room', () => {
  const theirs = { versions: [version(2, { id: id('a') }), version(3)], held: [2, 3, 6] };
  const ours = {
    versions: [version(2, { createdAt: 9000 }), version(3), version(4), version(6)],
    held: [2, 3, 4, 6],
  };
  // Version 3 has the same id on both sides and 4 is free there, so both stay. Numbers 6 and 2
  // clash and move past 6, the highest in use. The older one goes first: 6, made at 6000, gets 7,
  // and 2, made at 9000, gets 8.
  expect(planVersionRenumbering(ours, theirs)).toEqual([
    { name: 'Number 6', from: 6, to: 7 },
    { name: 'Number 2', from: 2, to: 8 },
  ]);
  // Both local tags have one id. Number 5 is free on the other side, so 2 joins it there and takes
  // no new number.
  const twins = { versions: [version(2), version(5, { id: id(2) })], held: [2, 5] };
  expect(planVersionRenumbering(twins, theirs)).toEqual([{ name: 'Number 2', from: 2, to: 5 }]);
});

test('what is known of a version survives in its tag', () => {
  const {
    number: _,
    revisionId: _r,
    createdAt: _c,
    ...record
  } = version(2, { name: 'a\nQiv-Version: {}', note: 'n' });
  // The name imitates a record line. It does no harm, since the title is flattened to one line and
  // the JSON escapes the line break, which leaves one line that starts with the prefix.
  const message = revisionTagMessage(version(2, record));
  expect(parseRevisionTagMessage(message)).toEqual(record);
  expect(parseRevisionTagMessage('By hand\n\nQiv-Version: {}')).toBeUndefined();
  expect(['v2', 'v02', 'v1', 'v', 'w2', 'v2.1'].map(numberOfVersionTag).filter(Boolean)).toEqual([
    2,
  ]);
});
