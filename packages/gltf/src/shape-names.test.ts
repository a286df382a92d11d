/*
 * Checks how a shape gets its name, how repeated names and ids are told apart, and which names
 * yield a component id. The unique names and ids are claimed from one map in sequence, so the
 * order of the calls decides the numbers.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { formatComponentId, formatNamedComponentId, uniqueComponentId } from './component-ids.ts';
import { formatShapeName, resolveShapeName, uniqueShapeName } from './shape-names.ts';

test('a shape keeps its own name, and has a generated one when it has none', () => {
  assert.equal(
    resolveShapeName({ index: 4, name: ' Left\n arm ', source: 'authored' }),
    'Left arm',
  );
  // Space alone trims to nothing, so index 4 falls back to "Shape 5".
  assert.equal(resolveShapeName({ index: 4, name: ' ', source: 'authored' }), formatShapeName(4));
  assert.equal(resolveShapeName({ index: 4, source: 'generated' }), formatShapeName(4));
  // Kernels once generated this form; an author may still choose it.
  assert.equal(resolveShapeName({ index: 4, name: 'Shape_0', source: 'authored' }), 'Shape_0');
  assert.equal(
    resolveShapeName({ index: 4, name: 'Shape_0', source: 'generated' }),
    formatShapeName(4),
  );
});

test('names that repeat are numbered, past numbers that are taken', () => {
  const used = new Map<string, number>();
  // The second "arm" can't become "arm 2", which an earlier entry holds, so it moves on to "arm
  // 3".
  const names = ['arm', 'arm 2', 'arm', 'arm', 'toString'].map((name) =>
    uniqueShapeName(name, used),
  );
  assert.deepEqual(names, ['arm', 'arm 2', 'arm 3', 'arm 4', 'toString']);
  assert.deepEqual(
    ['component:arm', 'component:arm'].map((id) => uniqueComponentId(id, used)),
    ['component:arm', 'component:arm-2'],
  );
});

// Every row is tried at index 3. "Shape 4" is the generated name of that very place and gives no
// id, while "Shape 6" belongs to another place and does.
for (const [name, id] of [
  ['  Bracket Ø12 (left) ', 'component:bracket-12-left'],
  ['Élan', 'component:elan'],
  ['***', undefined],
  ['支架', undefined],
  ['', undefined],
  [formatShapeName(3), undefined],
  [formatShapeName(5), 'component:shape-6'],
  ['Shape_7', undefined],
] as const) {
  test(`the component id of the shape "${name}" is ${id}`, () => {
    assert.equal(formatNamedComponentId(name, 3), id);
  });
}

test('no name gives the id that is made from a node', () => {
  assert.notEqual(formatNamedComponentId(formatComponentId(2), 0), formatComponentId(2));
});
