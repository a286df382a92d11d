/*
 * Builds small solids and compares their measurements, validity, counts, text and fold records
 * with values that can be worked out by hand. Some tests go below the public calls, to the kernel
 * or to the record kept on a body's handle, to make open or empty bodies and to see when a
 * measurement is reused. The tests build their own bodies; the warning handler is shared state, so
 * the test that replaces it sets it again at the end.
 */
import { inspect } from 'node:util';
import { expect, test, vi } from 'vitest';
import { Box, Cylinder, Part, Rectangle, Rot, Sphere, Z, setWarningHandler } from '../index.ts';
import { ext, k } from '../kernel/module.ts';
import { brokenCylinder } from './fixtures/broken-cylinder.ts';

const near = (...numbers: number[]) => numbers.map((one) => expect.closeTo(one, 9));

test('measures mass, centre and inertia', () => {
  const cube = Box(1, 1, 1, { align: 'min' }).massProperties(2);
  expect(cube).toMatchObject({ mass: expect.closeTo(2), area: expect.closeTo(6), density: 2 });
  expect(cube.center.toArray()).toEqual(near(0.5, 0.5, 0.5));
  // The corner sits at the origin, so this also tests the shift to the centre of mass: 2 * (1 + 1)
  // / 12 = 1/3.
  expect(cube.inertia).toEqual([near(1 / 3, 0, 0), near(0, 1 / 3, 0), near(0, 0, 1 / 3)]);
  const turned = Box(1, 2, 3).rotate(Z, 90).translate([50, 0, 0]).massProperties();
  // The quarter turn swaps the sides 1 and 2, so the moment about x is 6 * (1 + 9) / 12 = 5
  // instead of 6.5; the move by 50 must not add to it.
  expect(turned.inertia[0]![0]).toBeCloseTo((6 * (1 + 9)) / 12, 6);
  const part = Box(1, 1, 1);
  expect(() => part.massProperties(0)).toThrow('the density must be positive');
  expect(() => part.massProperties(1, 1e-11)).toThrow('accuracy must be between 1e-10 and 1e-2');
  expect(part.massProperties(1, 1e-10).volume).toBeCloseTo(1, 12);
});

test('measures once for all copies, and again only to be more exact', () => {
  const part = Sphere(5);
  const record = part._props();
  // A renamed part shares the handle, so a coarser request gets the very same record.
  expect(part.named('ball')._props(1e-3)).toBe(record);
  const finer = part._props(1e-9);
  expect(finer).not.toBe(record);
  expect(part._props()).toBe(finer);
});

test('tells why a body is no solid', () => {
  expect(Part._wrap(ext.combine([]))._solidProblem()).toBe('empty');
  const faces = k.brep_faces(Box(1, 1, 1)._brep);
  // Five of the cube's six faces leave it open.
  const open = Part._wrap(ext.copy_faces(faces.slice(1)));
  expect(open._solidProblem()).toBe('not a closed, manifold solid');
  expect(() => open._requireValid('fuse')).toThrow(
    'fuse: the part is not a closed, manifold solid',
  );
  expect(open.isValid()).toBe(false);
});

test('tells the person once where a measurement is uncertain', () => {
  const warn = vi.fn<(warning: string) => void>();
  setWarningHandler(warn);
  try {
    const part = Box(1, 1, 1);
    // The gaps are written into the kept record by hand, since a plain box has none to warn about.
    part._h.props = { ...part._props(), gaps: 0.0012, volume: 1.000_000_001 };
    // Two reads, but one warning: the record remembers in `said` what it has told.
    expect(part.volume).toBe(part.volume);
    expect(warn.mock.calls).toEqual([
      [
        'mass properties: the faces of this part do not meet exactly (there are gaps between them), so its volume is uncertain by about 1e-03 of its value: integrated as the faces are, 1.000000001',
      ],
    ]);
  } finally {
    setWarningHandler(console.warn);
  }
});

test('counts solids and cavities, and gives its shells', () => {
  const two = Part._wrap(
    ext.combine([Box(1, 1, 1)._brep, Box(1, 1, 1).translate([5, 0, 0])._brep]),
  );
  // The cubes share no face, so their cells stay separate solids.
  expect(two.info()).toMatchObject({ solids: 2, voids: 0, faces: 12, edges: 24, vertices: 16 });
  const shells = two.shells();
  expect(shells.map((shell) => shell.faces().length)).toEqual([6, 6]);
  expect(shells[0]!.heal()).toBeInstanceOf(Part);
  expect(two.named('pair').solids().map(String)).toEqual([
    "Part('pair', 6 faces, volume=1)",
    "Part('pair', 6 faces, volume=1)",
  ]);
});

test('writes itself with its name and volume', () => {
  const box = Box(10, 10, 10);
  expect(String(box.named('lid'))).toBe("Part('lid', 6 faces, volume=1000)");
  expect(String(box)).toBe('Part(6 faces, volume=1000)');
  expect(inspect([box])).toBe('[ Part(6 faces, volume=1000) ]');
  expect(String(Rectangle(2, 3).named('Label'))).toBe("Sketch('Label', 1 faces, area=6)");
});

test('carries the bends of folded sheets along', () => {
  const folded = Box(1, 1, 1)._shared({ _folds: [[[1, 0, 0], [1, 0, 0], 2, 0.4]] });
  // The origin goes from [1, 0, 0] to [2, 0, 0] and then to [0, 2, 0]. The direction keeps length
  // 1, the radius doubles, and the K-factor is a ratio that no scaling changes.
  const [origin, direction, radius, kFactor] = folded.scale(2).rotate(Z, 90)._folds[0]!;
  expect(origin).toEqual(near(0, 2, 0));
  expect(direction).toEqual(near(0, 1, 0));
  expect([radius, kFactor]).toEqual([4, 0.4]);
});

test('keeps its volume in every placement', () => {
  const part = Cylinder(3, 7);
  // Both scalings have determinant -1: they keep the size but mirror the part, which would count
  // as inside out if its faces weren't turned as well.
  for (const moved of [part.moved(Rot(10, 20, 30)), part.scale(-1), part.scale([1, -2, 0.5])]) {
    expect(moved.volume / part.volume).toBeCloseTo(1, 7);
    expect(moved.isValid()).toBe(true);
  }
  expect(part.scale(2).volume / part.volume).toBeCloseTo(8, 9);
  expect(part.toNurbs().volume / part.volume).toBeCloseTo(1, 7);
  expect(() => part.scale([1, 0, 1])).toThrow(
    'every factor must be finite and not zero (got [1, 0, 1])',
  );
});

test('fills its cavities, around what floats in them', () => {
  // The small cube reaches about 1.73 from the centre, well within the radius of 4, so it floats
  // free. The three shells are the outer wall, the cavity's wall and the cube's own.
  const hollow = Box(10, 10, 10)
    .cut(Sphere(4))
    .fuse(Box(2, 2, 2));
  expect(hollow.info()).toMatchObject({ solids: 2, voids: 1 });
  expect(hollow.shells()).toHaveLength(3);
  const space = hollow.voids().one();
  expect(space.volume).toBeCloseTo(Sphere(4).volume - 8, 6);
  expect(Box(1, 1, 1).voids()).toHaveLength(0);
});

test('cuts with stretched solids as exactly as with plain ones', () => {
  const plate = Box(40, 40, 5);
  const drilled = plate.cut(Sphere(5).scale([1, 1, 1.2]));
  // The ellipsoid's half axis along z is 6, so its section at height z is 25π(1 - z²/36),
  // integrated here from -2.5 to 2.5.
  expect(drilled.volume).toBeCloseTo(8000 - Math.PI * 25 * (5 - (2 * 2.5 ** 3) / 3 / 36), 5);
  for (const part of [drilled, plate.cut(Cylinder(3, 9)).scale([1, 2, 1])]) {
    expect(part.check()).toEqual([]);
  }
});

test("tells which face can't be measured since its rim crosses the seam", () => {
  const broken = brokenCylinder();
  expect(() => broken.volume).toThrow(
    /^mass properties: face 0 of the body crosses the seam of its surface \(along u\), [^;]*; rebuild the step that made it, or heal\(\) it$/,
  );
  // Asking for the volume throws, but asking for validity must answer false.
  expect(broken.isValid()).toBe(false);
  expect(broken.heal().volume).toBeCloseTo(250 * Math.PI, 6);
});
