/*
 * Tries out what a body offers, from names, colours and edges to distances, disposal and checks,
 * along with two helpers that sort operands. The solids are centred on the origin and have round
 * sizes, so that expected distances can be worked out by hand. Bodies may share one `_brep`:
 * naming a whole body gives a new one over the same shape, and disposing of the first then ends
 * the second as well.
 */
import { expect, test, vi } from 'vitest';
import { Box, Cylinder, Problem, Sphere, Vertex, setWarningHandler } from '../index.ts';
import { ext, k } from '../kernel/module.ts';
import { _bodies, _disjointBatches } from './operands.ts';

test('names and colours the whole body without copying it, or some faces alone', () => {
  const box = Box(10, 10, 10).named('box').colored('steelblue');
  const lid = box.named('lid');
  expect([box.name, lid.name, lid.color]).toEqual(['box', 'lid', 'steelblue']);
  expect(lid._brep).toBe(box._brep);

  // Faces taken from `lid` serve to pick those of `box`, since both have one shape. Those of `box`
  // in turn still fit the result of `named`.
  const sealed = box
    .named('seal', { faces: lid.faces().top() })
    .colored('#f00', { faces: box.faces().top() });
  expect(sealed.name).toBe('box');
  // Names and colours of faces must survive a move. The colour reads back as parts from 0 to 1,
  // whichever way it was given.
  const [face] = sealed.translate([1, 2, 3]).faces().top();
  expect([face!.name, face!.color]).toEqual(['seal', [1, 0, 0]]);
  expect(sealed.faces().filter(({ name }) => name)).toHaveLength(1);
  const plain = sealed
    .named(null, { faces: face! })
    .colored(null, { faces: face! })
    .faces()
    .top()
    .one();
  expect([plain.name, plain.color]).toEqual([null, null]);

  expect(() => box.named(5 as never, { faces: box.faces() })).toThrow(
    'named: a name is a string, not a number',
  );
  expect(() => box.colored('blurple', { faces: box.faces() })).toThrow("unknown color 'blurple'");
});

test('leaves the seams of its edges out, with a warning for the former way to ask for them', () => {
  const warn = vi.fn<(warning: string) => void>();
  setWarningHandler(warn);
  try {
    // The two circles count. The third edge is the seam, where the side of the cylinder closes on
    // itself.
    expect(Cylinder(5, 10).edges()).toHaveLength(2);
    expect(Cylinder(5, 10).edges(true)).toHaveLength(3);
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('pass seams as an option'));
  } finally {
    // The handler outlives the test, so it is put back even when an expectation fails.
    setWarningHandler(console.warn);
  }
});

test('measures distances from its faces, from inside too', () => {
  const box = Box(10, 10, 10);
  const ball = Sphere(2);
  const cylinder = Cylinder(1, 4).translate([9, 0, 0]);
  // The faces of the box lie at 5 from the origin. The vertex is 3 and 4 beyond two of them, which
  // gives 5; the ball at 20 leaves 20 - 2 - 5 = 13. At 4 the ball crosses a face and at 7 it just
  // touches, both 0. The cylinder begins at 8, hence 3.
  const cases = [
    [box.distanceTo([0, 0, 0]), 5],
    [box.distanceTo(new Vertex([8, 9, 5])), 5],
    [box.distanceTo(ball), 3],
    [ball.distanceTo(box), 3],
    [box.distanceTo(ball.translate([20, 0, 0])), 13],
    [box.distanceTo(ball.translate([4, 0, 0])), 0],
    [box.distanceTo(ball.translate([7, 0, 0])), 0],
    [box.distanceTo(cylinder.edges()[0]!), 3],
    [box.distanceTo(cylinder.faces().top().one()), 3],
    [cylinder.edges()[0]!.distanceTo(box), 3],
    [box.distanceTo(box.edges()[0]!), 0],
  ] as const;
  for (const [distance, expected] of cases) expect(distance).toBeCloseTo(expected, 9);
  const face = cylinder.faces().top().one();
  const closest = box.closestPoints(face);
  expect(closest.otherFace).toBe(face);
  expect(closest.face!.normalAt().x).toBe(1);
  expect(() => box.closestPoints(new Vertex([0, 0, 0]))).toThrow(
    'closestPoints takes a body, a face, an edge or a wire, not a Vertex',
  );
});

test('reads bodies from nested lists, faces as sheets', () => {
  const [a, b, c] = [Box(1, 1, 1), Box(2, 2, 2), Box(3, 3, 3)];
  const found = _bodies([a, [b, [c]], a.faces()[0]]);
  expect(found.slice(0, 3)).toEqual([a, b, c]);
  expect(found[3]!.faces()).toHaveLength(1);
  for (const other of ['box', a.edges()[0], 5, null]) {
    expect(() => _bodies([other], 'fuse')).toThrow(
      /^cannot fuse a body with a .* value; use parts/,
    );
  }
});

test('groups tools that lie apart, so that touching ones part', () => {
  const at = (x: number) => Box(1, 1, 1).translate([x, 0, 0]);
  // The first cube ends at 0.5, where the second begins; a gap of a millionth is enough to share a
  // batch.
  const [a, touching, apart] = [at(0), at(1), at(1 + 1e-6)];
  expect(_disjointBatches([a, touching])).toEqual([[a], [touching]]);
  expect(_disjointBatches([a, apart])).toEqual([[a, apart]]);
  expect(_disjointBatches([])).toEqual([]);
});

test('can’t be used once it was disposed, nor can bodies that share it', () => {
  const box = Box(1, 1, 1);
  const lid = box.named('lid');
  box.dispose();
  for (const use of [() => lid.faces(), () => lid.volume, () => lid.translate([1, 0, 0])]) {
    expect(use).toThrow('the body was disposed');
  }
});

test('finds out what is wrong with a body', () => {
  // The cylinder is longer than the plate is thick, so it cuts right through.
  const plate = Box(10, 10, 2).cut(Cylinder(2, 9));
  for (const sound of [plate, Sphere(3), plate.scale([1, 2, 1])]) expect(sound.check()).toEqual([]);

  // Without its first face the shell no longer closes.
  const open = plate._like(ext.copy_faces(k.brep_faces(plate._brep).slice(1)));
  expect(open.check()).toEqual([]); // a sheet may end
  expect(() => plate.check(3 as never)).toThrow('check: the level must be 0, 1 or 2 (got 3)');
  expect(String(new Problem(null, 'a "gap"'))).toBe('Problem(null, "a \\"gap\\"")');
});
