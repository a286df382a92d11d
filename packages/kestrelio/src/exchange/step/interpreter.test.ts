/*
 * Checks how curves are read and derived: curves on surfaces, offsets of curves, and pieces of a
 * closed spline. The first test sends small STEP texts in centimetres and degrees through the
 * interpreter, so that a wrong factor shows in the expected millimetres. The others hand curve
 * records straight to the helpers.
 */
import { expect, test } from 'vitest';
import type { CurveData, Point } from '@zorlen/nurbs-kernel';
import { _offsetCurve } from '../body/offset-curve.ts';
import { _defaultKnots, _Interp } from './interpreter.ts';
import { parseStep, Ref } from '@zorlen/opencascade/step-text';
import { _curveShape, _trimmedEdge } from './wire-frame.ts';

/** What `#1` is in a file in centimetres and degrees. */
function curveIn(instances: string): CurveData {
  // `#1` joins the surface `#2` with the flat curve `#4`, both given by the caller. The shared
  // point `#80` puts the surfaces 10 mm along x.
  const interp = new _Interp(
    parseStep(`DATA;
      #90=(GEOMETRIC_REPRESENTATION_CONTEXT(3) GLOBAL_UNIT_ASSIGNED_CONTEXT((#91,#92)) REPRESENTATION_CONTEXT('',''));
      #91=(LENGTH_UNIT() NAMED_UNIT(*) SI_UNIT(.CENTI.,.METRE.));
      #92=(CONVERSION_BASED_UNIT('DEGREE',#93) NAMED_UNIT(*) PLANE_ANGLE_UNIT());
      #93=PLANE_ANGLE_MEASURE_WITH_UNIT(PLANE_ANGLE_MEASURE(0.017453292519943295),#94);
      #94=(NAMED_UNIT(*) PLANE_ANGLE_UNIT() SI_UNIT($,.RADIAN.));
      #80=CARTESIAN_POINT('',(1.,0.,0.)); #81=AXIS2_PLACEMENT_3D('',#80,$,$);
      #1=PCURVE('',#2,#3); #3=DEFINITIONAL_REPRESENTATION('',(#4),$); ${instances}`),
  );
  return interp.curve(new Ref(1));
}

/**
 * Adding 0 turns -0 into 0, which `toEqual` would tell apart.
 */
const round = (value: number): number => Math.round(value * 1e6) / 1e6 + 0;
const rounded = (point: Point) => point.map(round);

test('a curve on a surface is read in the units of its parameters', () => {
  const line = (point: string, direction: string) =>
    `#4=LINE('',#5,#6); #5=CARTESIAN_POINT('',(${point})); #6=VECTOR('',#7,1.); #7=DIRECTION('',(${direction}));`;
  const around = curveIn(`#2=CYLINDRICAL_SURFACE('',#81,2.); ${line('0.,3.', '-1.,0.')}`);
  // On a cylinder u is an angle and v a height, so v = 3 is a circle at z = 30. Running towards
  // smaller u turns its axis to -z.
  expect(around).toMatchObject({ kind: 'circle', origin: [10, 0, 30], radius: 20 });
  expect(around.kind === 'circle' && rounded(around.z)).toEqual([0, 0, -1]);
  const along = curveIn(`#2=CYLINDRICAL_SURFACE('',#81,2.); ${line('90.,0.', '0.,1.')}`);
  // 90 in u is a quarter turn: 10 comes from the frame and 20 from the radius.
  expect(along.kind === 'line' && rounded(along.origin)).toEqual([10, 20, 0]);
  // Cones are measured along their axis in files.
  const ring = curveIn(`#2=CONICAL_SURFACE('',#81,1.,45.); ${line('0.,2.', '1.,0.')}`);
  // At height 2 a cone of 45° has grown from radius 1 to 3, hence 30 at z = 20.
  expect(ring.kind === 'circle' && rounded([ring.radius, ring.origin[2], 0])).toEqual([30, 20, 0]);
  const rim = curveIn(`#2=PLANE('',#81); #4=CIRCLE('',#5,0.5);
    #5=AXIS2_PLACEMENT_2D('',#6,$); #6=CARTESIAN_POINT('',(2.,1.));`);
  expect(rim).toMatchObject({ kind: 'circle', origin: [30, 10, 0], radius: 5 });
  const spiral = curveIn(`#2=CYLINDRICAL_SURFACE('',#81,2.);
    #4=POLYLINE('',(#5,#6)); #5=CARTESIAN_POINT('',(0.,0.)); #6=CARTESIAN_POINT('',(180.,4.));`);
  // Unrolled, half a turn at radius 20 with a climb of 40 is the diagonal of a rectangle.
  const climb = Math.hypot(20 * Math.PI, 40);
  expect(_curveShape(spiral)!.length).toBeCloseTo(climb, 6);
  // This second `#3` has to win over the one in the common text, which lists `#4`.
  const empty = "#2=PLANE('',#81); #3=DEFINITIONAL_REPRESENTATION('',(),$);";
  expect(() => curveIn(empty)).toThrow('#1: the PCURVE holds no curve');
  const backwards = `#2=PLANE('',#81); #5=CARTESIAN_POINT('',(0.,0.));
    #4=B_SPLINE_CURVE_WITH_KNOTS('',1,(#5,#5),.U.,.F.,.F.,(2,2),(9.,4.),.U.);`;
  expect(() => curveIn(backwards)).toThrow('the knots of a B-spline decrease');
});

test('a curve beside another is exact where it can be', () => {
  const up = [0, 0, 1] as const;
  const line = { kind: 'line', origin: [0, 0, 0], direction: [2, 0, 0] } as const;
  // The curve moves along tangent × reference: x × z is -y. The length of the direction doesn't
  // count.
  expect(_offsetCurve(line, 3, up, 7)).toEqual({ ...line, origin: [0, -3, 0] });
  expect(() => _offsetCurve(line, 3, [1, 0, 0], 7)).toThrow(
    "#7: the offset curve's reference direction runs along its line",
  );
  const circle = { kind: 'circle', origin: [0, 0, 0], z: up, x: [1, 0, 0], radius: 5 } as const;
  expect(_offsetCurve(circle, 2, up, 7)).toEqual({ ...circle, radius: 7 });
  expect(_offsetCurve(circle, 2, [0, 0, -1], 7)).toEqual({ ...circle, radius: 3 });
  // An offset of -7 leads past the centre of a circle of radius 5. The result is no circle record,
  // but has the length of one of radius 2.
  const beyond = _offsetCurve(circle, -7, up, 7);
  expect(beyond.kind).toBe('bspline');
  expect(_curveShape(beyond)!.length).toBeCloseTo(4 * Math.PI, 5);
  const parabola = { kind: 'parabola', origin: [0, 0, 0], z: up, x: [1, 0, 0], focal: 1 } as const;
  expect(() => _offsetCurve(parabola, 1, up, 'entity D5')).toThrow(
    'an offset of a parabola (entity D5)',
  );
});

test('a closed spline that is trimmed across its start keeps the piece that is meant', () => {
  // A unit square that starts and ends at the origin. Its parameter runs from 0 to 4, one for each
  // side, so lengths can be read off the parameters.
  const basis = {
    kind: 'bspline',
    degree: 1,
    poles: [
      [0, 0, 0],
      [1, 0, 0],
      [1, 1, 0],
      [0, 1, 0],
      [0, 0, 0],
    ],
    knots: _defaultKnots(5, 1, 'quasi-uniform'),
    weights: null,
  } as const;
  const piece = (from: number, to: number, sense: boolean) => {
    const shape = _trimmedEdge(basis, [{ param: from }, { param: to }], sense)!;
    return [shape.length, ...shape.start.toArray().slice(0, 2)].map(round);
  };
  expect(piece(0.5, 1.5, true)).toEqual([1, 0.5, 0]);
  expect(piece(1.5, 0.5, false)).toEqual([1, 1, 0.5]);
  // Leads over the start: half of the last side, from (0, 0.5) down, and half of the first.
  expect(piece(3.5, 0.5, true)).toEqual([1, 0, 0.5]);
  expect(piece(0.5, 3.5, false)).toEqual([1, 0.5, 0]);
  expect(_trimmedEdge(basis, [{ param: 1 }, { param: 1 }], true)).toBeNull();
});
