/*
 * Checks the merging of texts line by line: what is joined, what is left as a conflict, and how a
 * conflict is shown. Tables of tiny texts fix the expected result of single cases, while random
 * edits are compared with what Git makes of them or tested for balanced braces. The random trials
 * draw from seeded generators, and each counts the rounds that really merged, so that it can't
 * pass by comparing nothing. The last tests cover the decoding that comes before a merge and the
 * markers that are shown where none is possible.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { bytes } from '../fixtures/revisions.ts';
import { diffHunks, groupHunks, splitLines } from './lines.ts';
import { renderConflictMarkers } from './markers.ts';
import { decodeText, mergeText, type Preference } from './text.ts';

/**
 * Each word is a line. A space at the end gives the last line its newline, so “a b ” is “a\nb\n”
 * and “a b” ends without one.
 */
const text = (lines: string) => lines.replaceAll(' ', '\n');

// The sides stand in the order base, ours, theirs. With a preference, what collides gives way to
// the preferred side, and the rest of the other side still comes in. In “values below one that
// both changed”, their block is split into “w”, “h” with the new “lid”, and “d”. Only “w” meets
// our change, so “w=4;” stays and “h=6; lid=7; d=8;” is taken. Where the block can't be split, as
// in “code below a value”, all of it gives way.
test.each<[what: string, sides: [string, string, string], merged: string, prefer?: Preference]>([
  ['different places', ['a b c d ', 'A b c d ', 'a b c D '], 'A b c D '],
  ['the same change', ['a b ', 'a B ', 'a B '], 'a B '],
  ['the same insertion', ['a b ', 'a x b ', 'a x b '], 'a x b '],
  ['an insertion before a change', ['a b c ', 'a x b c ', 'a B c '], 'a x B c '],
  ['neighbouring lines', ['a b ', 'A b ', 'a B '], 'A B '],
  ['a lost final newline', ['a b c ', 'A b c ', 'a b c'], 'A b c'],
  ['one side all new', ['', 'a ', ''], 'a '],
  [
    'a block each',
    ['b{ y } ', 'rim{ x } b{ y } ', 'foot{ z } c{ y } '],
    'rim{ x } foot{ z } c{ y } ',
  ],
  ['their change where both are', ['a b c ', 'a X c C ', 'a Y c '], 'a Y c C ', 'theirs'],
  ['our change where both are', ['a b c ', 'a X c ', 'a Y c C '], 'a X c C ', 'ours'],
  ['lines below one without an end', ['a b ', 'a B', 'a b c '], 'a B c '],
  [
    'values below one that both changed',
    ['w=1; h=2; d=3; ', 'w=4; h=2; d=3; ', 'w=5; h=6; lid=7; d=8; '],
    'w=4; h=6; lid=7; d=8; ',
    'ours',
  ],
  [
    'parameters below one that both changed',
    [
      "slider('w',1,9), slider('d',1,9),//mm {name:'h',caption:'Up(mm)',initial:2} ",
      "slider('w',3,9), slider('d',1,9),//mm {name:'h',caption:'Up(mm)',initial:2} ",
      "slider('w',4,9), slider('d',4,9),//mm {name:'h',caption:'Up(mm)',initial:5} ",
    ],
    "slider('w',3,9), slider('d',4,9),//mm {name:'h',caption:'Up(mm)',initial:5} ",
    'ours',
  ],
  [
    'calls below one that both changed',
    ["cut('w',1) move('h',2) ", "cut('w',3) move('h',2) ", "cut('w',4) move('h',5) "],
    "cut('w',3) move('h',2) ",
    'ours',
  ],
  [
    'lines of one name below one that both changed',
    [
      "hole('M3',1), hole('M3',2), ",
      "hole('M3',9), hole('M3',2), ",
      "hole('M3',5), hole('M3',6), hole('M3',7), ",
    ],
    "hole('M3',9), hole('M3',2), ",
    'ours',
  ],
  [
    'values with their types',
    ['w:number=1; h:number=2; ', 'w:number=3; h:number=2; ', 'w:number=4; h:number=5; '],
    'w:number=3; h:number=5; ',
    'ours',
  ],
  [
    'a value that both added',
    ['w=1; h=2; ', 'w=4; l=1; h=2; ', 'w=5; h=6; l=3; '],
    'w=4; l=1; h=2; ',
    'ours',
  ],
  [
    'values around a comment that was changed, too',
    ['w=1; //mm h=2; // d=3; ', 'w=4; //mm h=2; // d=3; ', 'w=5; //cm h=6; d=7; '],
    'w=4; //cm h=6; d=7; ',
    'ours',
  ],
  [
    'values around one that was taken out',
    ['w=1; h=2; d=3; ', 'w=4; h=2; d=3; ', 'w=5; d=8; '],
    'w=4; d=8; ',
    'ours',
  ],
  [
    'values around one that was taken out and changed',
    ['w=1; h=2; d=3; ', 'w=1; h=4; d=3; ', 'w=5; d=8; '],
    'w=5; h=4; d=8; ',
    'ours',
  ],
  [
    'a value that was taken out and is used',
    ['w=1; h=2; d=3; ', 'w=h*2; h=2; d=3; ', 'w=5; d=8; '],
    'w=h*2; h=2; d=3; ',
    'ours',
  ],
  [
    'a value that was taken out and is used where both are',
    [
      'w=1; h=2; up(w) ball(h) cut(w)',
      'w=4; h=2; up(w) ball(h) cut(3)',
      'w=5; up(w) ball(9) cut(5)',
    ],
    'w=4; h=2; up(w) ball(h) cut(3)',
    'ours',
  ],
  [
    'a value that was moved to where both are',
    ['w=1; h=2; d=3; ', 'l=4; w=1; //r h=2; //s d=3; ', 'h=2; w=1; d=5; '],
    'l=4; w=1; //r h=2; //s d=3; ',
    'ours',
  ],
  [
    'values with what is said above each',
    ['//mm w=1; //mm h=2; ', '//mm w=4; //mm h=2; ', '//inch w=5; //inch h=6; '],
    '//mm w=4; //inch h=6; ',
    'ours',
  ],
  [
    'a sentence that goes on in the next line',
    ['//The-lid //sits. w=1; h=2; ', '//The-cover //sits. w=1; h=2; ', '//Put-it //on. w=5; h=6; '],
    '//The-cover //sits. w=1; h=6; ',
    'ours',
  ],
  [
    'a value that has another name now',
    ['w=1; h=2; d=3; ', 'w=4; h=2; d=3; ', 'w=5; height=2; d=8; '],
    'w=4; h=2; d=3; ',
    'ours',
  ],
  [
    'a value that was commented out',
    ['w=1; h=2; d=3; ', 'w=4; h=2; d=3; ', 'w=5; //h=2; d=8; '],
    'w=4; //h=2; d=8; ',
    'ours',
  ],
  [
    'a list whose last value was taken out',
    ['"w":1, "d":2, "h":3 ', '"w":1, "d":4, "h":3 ', '"w":5, "d":6 '],
    '"w":1, "d":4, "h":3 ',
    'ours',
  ],
  [
    'code below a value',
    ['w=1; cube(w) ', 'w=4; cube(w) ', 'w=5; up(9) ball(w) '],
    'w=4; cube(w) ',
    'ours',
  ],
])('merges %s', (_what, [base, ours, theirs], merged, prefer) => {
  const texts = { base: text(base), ours: text(ours), theirs: text(theirs) };
  expect(mergeText(texts, prefer)).toEqual({ status: 'merged', text: text(merged) });
});

// Not all of these changes meet on the same base line. In the row with “w+=2”, we insert that line
// and they replace “w=10” by “w=12” and “w+=2”. Taking both would leave “w+=2” there twice.
test.each([
  ['the same line', ['a b c', 'a X c', 'a Y c']],
  ['insertions at one place', ['a b', 'a x b', 'a y b']],
  ['a change in what the other side deletes', ['a b c d', 'a d', 'a b C d']],
  ['a block that both begin alike and end apart', ['part b c', 'up{ part } b c', 'up{ part b } c']],
  ['a line that both add, one beside a change', ['w=10 cube', 'w=10 w+=2 cube', 'w=12 w+=2 cube']],
  ['a brace that both add, one beside a change', ['up{ cube', 'up{ cube }', 'up{ ball }']],
])('leaves %s undecided', (_what, [base = '', ours = '', theirs = '']) => {
  const texts = { base: text(base), ours: text(ours), theirs: text(theirs) };
  expect(mergeText(texts)).toEqual({ status: 'conflicted', reason: 'overlap' });
});

test('texts that are too long to compare are a conflict, whatever is preferred', () => {
  // Each text has fewer than 29,000 characters, far below the length that mergeText refuses
  // outright. So the limit met here is that of diffHunks, which finds no line in common among
  // 5000.
  const long = (letter: string) => Array.from({ length: 5000 }, (_, at) => letter + at).join('\n');
  const texts = { base: long('a'), ours: long('b'), theirs: long('c') };
  expect(mergeText(texts, 'ours')).toEqual({ status: 'conflicted', reason: 'analysis-limit' });
  // Just as long, but nearly alike: only the end differs. The number of lines alone is no reason
  // to give up.
  const edited = { base: long('a'), ours: `${long('a')}\nb`, theirs: long('a') };
  expect(mergeText(edited)).toEqual({ status: 'merged', text: edited.ours });
});

test('merges random edits as Git does, and a little more', () => {
  const folder = temporaryFolder();
  // All rounds draw from this one state, so each run makes the same edits and a failure can be
  // repeated. One more or one less draw anywhere changes all that follow. The products stay below
  // 2^53 and are therefore exact.
  let seed = 34;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const edit = (lines: readonly string[], name: string) => {
    const edited = [...lines];
    // The count starts at 0 to 3 and 0 is included, which makes one to four edits. Each takes out
    // up to two lines and puts in up to two.
    for (let count = random(4); count >= 0; count -= 1) {
      // The name of the side is part of each new line, so the two sides never insert the same one.
      // Such insertions are left to the table above.
      const lines = Array.from({ length: random(3) }, (_, at) => `${name}${random(1000)}.${at}\n`);
      edited.splice(random(edited.length + 1), random(3), ...lines);
    }
    return edited;
  };
  let clean = 0;
  for (let round = 0; round < 60; round += 1) {
    const base = Array.from({ length: 12 + random(12) }, (_, at) => `line ${at}\n`);
    const sides = { ours: edit(base, 'our'), base, theirs: edit(base, 'their') };
    const texts = { base: base.join(''), ours: sides.ours.join(''), theirs: sides.theirs.join('') };
    for (const [name, content] of Object.entries(texts)) writeFileSync(join(folder, name), content);
    const merge = mergeText(texts);
    // Git exits with 0 only after a merge without conflicts; otherwise execFileSync throws and the
    // round is skipped, whatever mergeText made of it. That leaves room for merging more than Git
    // does. A failed expectation lands in the catch as well, but has no exit status and is thrown
    // again.
    try {
      const args = ['merge-file', '--stdout', 'ours', 'base', 'theirs'];
      const merged = execFileSync('git', args, { cwd: folder, encoding: 'utf8' });
      clean += 1;
      expect(merge).toEqual({ status: 'merged', text: merged });
    } catch (error) {
      if (!(error as { status?: number }).status) throw error; // the number of conflicts
    }
  }
  // If Git found conflicts nearly everywhere, hardly any text would have been compared.
  expect(clean).toBeGreaterThan(10);
});

test('joins no texts to one in which a block ends twice', () => {
  const base = ['a\n', 'b\n', 'c\n', 'd\n'];
  let joined = 0;
  for (const seed of trialSeeds(...Array(500).keys())) {
    const random = createRandom(seed * 7919 + 1);
    const edit = () => {
      const lines = base.map((line) => (random(4) === 0 ? `other${random(9)}\n` : line));
      const start = random(4);
      // The closing line goes in first, as it stands further down and leaves the start where it
      // was. With a start of 1 and a draw of 2, “}” lands at 4 and “up{” at 1, which gives a, up{,
      // b, c, d, }. At least one line is always inside.
      lines.splice(start + 1 + random(4 - start), 0, '}\n');
      lines.splice(start, 0, `up${random(2)}{\n`);
      return lines.join('');
    };
    const merge = mergeText({ base: base.join(''), ours: edit(), theirs: edit() });
    if (merge.status === 'conflicted') continue;
    joined += 1;
    // Splitting gives one piece more than there are braces, so equal lengths mean as many “{” as
    // “}”. The text is passed along to be shown when they differ.
    expect(merge.text.split('{').length, merge.text).toBe(merge.text.split('}').length);
  }
  expect(joined).toBeGreaterThan(0);
});

test('decodes only what gives the same bytes again', () => {
  // The byte order mark has to survive decoding, or a merged file would lose its first three
  // bytes.
  const marked = Buffer.from('\ufeffa');
  expect(Buffer.from(decodeText(marked)!)).toEqual(marked);
  expect(decodeText(Buffer.from('\ufeffa', 'utf16le'))).toBeUndefined();
  // The first byte of a two-byte character without its second. The strict decoder throws here,
  // where a lenient one would put in a replacement character and change the bytes.
  expect(decodeText(Buffer.of(0xc3))).toBeUndefined();
  // A zero byte is valid UTF-8, so it is seemsBinary that turns this one down, not the decoder.
  expect(decodeText(bytes('a\0'))).toBeUndefined();
});

test('groups changes that touch, and shows both versions only where they differ', () => {
  const [base, ours, theirs] = ['a b c d e f', 'A b C d E f', 'a b X d E f g'].map((one) =>
    splitLines(`${text(one)}\n`),
  );
  const groups = groupHunks(diffHunks(base!, ours!)!, diffHunks(base!, theirs!)!);
  expect(groups.map(({ start, end }) => [start, end])).toEqual([
    [0, 1],
    [2, 3],
    [4, 5],
    [6, 6],
  ]);
  const sides = { base: bytes(base!.join('')), ours: bytes(ours!.join('')) };
  const labels = { ours: 'main', theirs: 'side' };
  // Of the four groups, only “C” against “X” needs markers. The underscores become spaces after
  // text() has run, which would otherwise break the marker lines in two.
  expect(renderConflictMarkers({ ...sides, theirs: bytes(theirs!.join('')), labels })).toBe(
    text('A b <<<<<<<_main C ======= X >>>>>>>_side d E f g ').replaceAll('_', ' '),
  );
  expect(renderConflictMarkers({ ...sides, theirs: bytes('\0'), labels })).toBeUndefined();
  // Both open a block above “a”, but we close it below “a” and they below “b”. Putting both
  // closing lines in would end it twice, so the whole texts are set against each other.
  const [head, own, other] = ['a b c', '{ a } b c', '{ a b } c'].map((one) => bytes(text(one)));
  expect(renderConflictMarkers({ base: head!, ours: own!, theirs: other!, labels })).toBe(
    text('<<<<<<<_main { a } b c ======= { a b } c >>>>>>>_side ').replaceAll('_', ' '),
  );
  // Without a base, all lines count as added on both sides. Neither text ends in a newline, and
  // each gets one before the next marker.
  expect(renderConflictMarkers({ ours: bytes('x'), theirs: bytes('y'), labels })).toBe(
    '<<<<<<< main\nx\n=======\ny\n>>>>>>> side\n',
  );
});
