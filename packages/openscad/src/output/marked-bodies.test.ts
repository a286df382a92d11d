/*
 * Checks what becomes of shapes marked with "#" or "%". They appear in a second scene if
 * `includeMarked` is set, and leave the saved file and the volume as they were. Faults in shapes
 * that are only looked at must not stop the model.
 */
import { readGlbJson } from '@zorlen/gltf';
import { expect, onTestFinished, test, vi } from 'vitest';
import { renderModel } from '../fixtures/render-model.ts';

/** The corners of what is marked, in millimetres. */
function markedIn(glb: Uint8Array) {
  const { scenes = [], nodes = [], meshes = [], accessors = [] } = readGlbJson(glb);
  // The marked shapes are in the second scene. Without one the list is empty.
  return (scenes[1]?.nodes ?? []).map((node) => {
    const { name, mesh } = nodes[node]!;
    const { POSITION } = meshes[mesh!]!.primitives[0]!.attributes;
    const { min = [], max = [] } = accessors[POSITION!]!;
    // glTF has metres and an upright y axis, so the sizes are multiplied by 1000 and the last two
    // axes swapped back to the order of the model.
    const size = [0, 2, 1].map((axis) => Math.round((max[axis]! - min[axis]!) * 1000));
    return `${name} ${size.join(' ')} at ${Math.round(min[0]! * 1000)}`;
  });
}

test.for<[model: string, marked: string[]]>([
  [
    'difference() { cube(20); #translate([5, 5, -1]) cube([6, 6, 30]); }',
    ['Highlighted 6 6 30 at 5'],
  ],
  ['%translate([30, 0]) cube([2000, 5, 5]); cube(9);', ['Beside 2000 5 5 at 30']],
  [
    'module m() { #cube(2); } cube(9); translate([3, 0]) rotate(90) scale(2) m();',
    ['Highlighted 4 4 4 at -1'],
  ],
  [
    'translate([7, 0]) { %cube(1); %translate([2, 0]) { cube(2); %cube(3); } }',
    ['Beside 1 1 1 at 7', 'Beside 2 2 2 at 9', 'Beside 3 3 3 at 9'],
  ],
  ['cube(9); %square(3); linear_extrude(2) #square(3);', []],
  ['hull() { #cube(2); translate([9, 0]) cube(2); }', []],
])('%s', async ([model, marked]) => {
  const shown = await renderModel(model, { includeMarked: true });
  expect(shown.diagnostics).toEqual([]);
  expect(markedIn(shown.bytes)).toEqual(marked);
  // Nothing of it is in files, and the rest is as if nothing were marked.
  const saved = await renderModel(model);
  // Without "#" a shape is an ordinary one, and "*" leaves a shape out, so this model must give
  // the same bytes.
  const unmarked = await renderModel(model.replaceAll('#', '').replaceAll('%', '*'));
  expect(saved.bytes).toEqual(unmarked.bytes);
  expect(saved.volume).toBe(shown.volume);
});

test('a group of nothing but marked shapes is cut from, and marked shapes by themselves are not', async () => {
  const volumeOf = async (model: string) => (await renderModel(model)).volume;
  // The union is empty but still the first operand, so nothing is left. In the next model the
  // marked cube is skipped, and `cube(2)` takes its place with 8 mm³.
  expect(await volumeOf('difference() { union() { %cube(9); } cube(2); }')).toBe(0);
  expect(await volumeOf('difference() { %cube(9); cube(2); }')).toBeCloseTo(8);
  expect(await volumeOf('intersection() { %cube(9); cube(2); cube(1); }')).toBeCloseTo(1);
});

test('faults of what is only looked at are warnings, and nobody waits long for it', async () => {
  // Two of the four faces of a tetrahedron are missing, so the solid isn't closed.
  const open = 'polyhedron([[0, 0, 0], [9, 0, 0], [0, 9, 0], [0, 0, 9]], [[0, 1, 2], [0, 1, 3]]);';
  const faulty = await renderModel(`cube(9); %difference() { ${open} cube(1); }`, {
    includeMarked: true,
  });
  expect(faulty.diagnostics).toMatchObject([{ severity: 'warning' }]);
  // The whole of `cube(9)`, as 9 × 9 × 9 is 729.
  expect(faulty.volume).toBeCloseTo(729);

  const lost = await renderModel('%cube(9); polyhedron([[0, 0, 0]], [[0, 1, 2]]); assert(false);', {
    includeMarked: true,
  });
  expect(markedIn(lost.bytes)).toEqual([]); // the picture before stays

  // Each look at the clock moves it on by 2 seconds, so the time limit is passed without waiting.
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 2000));
  // Puts the real clock back even if an expectation fails.
  onTestFinished(() => void vi.restoreAllMocks());
  const slow = await renderModel('cube(9); %difference() { cube(8); sphere(2); sphere(3); }', {
    includeMarked: true,
  });
  expect(slow.diagnostics).toMatchObject([
    { severity: 'warning', message: 'What "%" marks here takes too long to be shown.' },
  ]);
  expect(slow.volume).toBeCloseTo(729);
});
