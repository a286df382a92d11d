import { regionOf } from '../../bodies/uv-region.ts';
import type { BodyData, CoEdge, FaceData } from '../../bodies/data.ts';
import { bendAt, usesOf } from '../../bodies/edge-angles.ts';
import type { BsplineCurve } from '../../curves/data.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { notSupported } from '../../runtime/failures.ts';
import type { Range, Surface } from '../../surfaces/data.ts';
import { add, combine, cross, dot, scaled, subtract, type Vector } from '../../vectors.ts';

/** How a round runs across its edge, from one face to the other. */
export interface RoundForm {
  /** 1 for a round that leaves the faces tangentially, 2 for one that also begins with their curvature. */
  readonly continuity: number;
  /** 1 passes the edge as far off as an arc does; more comes closer to it. */
  readonly fullness: number;
  /** How much farther from corners the rounds end than they have to. */
  readonly setback: number;
}

/** A round with another section. */
export interface Reformed {
  readonly surface: Surface;
  /** Which of u and v runs from one border to the other. */
  readonly across: 0 | 1;
  readonly range: Range;
}

/** The surface that another section leaves on the way of the old one, with the same u and v at the borders. */
export function reformed(data: BodyData, face: FaceData, form: RoundForm): Reformed {
  const { surface } = face;
  if (surface.kind !== 'cylinder' && surface.kind !== 'torus') {
    throw notSupported(
      'only rounds of one radius along lines and arcs have another form than the usual one',
      'leave continuity, fullness and setback out for the others',
    );
  }
  const { box } = regionOf(face);
  if (form.continuity === 1 && form.fullness === 1) {
    const isCylinder = surface.kind === 'cylinder';
    return { surface, across: isCylinder ? 0 : 1, range: isCylinder ? box.u : box.v };
  }
  const { origin, x, y, z } = surface.frame;
  if (surface.kind === 'cylinder') {
    const arc = { centre: origin, radius: surface.radius, x, y, range: box.u };
    const curve = sectionOf(arc, bendsBeside(data, face, 0, box.u), form);
    const swept: Surface = { kind: 'extrusion', curve, direction: z, u: box.u, v: surface.v };
    return { surface: swept, across: 0, range: box.u };
  }
  const centre = add(origin, scaled(x, surface.major));
  const arc = { centre, radius: surface.minor, x, y: z, range: box.v };
  const curve = sectionOf(arc, bendsBeside(data, face, 1, box.v), form);
  const axis = cross(x, y);
  const turned: Surface = { kind: 'revolution', curve, origin, axis, u: surface.u, v: box.v };
  return { surface: turned, across: 1, range: box.v };
}

interface Arc {
  readonly centre: Vector;
  readonly radius: number;
  readonly x: Vector;
  readonly y: Vector;
  readonly range: Range;
}

/** A curve that leaves both ends of an arc as the arc does, with the same parameters there. */
function sectionOf(
  { centre, radius, x, y, range: [from, to] }: Arc,
  bends: readonly number[],
  { continuity, fullness }: RoundForm,
): BsplineCurve {
  const outwardAt = (angle: number) => combine([0, 0, 0], Math.cos(angle), x, Math.sin(angle), y);
  const cosine = Math.cos((to - from) / 2);
  const corner = add(centre, scaled(outwardAt((from + to) / 2), radius / cosine));
  const ends = [from, to].map((angle) => add(centre, scaled(outwardAt(angle), radius)));
  if (continuity === 1) {
    return bezier([ends[0]!, corner, ends[1]!], [1, cosine * fullness, 1], from, to);
  }
  // With this share of the way to the corner, the middle lies where that of the arc does.
  const usual = (16 * cosine) / (25 * (1 + cosine));
  if (usual * fullness > 0.5) {
    throw notSupported(
      'so full a round does not begin with the curvature of its faces',
      `take a fullness of at most ${Math.floor(50 / usual) / 100}`,
    );
  }
  const [start, end] = [from, to].map((angle, at) => {
    const point = ends[at]!;
    const step = scaled(subtract(corner, point), usual * fullness);
    const aside = scaled(outwardAt(angle), (-5 / 4) * bends[at]! * dot(step, step));
    return [point, add(point, step), add(add(point, scaled(step, 2)), aside)];
  }) as [Vector[], Vector[]];
  return bezier([...start, ...end.toReversed()], null, from, to);
}

export const bezier = (
  poles: readonly Vector[],
  weights: readonly number[] | null,
  from: number,
  to: number,
): BsplineCurve => ({
  kind: 'bspline',
  degree: poles.length - 1,
  knots: [...poles.map(() => from), ...poles.map(() => to)],
  poles,
  weights,
  periodic: false,
  from,
  to,
});

/** How much the faces at both borders bend across these: positive where they bend to the side that the round bends to. */
function bendsBeside(
  data: BodyData,
  round: FaceData,
  across: 0 | 1,
  borders: Range,
): readonly number[] {
  return borders.map((border) => {
    const own = round.loops.flat().find((use) => runsAlong(use, across, border));
    if (!own) return 0;
    const { curve } = data.edges[own.edge]!;
    const sides = usesOf(data)[own.edge]!;
    const other = sides.find(({ face }) => face !== round);
    if (!curve || !other) return 0;
    const middle = (curve.from + curve.to) / 2;
    const side = sides.find(({ face }) => face === round)!;
    return bendAt(other, curve, middle) * Math.sign(bendAt(side, curve, middle));
  });
}

/** Whether an edge keeps one u, or one v, on a face. */
export const runsAlong = ({ uv }: CoEdge, axis: 0 | 1, at: number): boolean =>
  [uv.from, uv.to].every((t) => Math.abs(pointOn(uv, t)[axis] - at) <= 1e-7);
