/*
 * Checks how curves, surfaces, names and colours are read from IGES entities, without building a
 * part from them. The tests write their entities out as IGES text, parse that and wrap the result
 * in an _Interp, so the parser in file.ts is exercised too. A curve or surface under test stands
 * first, at DE 1, and is read in the interpreter's root placement, which turns file units into
 * millimetres. The expected values are worked out by hand from the parameters.
 */
import { expect, test } from 'vitest';
import { _at } from './boundaries.ts';
import { segments } from './curves.ts';
import { igesText, type WrittenEntity } from './fixtures/iges-text.ts';
import { parse } from './file.ts';
import { _Interp } from './interpreter.ts';
import { surface } from './surfaces.ts';

/**
 * An entity takes two directory lines, so DE numbers are odd: the first of the list is 1, the
 * second 3, the fourth 7. Pointers in params and transform count this way, and inserting an entity
 * shifts those behind it.
 */
const interpOf = (entities: readonly WrittenEntity[], unit?: string) =>
  new _Interp(parse(igesText(entities, unit)));

/**
 * Adding 0 turns −0 into 0, which toEqual tells apart: −1e-9 rounds to −0 and comes out as 0.
 */
const rounded = (point: readonly number[]) =>
  point.map((value) => Math.round(value * 1e6) / 1e6 + 0);

/** Scales by 2 and mirrors y. */
const mirror: WrittenEntity = { type: 124, params: '2.,0.,0.,0.,0.,-2.,0.,0.,0.,0.,2.,0.' };

test('curves run from end to end through what lies between', () => {
  const root = Math.SQRT1_2;
  // After the entity come its start, middle and end. The arc towards (0, 9) keeps the radius 2 of
  // its start, so it ends at (0, 2). The rational spline has equal weights and the poles (0, 0),
  // (1, 1), (2, 0), hence x = 2t and y = 2t(1 − t); its range stops at t = 0.5, so its middle is t
  // = 0.25 with (0.5, 0.375).
  const cases: Record<string, readonly [WrittenEntity, ...(readonly (readonly number[])[])]> = {
    'a line': [{ type: 110, params: '0.,0.,1.,4.,2.,1.' }, [0, 0, 1], [2, 1, 1], [4, 2, 1]],
    'an arc whose end lies off the circle': [
      { type: 100, params: '5.,0.,0.,2.,0.,0.,9.' },
      [2, 0, 5],
      [2 * root, 2 * root, 5],
      [0, 2, 5],
    ],
    'a full circle': [
      { type: 100, params: '0.,1.,0.,2.,0.,2.,0.' },
      [2, 0, 0],
      [0, 0, 0],
      [2, 0, 0],
    ],
    'a mirrored arc': [
      { type: 100, params: '0.,0.,0.,1.,0.,0.,1.', transform: 3 },
      [2, 0, 0],
      [2 * root, -2 * root, 0],
      [0, -2, 0],
    ],
    'an ellipse': [
      { type: 104, form: 1, params: '1.,0.,.25,0.,0.,-1.,3.,1.,0.,0.,2.' },
      [1, 0, 3],
      [root, 2 * root, 3],
      [0, 2, 3],
    ],
    'points of a path': [
      { type: 106, form: 11, params: '1,3,7.,0.,0.,1.,0.,1.,1.' },
      [0, 0, 7],
      [1, 0, 7],
      [1, 1, 7],
    ],
    'a parametric spline': [
      { type: 112, params: '3,1,3,1,0.,2.,0.,1.,0.,0.,0.,0.,1.,0.,5.,0.,0.,0.' },
      [0, 0, 5],
      [1, 1, 5],
      [2, 4, 5],
    ],
    'a part of a rational spline': [
      {
        type: 126,
        params: '2,2,0,0,0,0,0.,0.,0.,1.,1.,1.,2.,2.,2.,0.,0.,0.,1.,1.,0.,2.,0.,0.,0.,.5',
      },
      [0, 0, 0],
      [0.5, 0.375, 0],
      [1, 0.5, 0],
    ],
  };
  for (const [what, [entity, ...places]] of Object.entries(cases)) {
    // The matrix is always entered at DE 3, though only the mirrored arc points to it.
    const interp = interpOf([entity, mirror]);
    const [piece, ...others] = segments(interp, 1, interp.root);
    // The middle tells which way a curve goes: a full circle has the same point at both ends.
    const along = [0, 0.5, 1].map((share) => rounded(_at({ piece: piece!, forward: true }, share)));
    expect(others, what).toEqual([]);
    expect(rounded(piece!.p0), what).toEqual(places[0]);
    expect(rounded(piece!.p1), what).toEqual(places[2]);
    expect(along, what).toEqual(places.map(rounded));
  }
});

test('conics are told by their axes, at any angle', () => {
  // The first six numbers are A to F in Ax² + Bxy + Cy² + Dx + Ey + F = 0. The ellipse 5x² − 6xy +
  // 5y² = 8 has the eigenvalues 2 and 8, so its half-axes are √(8/2) = 2 and √(8/8) = 1. The
  // hyperbola is (x − 1)² − y²/4 = 1. The parabolas are y² = 4x and x² = −4y, both with focal
  // length 1, and their x axis points to where they open.
  const cases = [
    ['5.,-6.,5.,0.,0.,-8.,0.,1.,1.,1.,1.', { kind: 'ellipse', r1: 1, r2: 2 }],
    ['1.,0.,-.25,-2.,0.,0.,0.,2.,0.,3.,3.4641016', { kind: 'hyperbola', a: 1, b: 2 }],
    ['0.,0.,1.,-4.,0.,0.,0.,1.,2.,4.,4.', { kind: 'parabola', focal: 1, x: [1, 0, 0] }],
    ['1.,0.,0.,0.,4.,0.,0.,2.,-1.,4.,-4.', { kind: 'parabola', focal: 1, x: [0, -1, 0] }],
  ] as const;
  for (const [params, wanted] of cases) {
    const interp = interpOf([{ type: 104, params }]);
    const { curve } = segments(interp, 1, interp.root)[0]!;
    // Numbers become lists of one, so that sizes and vectors pass through the same rounding; the
    // wanted values are brought into that form too.
    const entries = Object.entries(curve).map(([name, value]) => [
      name,
      typeof value === 'string' ? value : rounded([value].flat() as number[]),
    ]);
    const sizes = Object.entries(wanted).map(([name, value]) => [
      name,
      typeof value === 'string' ? value : [value].flat(),
    ]);
    expect(Object.fromEntries(entries), params).toMatchObject(Object.fromEntries(sizes));
  }
});

test('a curve moves aside by its distance, in units of the file', () => {
  // The offset goes along tangent × normal. For a line along x with the normal z that is −y, and
  // half an inch is 12.7 mm.
  const offset = { type: 130, params: '3,1,0,2,0,.5,0.,0.,0.,0.,0.,1.,0.,1.' };
  const line = interpOf([offset, { type: 110, params: '0.,0.,0.,1.,0.,0.' }], '1,2HIN');
  const [moved] = segments(line, 1, line.root);
  expect([moved!.p0, moved!.p1].map(rounded)).toEqual([
    [0, -12.7, 0],
    [25.4, -12.7, 0],
  ]);
  // On a counterclockwise arc the same side is the outer one, so the radius grows from 1 to 1.5.
  const arc = interpOf([offset, { type: 100, params: '0.,0.,0.,1.,0.,0.,1.' }]);
  expect(segments(arc, 1, arc.root)[0]!.curve).toMatchObject({ kind: 'circle', radius: 1.5 });
});

const line = (params: string): WrittenEntity => ({ type: 110, params });

test('surfaces are what they are, with the normal that the file counts by', () => {
  const axis = line('0.,0.,0.,0.,0.,1.');
  // The axis is expected at DE 3 and the curve that turns at DE 5, through a full turn from 0 to
  // 2π.
  const turned = { type: 120, params: '3,5,0.,6.2831853' };
  const circle: WrittenEntity = { type: 100, params: '0.,0.,0.,2.,0.,2.,0.' };
  // Takes (x, y, 0) to (x + 3, 0, y): the circle of radius 2 stands upright with its centre 3 away
  // from the axis, which gives the torus its two radii.
  const upright = { type: 124, params: '1.,0.,0.,3.,0.,0.,-1.,0.,0.,1.,0.,0.' };
  // The leaning line goes from radius 2 at z = 0 to radius 1 at z = 1, so the cone's axis points
  // down, to where it widens. The plane −2z = −6 lies at z = 3 and looks down. The mirrored
  // cylinder has its origin (1, 1, 0) moved to (2, −2, 0) and its radius 1.5 doubled. The last
  // wall runs downwards, so its normal points inwards and an offset of 0.5 shrinks the radius from
  // 2 to 1.5.
  const cases: Record<string, readonly [readonly WrittenEntity[], object, 1 | -1]> = {
    'a wall along a circle, upwards': [
      [{ type: 122, params: '3,2.,0.,5.' }, circle],
      { kind: 'cylinder', radius: 2 },
      1,
    ],
    'the same downwards': [
      [{ type: 122, params: '3,2.,0.,-5.' }, circle],
      { kind: 'cylinder', radius: 2 },
      -1,
    ],
    'a line around its parallel': [
      [turned, axis, line('0.,3.,0.,0.,3.,1.')],
      { kind: 'cylinder', radius: 3, x: [0, 1, 0] },
      -1,
    ],
    'a line around one that it leans to': [
      [turned, axis, line('2.,0.,0.,1.,0.,1.')],
      { kind: 'cone', radius: 2, z: [0, 0, -1] },
      -1,
    ],
    'a line around one that it crosses': [
      [turned, axis, line('1.,0.,0.,-1.,0.,1.')],
      { kind: 'revolution' },
      -1,
    ],
    'a circle around a line beside it': [
      [turned, axis, { ...circle, transform: 7 }, upright],
      { kind: 'torus', major: 3, minor: 2 },
      -1,
    ],
    'a plane without a place': [
      [{ type: 108, params: '0.,0.,-2.,-6.,0' }],
      { kind: 'plane', origin: [0, 0, 3], z: [0, 0, -1] },
      1,
    ],
    'a mirrored cylinder': [
      [
        { type: 192, params: '3,5,1.5', transform: 7 },
        { type: 116, params: '1.,1.,0.' },
        { type: 123, params: '0.,0.,1.' },
        mirror,
      ],
      { kind: 'cylinder', origin: [2, -2, 0], radius: 3 },
      -1,
    ],
    'a surface inside a cylinder': [
      [{ type: 140, params: '0.,0.,1.,.5,3' }, { type: 122, params: '5,2.,0.,-5.' }, circle],
      { kind: 'cylinder', radius: 1.5 },
      -1,
    ],
  };
  for (const [what, [entities, wanted, sense]] of Object.entries(cases)) {
    const interp = interpOf(entities);
    const found = surface(interp, 1, interp.root);
    const numbers = Object.entries(found.surface).map(([name, value]) => [
      name,
      Array.isArray(value) ? rounded(value as number[]) : value,
    ]);
    // Only the properties named in the case are compared; for the revolution that is the kind
    // alone.
    expect(Object.fromEntries(numbers), what).toMatchObject(wanted);
    expect(found.sense, what).toBe(sense);
  }
});

test('spline surfaces have their poles in the order of the records', () => {
  // The record runs through u first: three points at v = 0, then three at v = 1. The surface keeps
  // its poles with v running first, so the fourth point of the record, (0, 1, 0), comes second.
  const flat = '0.,0.,0.,1.,0.,0.,2.,0.,0.,0.,1.,0.,1.,1.,0.,2.,1.,5.';
  const told = `2,1,1,1,0,0,1,0,0,0.,0.,.5,1.,1.,0.,0.,1.,1.,1.,1.,1.,1.,1.,1.,${flat},0.,1.,0.,1.`;
  const whole = interpOf([{ type: 128, params: told }]);
  expect(surface(whole, 1, whole.root).surface).toMatchObject({
    poles: [
      [0, 0, 0],
      [0, 1, 0],
      [1, 0, 0],
      [1, 1, 0],
      [2, 0, 0],
      [2, 1, 5],
    ],
  });
  // Of the 16 coefficients for a coordinate, the power of u runs fastest: index 1 is u, index 4 is
  // v and index 5 is u v.
  const zeros = (count: number) => Array.from({ length: count }, () => '0.').join();
  const x = `0.,1.,${zeros(14)}`; // x = u, y = v, z = u v
  const y = `${zeros(4)},1.,${zeros(11)}`;
  const z = `${zeros(5)},1.,${zeros(10)}`;
  // One patch spans u from 0 to 3 and v from 0 to 6, but the record holds 2 × 2 patches of 48
  // numbers, so three patches of zeros follow.
  const patch = interpOf([
    { type: 114, params: `3,1,1,1,0.,3.,0.,6.,${x},${y},${z},${zeros(48 * 3)}` },
  ]);
  const { surface: found } = surface(patch, 1, patch.root);
  // Pole 1 lies a third of the way along v, at (0, 2, 0). Pole 15 is the far corner, where z = 3 ·
  // 6 = 18.
  expect(
    found.kind === 'bspline' && [found.poles[1], found.poles[15]].map((at) => rounded(at!)),
  ).toEqual([
    [0, 2, 0],
    [3, 6, 18],
  ]);
  // The closing 1 joins the start of the first line to the end of the second, so (0, 0, 0) is
  // paired with (0, 3, 0) although the second line starts at (4, 3, 0).
  const ruled = interpOf([
    { type: 118, params: '3,5,1' },
    line('0.,0.,0.,4.,0.,0.'),
    line('4.,3.,0.,0.,3.,0.'),
  ]);
  expect(surface(ruled, 1, ruled.root).surface).toMatchObject({
    poles: [
      [0, 0, 0],
      [0, 3, 0],
      [4, 0, 0],
      [4, 3, 0],
    ],
  });
});

test('names come from a property, else from the label, and colours from a table or a definition', () => {
  const interp = interpOf([
    { type: 144, params: '0,0,0,0,1,9,1,3', label: 'face', color: -5 },
    { type: 406, form: 15, params: '1,5H lid ' },
    { type: 314, params: '50.,150.,' },
  ]);
  const entity = interp.get(1);
  // With 4 parameters of its own, the entity goes on with 1 link (9), then 1 property at DE 3,
  // whose text is trimmed. Counted from 5, the 9 would be the number of links, more than there are
  // fields, so the label is taken.
  expect([interp.name(entity, 4), interp.name(entity, 5), interp.name(entity, null)]).toEqual([
    'lid',
    'face',
    'face',
  ]);
  // The definition is in percent: 50 gives 0.5, 150 is capped at 1, and the empty field counts as
  // 0.
  expect(interp.color(entity)).toEqual([0.5, 1, 0]);
  expect(interp.color({ ...entity, color: 3 })).toEqual([0, 1, 0]);
});

test('what refers to itself or cannot be read is told', () => {
  const arc = { type: 100, params: '0.,0.,0.,1.,0.,0.,1.' };
  // The keys are parts of the expected messages. The two splines that claim 1000000001 poles must
  // be refused before any list of that length is made: one by its degree, the other because nums
  // compares the count with the parameters that are there.
  const cases: Record<string, readonly WrittenEntity[]> = {
    'transformation matrices refer to each other in a circle': [
      { ...arc, transform: 3 },
      { ...mirror, transform: 3 },
    ],
    'composite curves refer to each other in a circle': [{ type: 102, params: '1,1' }],
    'a transformation matrix that is not a rotation and a uniform scale': [
      { ...arc, transform: 3 },
      { type: 124, params: '2.,0.,0.,0.,0.,1.,0.,0.,0.,0.,1.,0.' },
    ],
    'IGES: the file has no entity at DE 9': [{ type: 102, params: '1,9' }],
    'IGES: None where a pointer to an entity is expected': [
      { type: 130, params: ',1,0,2,0,1.,0.,0.,0.,0.,0.,1.' },
    ],
    'the circular arc at DE 1 has a radius of 0': [{ type: 100, params: '0.,0.,0.,0.,0.,0.,1.' }],
    'the linear path at DE 1 has fewer than 2 points': [
      { type: 106, form: 12, params: '2,1,0.,0.,0.' },
    ],
    'copious data of form 13 (DE 1) as a curve': [{ type: 106, form: 13, params: '3,1' }],
    'the B-spline curve at DE 1 has 1000000001 control points of degree -1': [
      { type: 126, params: '1000000000,-1' },
    ],
    'the parameters of the entity at DE 1 end too early': [{ type: 126, params: '1000000000,3' }],
    'curve entity 408 (DE 1)': [{ type: 408, params: '1' }],
  };
  for (const [message, entities] of Object.entries(cases)) {
    const interp = interpOf(entities);
    // The file is parsed outside the callback, so an error from the parser fails the test instead
    // of passing for the expected one.
    expect(() => segments(interp, 1, interp.root), message).toThrow(message);
  }
  const around = interpOf([{ type: 140, params: '0.,0.,1.,1.,1' }]);
  expect(() => surface(around, 1, around.root)).toThrow('offset surfaces refer to each other');
});
