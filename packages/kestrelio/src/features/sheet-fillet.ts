import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { _isolated } from '../guard/guard.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import '../sheets/edits.ts';
import { Shell } from '../bodies/shell.ts';
import { _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { _isPositive } from '../values/checks.ts';
import { _reprValue, _typeName } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { _FACE_ANGLE } from './loft-ends.ts';
import { stitch } from './stitch.ts';

/** 1 for the side that a face looks to, −1 for the other. */
export type FaceSide = 1 | -1;

export interface SurfaceFilletOptions {
  /** The side of each face on which the round lies: by default where each face sees the other. */
  sides?: readonly [FaceSide, FaceSide] | null;
  /** Whether both faces are cut back to the round and sewn to it. */
  trim?: boolean;
  /** How far the round's long edges may lie off the faces. */
  tolerance?: number | null;
}
declareOptions<SurfaceFilletOptions>('surfaceFillet', 3, ['sides', 'trim', 'tolerance']);

/**
 * The round between two faces, as a ball leaves it that rolls along both. They need not touch. With `trim`, one sheet of
 * both faces and the round.
 */
export function surfaceFillet(
  a: Face | Shell,
  b: Face | Shell,
  radius: number,
  options?: SurfaceFilletOptions | null,
): Shell {
  _opts('surfaceFillet', options, arguments.length);
  if (!_isPositive(radius)) {
    throw new RangeError(`surfaceFillet: the radius must be positive, got ${_reprValue(radius)}`);
  }
  return scope(() => {
    const faces = [_oneFace(a, 'the first surface'), _oneFace(b, 'the second surface')] as const;
    const sides = options?.sides ?? facingSides(...faces);
    if (!(sides.length === 2 && sides.every((side) => Math.abs(side) === 1))) {
      throw new RangeError(
        `surfaceFillet: sides are 1 or -1 for each face, got ${JSON.stringify(sides)}`,
      );
    }
    const blend = roundBetween(faces, radius, sides);
    if (!options?.trim) return blend;
    const size = Math.max(...faces.map((face) => face.bbox().diagonal));
    return _trimmedFillet(...faces, blend, options.tolerance ?? Math.max(1e-6 * size, 1e-6));
  });
}

/** The face that a surface stands for. */
export function _oneFace(surface: unknown, name: string): Face {
  if (surface instanceof Face) return surface;
  if (!(surface instanceof Shell)) {
    throw new TypeError(
      `surfaceFillet takes faces (or sheets of one face), not a ${_typeName(surface)}`,
    );
  }
  const faces = surface.faces();
  if (faces.length === 1) return faces[0]!;
  throw new RangeError(
    `surfaceFillet: ${name} is a sheet of ${faces.length} faces; pass one of them`,
  );
}

const facingSides = (a: Face, b: Face): [FaceSide, FaceSide] => [sideOf(a, b), sideOf(b, a)];

/**
 * The side of a face that another one's middle lies on. Faces of parts and those that close around something have an
 * outside, so there any place on it decides: the middle of a plate may lie within the pin that stands on it.
 */
function sideOf(face: Face, other: Face): FaceSide {
  const heightOf = (point: Vector) => {
    const [u, v] = face._uv(point);
    return point.sub(k.face_point_at_uv(face._f, u, v)).dot(face.normalAt(point));
  };
  if (heightOf(other.interiorPoint()) >= 0) return 1;
  const closesAround = face.edges({ seams: true }).length > face.edges().length;
  if (!(face.owner instanceof Part || closesAround)) return -1;
  const least = 1e-6 * other.bbox().diagonal;
  const border = other
    .edges()
    .flatMap((edge) => [0, 0.25, 0.5, 0.75].map((at) => edge.pointAt(at)));
  return border.some((point) => heightOf(point) > least) ? 1 : -1;
}

function roundBetween(
  faces: readonly [Face, Face],
  radius: number,
  sides: readonly [FaceSide, FaceSide],
): Shell {
  const hint =
    'a ball of that radius must touch both faces: use another radius, or tell with sides on which side of each face it lies';
  const [a, b] = faces.map((face) => face.toShell()) as [Shell, Shell];
  const body = _isolated(
    'surfaceFillet',
    () =>
      kernelCall(
        'surfaceFillet',
        () => ext.surface_fillet(faces[0]._f, faces[1]._f, radius, ...sides),
        hint,
      ),
    () => ({
      op: 'surface_fillet',
      bodies: [a, b].map(({ _brep }) => _bodyBytes(_brep)),
      tags: [a, b].map(({ _brep }) => _carried(_brep)),
      radius,
      sides,
    }),
    hint,
  );
  return Shell._wrap(body);
}

const ADVICE =
  'the blend could not be sewn to the faces cut back; join them with stitch(..., { tolerance })';

/** Both faces cut back to the long edges of the round between them, and sewn to it. */
export function _trimmedFillet(a: Face, b: Face, blend: Shell, tolerance: number): Shell {
  const rails = [_railOn(blend, a, tolerance), _railOn(blend, b, tolerance)] as const;
  const [railA, railB] = rails;
  if (!railA || !railB || railA._e === railB._e) {
    throw new ModelingError(
      "surfaceFillet: the blend's long edges do not lie on the faces; trim them yourself",
    );
  }
  const sheets = [
    cutBack(a, railA, railB, tolerance),
    cutBack(b, railB, railA, tolerance),
  ] as const;
  const sewn = stitch(sheets[0], blend, sheets[1]);
  // The rails are sewn, and the blend's short ends come in their place. A round that closes has none.
  const ends = railA.isClosed ? 2 : 0;
  const expected = freeEdges(sheets[0]) + freeEdges(sheets[1]) - ends;
  if (!(sewn instanceof Part) && freeEdges(sewn) === expected) return sewn;
  throw new ModelingError(`surfaceFillet: ${ADVICE}`);
}

const freeEdges = (sheet: Shell): number =>
  sheet.edges().filter((edge) => edge.faces().length === 1).length;

/** The blend's edge that runs on the surface of a face, or null. */
export function _railOn(blend: Shell, face: Face, tolerance: number): Edge | null {
  const surface = face._surface();
  const gaps = blend.edges().map((edge) => ({
    edge,
    gap: Math.max(
      ...[0, 0.25, 0.5, 0.75, 1].map(
        (share) => k.surface_closest_point(surface, edge.pointAt(share).toArray())[2],
      ),
    ),
  }));
  const least = Math.min(...gaps.map(({ gap }) => gap));
  return least <= tolerance ? gaps.find(({ gap }) => gap === least)!.edge : null;
}

/** The face as a sheet, without what lies on the blend's side of its rail. */
function cutBack(face: Face, rail: Edge, other: Edge, tolerance: number): Shell {
  const middle = rail.pointAt(0.5);
  const normal = face.normalAt(middle);
  const across = other.pointAt(0.5).sub(middle);
  const towards = across.sub(normal.mul(across.dot(normal)));
  if (towards.length === 0) {
    throw new ModelingError(
      'surfaceFillet: the blend leaves a face along its normal; trim the faces yourself',
    );
  }
  const sheet = face.toShell();
  const beyond = Math.max(0.001 * sheet.bbox().diagonal, 10 * tolerance);
  try {
    return sheet.trim(rail, middle.sub(towards.normalized().mul(beyond)));
  } catch (error) {
    if (!(error instanceof ModelingError || error instanceof RangeError)) throw error;
    throw new ModelingError(
      `surfaceFillet: the blend does not cut a face back (its long edges must run across both faces, from border to border): ${error.message}`,
      { cause: error },
    );
  }
}

/** A smooth sheet from a border edge of one sheet to that of another, which goes on from both. */
export function blend(a: Edge, b: Edge): Shell {
  return scope(() => {
    const faces = [_freeFace(a, 'the first edge'), _freeFace(b, 'the second edge')];
    const curves = [a, turnedLike(b, a)].map((edge) => edge._copyCurve());
    const hint = 'the edges must not touch, nor lie behind the faces that they end';
    const [sheet, ...misses] = _freed(curves, () => {
      const [brep, startMiss, endMiss] = kernelCall(
        'blend',
        () => ext.skin(curves, [1, 1], 3, [], [], false, false, faces[0]!._f, faces[1]!._f),
        hint,
      );
      return [Shell._wrap(brep), startMiss, endMiss];
    });
    if (misses.every((miss) => miss <= _FACE_ANGLE)) return sheet;
    throw new ModelingError(`blend: the sheet does not continue both faces smoothly; ${hint}`);
  });
}

/** The face that ends at a border edge of a sheet. */
export function _freeFace(edge: unknown, name: string): Face {
  if (!(edge instanceof Edge)) {
    throw new TypeError(`blend takes edges of sheets, not a ${_typeName(edge)}`);
  }
  const [face, ...others] = edge.faces();
  if (!face) {
    throw new TypeError(
      `blend: ${name} is a curve, not an edge of a sheet; make a sheet with it first (extrude, ruled)`,
    );
  }
  if (others.length === 0 && !(edge._owner instanceof Part)) return face;
  throw new RangeError(
    `blend: ${name} lies between two faces; take an edge on a sheet's border (used by one face)`,
  );
}

/** The edge turned round if it runs against another one. */
function turnedLike(edge: Edge, other: Edge): Edge {
  const apart = (shares: readonly number[]) =>
    [0, 0.25, 0.75, 1].reduce(
      (sum, share, at) => sum + other.pointAt(share).distanceTo(edge.pointAt(shares[at])),
      0,
    );
  return apart([0, 0.25, 0.75, 1]) > apart([1, 0.75, 0.25, 0]) ? edge.reversed() : edge;
}
