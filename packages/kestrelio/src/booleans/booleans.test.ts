/*
 * Checks fuse, cut and intersect in two ways. Real operations are compared with volumes and face
 * counts known from geometry, and with each other where no simple formula exists. Other tests
 * replace _runBoolean, the single kernel attempt, with one that returns a wrong body, to see that
 * the result is refused or another way is tried. The rest covers what results inherit from their
 * operands, and which operands are refused.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  Box,
  Cone,
  Cylinder,
  GridLocations,
  type Part,
  Rot,
  Sphere,
  Torus,
  Y,
  Z,
  fromSmb,
  toSmb,
} from '../index.ts';
import { brokenCylinder } from '../bodies/fixtures/broken-cylinder.ts';
import { ext, k } from '../kernel/module.ts';

// Some spies sit on the prototype that parts share, so one left in place would reach into later
// tests.
afterEach(() => vi.restoreAllMocks());

/**
 * Centred on the origin, so it spans -5 to 5 along each axis.
 */
const cube = () => Box(10, 10, 10);
/**
 * An empty result counts as 0 without being measured.
 */
const volumeOf = (part: Part) => (part.faces().length > 0 ? part.volume : 0);

/**
 * The face counts show whether faces were split or joined. Boxes side by side come to 6, because
 * their flush faces merge, while boxes that share just an edge or a point keep all 12. The hole as
 * wide as the part leaves four separate corner posts of 5 faces each, which makes 20.
 */
const results: readonly (readonly [
  what: string,
  make: () => Part,
  volume: number,
  faces: number,
])[] = [
  ['a corner less', () => cube().cut(cube().translate([5, 5, 5])), 875, 9],
  ['a corner in common', () => cube().intersect(cube().translate([5, 5, 5])), 125, 6],
  ['boxes side by side', () => cube().fuse(cube().translate([10, 0, 0])), 2000, 6],
  ['boxes that touch in an edge', () => cube().fuse(cube().translate([10, 10, 0])), 2000, 12],
  ['boxes that touch in a point', () => cube().fuse(cube().translate([10, 10, 10])), 2000, 12],
  ['a pin that fills its hole', () => cube().cut(Cylinder(2, 10)).fuse(Cylinder(2, 10)), 1000, 6],
  ['a tool beside the part', () => cube().cut(cube().translate([10, 0, 0])), 1000, 6],
  ['a tool that covers the part', () => cube().cut(Sphere(20)), 0, 0],
  ['parts that lie apart', () => cube().intersect(cube().translate([50, 0, 0])), 0, 0],
  ['a hole as wide as the part', () => cube().cut(Cylinder(5, 10)), 1000 - 250 * Math.PI, 20],
  ['a ball inside', () => cube().cut(Sphere(3)), 1000 - 36 * Math.PI, 7],
  ['no tools', () => cube().cut([]).fuse().intersect([[]]), 1000, 6],
  ['empty tools', () => cube().fuse(cube().cut(Sphere(20))), 1000, 6],
  [
    'something added to nothing',
    () =>
      cube()
        .cut(Sphere(20))
        .fuse(Box(1, 2, 3)),
    6,
    6,
  ],
  [
    'several tools that miss each other',
    () => cube().intersect(cube().translate([8, 0, 0]), cube().translate([-8, 0, 0])),
    0,
    0,
  ],
  ['several tools', () => cube().intersect(Box(20, 4, 20), [Box(20, 20, 5)]), 200, 6],
];
for (const [what, make, volume, faces] of results) {
  test(`gives the right solid for ${what}`, () => {
    const part = make();
    expect(volumeOf(part)).toBeCloseTo(volume, 6);
    expect(part.faces()).toHaveLength(faces);
  });
}

test('fuses and cuts many tools in one step, with exact results', () => {
  const run = vi.spyOn(ext, 'boolean');
  // The 8 * 5 = 40 holes have radius 3 and stand 10 apart, so they miss each other. Each takes 9π
  // * 10 = 90π from the plate.
  const holes = GridLocations(10, 10, 8, 5).mul(Cylinder(3, 10));
  const plate = Box(90, 60, 10).cut(holes);
  expect(plate.volume).toBeCloseTo(54_000 - 40 * 90 * Math.PI, 6);
  // Tools that lie apart are combined into one before the kernel is called, so 40 holes cost one
  // operation.
  expect(run).toHaveBeenCalledTimes(1);
});

test('adds up wherever round parts meet', () => {
  const parts = [Box(6, 5, 4), Cylinder(2, 7), Sphere(3), Cone(3, 1, 5), Torus(4, 1)];
  for (const [index, part] of parts.entries()) {
    for (const [at, tool] of parts.entries()) {
      // Turns and shifts depend on both indices, so the 25 pairs meet in varied positions, and a
      // part also meets a moved copy of itself.
      const other = tool.moved(Rot(45 * at, 45 * index, 0)).translate([index - 2, 2, at - 1]);
      const common = volumeOf(part.intersect(other));
      const about = 1e-5 * (part.volume + other.volume);
      // A union has the volume of both parts less what they share, and a cut has that of the part
      // less the same share. The three operations thus check each other without a known answer.
      const sum = part.volume + other.volume - common;
      expect(Math.abs(part.fuse(other).volume - sum)).toBeLessThan(about);
      expect(Math.abs(volumeOf(part.cut(other)) - part.volume + common)).toBeLessThan(about);
    }
  }
});

test('finds both places where two rings cross', () => {
  const ring = Torus(3.5, 2).rotate(Y, 90).translate([4, 1.5, 0.5]);
  const other = Torus(4.5, 1).rotate(Y, 90).translate([3, 5.5, -1]);
  // Fine meshes give a separate estimate of the common volume. It is approximate, so the ratios
  // need to agree to about 0.005 only.
  const common = ring.mesh(0.001).intersect(other.mesh(0.001)).volume;
  expect(ring.intersect(other).volume / common).toBeCloseTo(1, 2);
  expect((ring.volume - ring.cut(other).volume) / common).toBeCloseTo(1, 2);
});

test('keeps names, colours and selections through a chain of operations', () => {
  const block = Box(40, 40, 10).colored('steelblue');
  const top = block.faces().top().one();
  const edge = block.edges().sortBy((one) => one.center().x)[0]!;
  const bore = Cylinder(4, 30);
  const wall = bore.faces().filter((face) => face.geomType === 'cylinder');
  // The bore, 30 long, goes right through the block. The last box reaches from z = 3 to 7 and cuts
  // a groove 2 deep across the turned top, which splits the red face in two.
  const part = block
    .colored('red', { faces: top })
    .cut(bore.named('bore', { faces: wall }))
    .rotate(Z, 30)
    .cut(Box(5, 50, 4).translate([12, 0, 5]));
  expect(part.color).toBe('steelblue');
  expect(part.faces().filter(({ name }) => name === 'bore')).toHaveLength(1);
  // The block's own steelblue is not reported by its faces, so a face colour that isn't null must
  // come from the red top.
  const red = part.faces().filter(({ color }) => color !== null);
  expect(red).toHaveLength(2);
  expect(part.faces().derivedFrom(top).map(String)).toEqual(red.map(String));
  expect(part.edges().derivedFrom(edge)).toHaveLength(1);
});

test('tells of imported operands, and joins the bends of folded ones', () => {
  const imported = fromSmb(toSmb(Box(1, 1, 1))) as Part;
  expect(cube().cut(imported)._h.imported).toBe(true);
  const folded = (radius: number) =>
    Box(1, 1, radius)._shared({ _folds: [[[0, 0, 0], [1, 0, 0], radius, 0.4]] });
  const [one, other] = [folded(1), folded(2)];
  // `other` is passed twice, yet its fold is listed once, since folds are gathered in a Set.
  expect(one.fuse(other, other)._folds).toEqual([...one._folds, ...other._folds]);
  // A cut returns before folds are joined, so the part's own array is handed on, as toBe requires.
  expect(one.cut(Box(1, 1, 0.1))._folds).toBe(one._folds);
});

test.each([
  [() => cube().cut(cube().faces().one as never), 'cannot cut a body with a function value'],
  [() => cube().fuse(cube().faces().top()), 'fuse takes parts, not a Shell: a sheet has no volume'],
  [() => cube().intersect('x' as never), 'cannot intersect a body with a string value'],
  [() => cube().cut(undefined as never), 'cannot cut a body with a missing value; use parts'],
])('refuses what is no part (%#)', (run, message) => {
  expect(run).toThrow(message);
});

/**
 * Overlaps the cube in 5 * 10 * 10 = 500, so a right cut leaves 500 and a right fuse has 1500.
 */
const half = () => cube().translate([5, 0, 0]);
/**
 * `body` makes what the replaced kernel step returns, and `message` is what the refusal must then
 * say of it.
 */
const wrongBodies: readonly (readonly [
  what: string,
  op: 'fuse' | 'cut' | 'intersect',
  body: () => Part,
  message: string,
])[] = [
  ['the part as it was', 'cut', cube, 'put together as if the operands did not overlap'],
  ['nothing', 'cut', () => cube().cut(Sphere(20)), 'empty'],
  ['one part alone', 'fuse', cube, 'one of the operands alone'],
  ['something smaller', 'fuse', () => Box(1, 1, 1), 'of volume 1, less than the operands leave'],
  ["what can't be measured", 'cut', brokenCylinder, 'broken; move one of the bodies a little'],
  ['the other part whole', 'intersect', half, 'partly outside an operand'],
];
for (const [what, op, body, message] of wrongBodies) {
  test(`doesn't hand on ${what} when the kernel gives that for "${op}"`, () => {
    // Made before the spy is set, because some of these bodies need a real cut themselves.
    const wrong = body();
    // Bound to the wrong body, whichever part the method is called on. Each attempt gets a fresh
    // copy, as the result takes over the body it is given.
    const copy = wrong._copyBrep.bind(wrong);
    // On the prototype the spy also catches the retries that run on other parts, so none of them
    // can rescue the result.
    const run = vi.spyOn(Object.getPrototypeOf(cube()) as Part, '_runBoolean');
    run.mockImplementation(copy);
    expect(() => cube()[op](half())).toThrow(`${op}: the kernel gave a body that is ${message}`);
    run.mockImplementationOnce(copy).mockRestore();
    // With the real step back, the same operands give a valid body, so the refusal was due to the
    // replaced result alone.
    expect(cube()[op](half()).isValid()).toBe(true);
  });
}

test('names the operand that is broken, and not the operation', () => {
  // The pattern follows the wording of _unmeasurable, which names the bad face and the remedy.
  expect(() => brokenCylinder().cut(Box(4, 4, 40))).toThrow(
    /face 0 of the body crosses .* heal\(\) it/,
  );
});

test("doesn't hand on a cut that took the whole of a tool that reaches out", () => {
  // The tool at x = 5 is only half inside the cube, so a right cut takes 32 and leaves 968. This
  // body has lost the whole 64.
  const wrong = cube().cut(Box(4, 4, 4));
  const copy = wrong._copyBrep.bind(wrong);
  vi.spyOn(Object.getPrototypeOf(cube()) as Part, '_runBoolean').mockImplementation(copy);
  expect(() => cube().cut(Box(4, 4, 4).translate([5, 0, 0]))).toThrow(
    'cut as if the tool lay within the part',
  );
});

test('tries again with other numbers where the kernel loses a piece', () => {
  const ring = Torus(4, 1).translate([1, 2, -1]);
  const ball = Sphere(1)
    .moved(Rot(45, 90, 0))
    .translate([4, 1, 0]);
  const run = vi.spyOn(ball, '_runBoolean');
  // Only the first attempt returns the whole ball as the common part. Later calls reach the real
  // method.
  run.mockImplementationOnce(() => ball._copyBrep());
  const common = ball.intersect(ring);
  // What the ball shares with the ring and what the cut leaves must add up to the ball.
  expect(common.volume + ball.cut(ring).volume).toBeCloseTo(ball.volume, 5);
  expect(run).toHaveBeenCalled();
});

test('trusts a result that was tested when it is used again', () => {
  const part = cube().cut(half());
  // The spy sits on this one part, so tests of the new result don't count.
  const judge = vi.spyOn(part, '_solidProblem');
  part.fuse(Box(1, 1, 1));
  expect(judge).not.toHaveBeenCalled();
  expect(k.brep_is_manifold_solid(part._brep)).toBe(true);
});
