/*
 * Carries a body through an affine map and gives the plan for building its image. planImage maps
 * points, curves and surfaces one by one, while loops and shells go on referring to them by index.
 * imageOfCurve and imageOfSurface try to keep a simple kind first and otherwise turn to a NURBS
 * form, of which only the poles move. Edges in u and v are left out of the plan, except on planes
 * that become NURBS.
 */
import type { Circle, Curve, Ellipse } from '../curves/data.ts';
import { nurbsFormOf } from '../curves/nurbs-form.ts';
import { determinantOf, movePoint, moveVector, type Matrix } from '../placements.ts';
import { notSupported } from '../runtime/failures.ts';
import type { Surface } from '../surfaces/data.ts';
import { nurbsSurfaceOf } from '../surfaces/nurbs-form.ts';
import { add, cross, dot, norm, scaled, unit, type Vector } from '../vectors.ts';
import { uvBoxOf } from './boxes.ts';
import type { BodyPlan } from './build.ts';
import type { BodyData, FaceData } from './data.ts';

export interface ImageOptions {
  /** Whether planes and lines become NURBS as well. */
  readonly everything?: boolean;
}

/**
 * A body under any affine map. What has an image of a simple kind gets it: planes always, cylinders and cones when they
 * stay round. Everything else becomes its NURBS form with mapped poles, which is exact. Items keep their numbers.
 */
export function planImage(
  data: BodyData,
  matrix: Matrix,
  { everything = false }: ImageOptions = {},
): BodyPlan {
  // Numbers survive this filter only if the edges without a curve stand at the end of the list.
  // The test against edges.length below relies on the same order. A loop made of such edges alone
  // ends up empty and is dropped.
  const edges = data.edges.filter(({ curve }) => curve); // those without length are found again
  // A mirroring map reverses the cross product of a surface's u and v directions relative to the
  // body's outside, so each face's natural flag is flipped below.
  const isMirrored = determinantOf(matrix) < 0;
  return {
    vertices: data.vertices.map((vertex) => ({
      ...vertex,
      point: movePoint(matrix, vertex.point),
    })),
    edges: edges.map((edge) => ({ ...edge, curve: imageOfCurve(edge.curve!, matrix, everything) })),
    faces: data.faces.map((face) => ({
      surface: imageOfSurface(face, matrix, everything),
      tolerance: face.tolerance,
      loops: face.loops
        .map((loop) =>
          loop
            .filter(({ edge }) => edge < edges.length)
            .map(({ edge, forward, uv }) =>
              // On a flat surface the edge in u and v has the same form, and so the same parameter.
              everything && face.surface.kind === 'plane'
                ? { edge, forward, uv: nurbsFormOf(uv) }
                : { edge, forward },
            ),
        )
        .filter((loop) => loop.length > 0),
    })),
    shells: data.shells.map((shell) => ({
      ...shell,
      faces: shell.faces.map(({ face, natural }) => ({ face, natural: natural !== isMirrored })),
    })),
  };
}

/** Lines, circles and ellipses keep their kind, unless `everything` becomes NURBS. */
export function imageOfCurve(curve: Curve, matrix: Matrix, everything = false): Curve {
  // The direction is made a unit vector again, so its stretch moves into the range: at twice the
  // size, 0 to 5 becomes 0 to 10.
  if (curve.kind === 'line' && !everything) {
    const direction = moveVector(matrix, curve.direction);
    const stretch = norm(direction);
    return {
      ...curve,
      origin: movePoint(matrix, curve.origin),
      direction: unit(direction),
      from: curve.from * stretch,
      to: curve.to * stretch,
    };
  }
  if ((curve.kind === 'circle' || curve.kind === 'ellipse') && !everything) {
    return imageOfEllipse(curve, matrix);
  }
  const form = nurbsFormOf(curve);
  // Each point of the curve is a weighted mean of the poles, and affine maps keep such means.
  // Weights, knots and parameters therefore stay valid.
  return { ...form, poles: form.poles.map((pole) => movePoint(matrix, pole)) };
}

/** The images of two half axes are no axes any more, but the ellipse through them has some. */
function imageOfEllipse(curve: Circle | Ellipse, matrix: Matrix): Curve {
  const [alongX, alongY] =
    curve.kind === 'circle' ? [curve.radius, curve.radius] : [curve.major, curve.minor];
  // The image is centre + a cos t + b sin t, with a and b as the mapped half axes.
  const a = moveVector(matrix, scaled(curve.x, alongX));
  const b = moveVector(matrix, scaled(curve.y, alongY));
  const centre = movePoint(matrix, curve.centre);
  const { from, to } = curve;
  // Here t still starts at a and runs towards b, so the range can stay. A mirror is carried by the
  // direction of y.
  if (isSameLength(a, b) && isSquare(a, b)) {
    return { kind: 'circle', centre, x: unit(a), y: unit(b), radius: norm(a), from, to };
  }
  // This is the t at which the image lies farthest from its centre. For a = (1, 0, 0) and b = (1,
  // 1, 0), atan2(2, -1) / 2 is about 1.017, and the half axes become about 1.618 and 0.618 long.
  const turn = Math.atan2(2 * dot(a, b), dot(a, a) - dot(b, b)) / 2;
  const major = add(scaled(a, Math.cos(turn)), scaled(b, Math.sin(turn)));
  const minor = add(scaled(a, -Math.sin(turn)), scaled(b, Math.cos(turn)));
  // The new parameter counts from the long axis, which the old one reached at turn, so both ends
  // move back by that much.
  return {
    kind: 'ellipse',
    centre,
    x: unit(major),
    y: unit(minor),
    major: norm(major),
    minor: norm(minor),
    from: from - turn,
    to: to - turn,
  };
}

/**
 * Both tolerances are relative, so the size of the body doesn't sway the decision.
 */
const isSameLength = (a: Vector, b: Vector) => Math.abs(norm(a) - norm(b)) <= 1e-12 * norm(a);
const isSquare = (a: Vector, b: Vector) => Math.abs(dot(a, b)) <= 1e-12 * norm(a) * norm(b);

function imageOfSurface(face: FaceData, matrix: Matrix, everything: boolean): Surface {
  const { surface } = face;
  if (surface.kind === 'plane' && !everything) {
    const { origin, x, y } = surface.frame;
    const alongX = unit(moveVector(matrix, x));
    // The images of x and y may be neither square nor equally long. Only x keeps its direction; z
    // is taken as the normal of both, and y is rebuilt from z and x.
    const z: Vector = unit(cross(alongX, moveVector(matrix, y)));
    return {
      ...surface,
      frame: { origin: movePoint(matrix, origin), x: alongX, y: cross(z, alongX), z },
    };
  }
  if ((surface.kind === 'cylinder' || surface.kind === 'cone') && !everything) {
    const { frame, radius } = surface;
    const [x, y, z] = [frame.x, frame.y, frame.z].map((axis) => moveVector(matrix, axis));
    // The section must stay round and the axis upright on it. A stretch along the axis alone
    // passes, while a shear or an uneven stretch across it falls through to the NURBS form.
    if (isSameLength(x!, y!) && isSquare(x!, y!) && isSquare(y!, z!) && isSquare(z!, x!)) {
      const image = {
        ...surface,
        frame: { origin: movePoint(matrix, frame.origin), x: unit(x!), y: unit(y!), z: unit(z!) },
        radius: radius * norm(x!),
      };
      if (image.kind === 'cylinder') return image;
      // The slope is radius gained per height, and the two may stretch differently. A half angle
      // of 45 degrees, doubled in height only, gets slope 0.5 and so about 26.6 degrees.
      const slope = (Math.tan(image.halfAngle) * norm(x!)) / norm(z!);
      return { ...image, halfAngle: Math.atan(slope) };
    }
  }
  // A NURBS form needs a bounded range, and planes, cylinders and cones go on without end, so
  // theirs comes from the face.
  const { u, v } = surface.kind === 'bspline' ? surface : uvBoxOf(face);
  const form = nurbsSurfaceOf({ ...surface, u, v });
  // Without an exact form nothing is approximated: the error ends the whole plan.
  if (!form) {
    throw notSupported(
      'a surface at a distance from another',
      'scale the body by the same factor along all axes',
    );
  }
  return {
    kind: 'bspline',
    degreeU: form.u_degree,
    degreeV: form.v_degree,
    knotsU: form.u_knots,
    knotsV: form.v_knots,
    poles: form.poles.map((pole) => movePoint(matrix, pole)),
    weights: form.weights,
    periodicU: false,
    periodicV: false,
    u,
    v,
  };
}
