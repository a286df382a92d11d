/*
 * Feeds the option readers the many forms they accept, then the ones they refuse. The accepted
 * forms are compared with the one normalised value they must all lead to, and the refused ones
 * with a part of the error message. A cube of side 2 around the origin supplies faces, so its top
 * lies at z = 1 and matches the plane and the pairs written out by hand.
 */
import { expect, test } from 'vitest';
import { BoundBox, Box, Cylinder, Picture, Plane, Vector, Vertex, toRgb } from '../index.ts';
import { _curvatureSpec, _frame, _markers, _section, _vec3, _zebraSpec } from './options.ts';
import { MARKER } from './palette.ts';
import { _png } from './png.ts';

const cube = Box(2, 2, 2);
const top = cube.faces().top();

// Boxes and shapes give their middle: the box from 0 to (2, 4, 6) stands for (1, 2, 3).
test.each([
  [new Vector(1, 2, 3), [1, 2, 3]],
  [Float64Array.of(1, 2, 3), [1, 2, 3]],
  [new BoundBox([0, 0, 0], [2, 4, 6]), [1, 2, 3]],
  [top.one(), [0, 0, 1]],
])('%s is a point', (place, point) => {
  expect(_vec3(place)).toEqual(point);
});

// The cases pin down the conversions: 7.9 stripes become 7, 'Gaussian' loses its capital, and a
// range of −0.2 spreads to both sides of 0. Three plain numbers are one marker, while a list may
// mix labelled arrays, objects and bare points.
test.each<[string, (value: never) => unknown, unknown, unknown]>([
  ['zebra', _zebraSpec, false, null],
  ['zebra', _zebraSpec, true, { stripes: 16, width: 0.5, direction: 'vertical' }],
  [
    'zebra',
    _zebraSpec,
    { stripes: 7.9, direction: [0, 0, 2] },
    { stripes: 7, width: 0.5, direction: [0, 0, 2] },
  ],
  ['curvature', _curvatureSpec, 'Gaussian', ['gaussian', null]],
  ['curvature', _curvatureSpec, { range: -0.2 }, ['mean', [-0.2, 0.2]]],
  ['curvature', _curvatureSpec, { kind: 'max', range: [0, 3] }, ['max', [0, 3]]],
  ['frame', _frame, [2.5, 10, -4], { scale: 2.5, midX: 10, midY: -4 }],
  ['frame', _frame, { scale: 1, mid_x: 0, mid_y: 2 }, { scale: 1, midX: 0, midY: 2 }],
  ['markers', _markers, null, []],
  ['markers', _markers, [1, 2, 3], [[[1, 2, 3], '', MARKER]]],
  ['markers', _markers, new Vertex([1, 2, 3]), [[[1, 2, 3], '', MARKER]]],
  [
    'markers',
    _markers,
    [[[1, 2, 3], 'A', 'red'], { position: [4, 5, 6], label: 7 }, [7, 8, 9]],
    [
      [[1, 2, 3], 'A', toRgb('red')],
      [[4, 5, 6], '7', MARKER],
      [[7, 8, 9], '', MARKER],
    ],
  ],
])('reads %s', (_, read, given, expected) => {
  expect(read(given as never)).toEqual(expected);
});

// The direction [0, 0, 9] must come out with length 1. In the last case the object's own `cap`
// wins over the argument `false`.
test('a section lies in a plane, a face, or a place and a direction', () => {
  const expected = { origin: [0, 0, 1], normal: [0, 0, 1], cap: false };
  const places = [
    top,
    top.one(),
    Plane.XY.offset(1),
    [
      [0, 0, 1],
      [0, 0, 9],
    ],
  ];
  // `top` is a list with one face and `top.one()` the face itself, so both ways of handing in a
  // face are covered.
  for (const place of places) expect(_section(place, false)).toMatchObject(expected);
  const given = { origin: [0, 0, 1], normal: [0, 0, 1], cap: true };
  expect(_section(given, false)).toMatchObject(given);
});

/**
 * A picture made from image bytes alone carries no frame, which `_frame` has to refuse.
 */
const sheet = new Picture(_png(new Uint8Array(3), 1, 1));
// Each text needs to be only a part of the message. Stripes of 0.5 are reported as 0 because they
// are truncated before the check, and 'Big' is reported in lower case for the same reason. The
// side of the cylinder is a single face, so it passes the count and fails when its plane is asked
// for.
test.each<[() => unknown, string]>([
  [() => _vec3([1, 2]), 'expected a point [x, y, z], got [1, 2]'],
  [() => _vec3([1, 2, Number.NaN]), 'expected a point [x, y, z], got [1, 2, nan]'],
  [() => _zebraSpec({ color: 'red' }), 'zebra takes true or an object of stripes, width and dir'],
  [() => _zebraSpec({ stripes: 0.5 }), 'zebra: stripes must be at least 1, got 0'],
  [() => _zebraSpec({ width: 1 }), 'between 0 and 1, got 1'],
  [() => _zebraSpec({ direction: 'up' }), "'vertical', 'horizontal' or a vector, got 'up'"],
  [() => _zebraSpec({ direction: [0, 0, 0] }), 'zebra: the direction has no length'],
  [() => _curvatureSpec(3), "curvature takes 'mean', 'gaussian', 'max', 'min' or an object, got 3"],
  [() => _curvatureSpec('Big'), "curvature: the kinds are mean, gaussian, max, min, got 'big'"],
  [() => _curvatureSpec({ range: [1, 1] }), 'curvature: the range must be [low, high], got [1, 1]'],
  [() => _section(cube.faces(), true), 'section takes one planar face, got 6 shapes'],
  [
    () =>
      _section(
        Cylinder(1, 1)
          .faces()
          .filter((face) => !face.isPlanar),
        true,
      ),
    'planar',
  ],
  [() => _section({ origin: [0, 0, 0] }, true), 'section: an object needs origin and normal, got'],
  [
    () =>
      _section(
        [
          [0, 0, 0],
          [0, 0, 0],
        ],
        true,
      ),
    'section: the normal has no length',
  ],
  [() => _section('front', true), "or {origin, normal}, got 'front'"],
  [() => _frame(sheet), 'frame: this picture has no frame (sheets and drawings have none)'],
  [() => _frame({ scale: 1 }), 'frame needs scale, midX and midY, got'],
  [() => _frame([0, 1, 1]), 'frame: the scale must be positive, got 0'],
  [() => _markers('A'), "expected a point [x, y, z], got 'A'"],
])('%s is refused: %s', (read, message) => {
  expect(read).toThrow(message);
});
