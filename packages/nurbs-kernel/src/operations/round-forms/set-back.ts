/*
 * Widens the holes left where rounds meet in a corner. For each hole it works out how far the
 * section ending each round has to slide back into its own face, slides those sections in 3D and
 * in uv, and then cuts the adjoining borders vertex by vertex, with a new curve bridging each gap.
 * Changes collect in a draft, while the original data stays untouched and keeps answering which
 * edges met at which vertex. The finished draft is built into a new body in one go.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../../bodies/body.ts';
import { buildBody } from '../../bodies/build.ts';
import type { BodyData } from '../../bodies/data.ts';
import { usesOf } from '../../bodies/edge-angles.ts';
import type { BodyPlan, CoEdgePlan } from '../../bodies/text/write-shape.ts';
import { regionOf } from '../../bodies/uv-region.ts';
import { closestOnCurve } from '../../curves/closest.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { identity, type Matrix, movedCurve, movePoint, turnAround } from '../../placements.ts';
import { notSupported } from '../../runtime/failures.ts';
import type { Surface } from '../../surfaces/data.ts';
import { cross, dot, norm, scaled, subtract, type Vector } from '../../vectors.ts';
import { holesIn } from './corners.ts';
import { bezier } from './sections.ts';

/**
 * The sheet, which it takes over, with larger holes where three rounds or more met in a corner: the rounds end farther
 * away from it, and a curve on each face between two of them leads from one to the other.
 */
export function setBack(oc: OpenCascadeInstance, sheet: Body, distance: number): Body {
  try {
    const { data, tags, faceAttributes } = sheet;
    const draft = draftOf(data);
    for (const hole of holesIn(data)) {
      const ends = hole.map((edge) => endOf(data, edge, distance));
      // A hole with fewer than three sections, or with a section on a surface that has no known
      // way along it, stays as it is.
      if (ends.length < 3 || !ends.every((end) => end !== null)) continue;
      for (const end of ends) moveSection(draft, end);
      const corners = hole.flatMap((edge) => [data.edges[edge]!.start, data.edges[edge]!.end]);
      // Neighbouring sections share their vertices, so three edges list six ends but only three
      // corners. Cutting one twice would split it twice.
      for (const corner of new Set(corners)) cutCorner(data, draft, corner, ends);
    }
    // Joints are appended behind the old edges, so the old tags keep their places and the new
    // edges get empty lists.
    const added = draft.edges.slice(tags.edges.length).map(() => []);
    return buildBody(oc, draft, {
      tags: { faces: tags.faces, edges: [...tags.edges, ...added] },
      attributes: faceAttributes,
    });
  } finally {
    // Also runs when a corner is refused, so the caller must not use the sheet after a failure
    // either.
    sheet.release();
  }
}

/** A plan that is changed in place. */
interface Draft extends BodyPlan {
  readonly vertices: BodyPlan['vertices'][number][];
  readonly edges: BodyPlan['edges'][number][];
  readonly faces: { surface: Surface; tolerance: number; loops: CoEdgePlan[][] }[];
}

/**
 * Arrays and loops are copied, but the edge uses in them are still those of the body. Replace such
 * entries, never alter them.
 */
const draftOf = ({ vertices, edges, faces, shells }: BodyData): Draft => ({
  vertices: [...vertices],
  edges: edges.map(({ curve, start, end, tolerance }) => ({ curve, start, end, tolerance })),
  faces: faces.map(({ surface, tolerance, loops }) => ({
    surface,
    tolerance,
    loops: loops.map((loop) => [...loop]),
  })),
  shells,
});

/** Where a round ends at a corner, and how that end moves away from it. */
interface RoundEnd {
  readonly edge: number;
  readonly face: number;
  readonly move: Matrix;
  readonly moveInUv: Matrix;
}

function endOf(data: BodyData, edge: number, distance: number): RoundEnd | null {
  const { face, use } = usesOf(data)[edge]![0]!;
  const way = wayOf(face.surface);
  if (!way) return null;
  const place = pointOn(use.uv, use.uv.from)[way.axis];
  const [low, high] = regionOf(face).box[way.axis === 0 ? 'u' : 'v'];
  // The section has to move into the face, away from the nearer end of its range. With a range of
  // 0 to 20, a section at 0 moves up and one at 20 moves down.
  const sign = place - low < high - place ? 1 : -1;
  // Turns a length into a parameter step. On a torus, a distance of 2 at a point 10 from the axis
  // gives 0.2 radians; points of the section farther out travel more than 2.
  const step = (sign * distance) / way.speed(pointOn(data.edges[edge]!.curve!, use.uv.from));
  // The first two rows of a matrix stored by rows: the fourth place shifts u, the eighth shifts v.
  const shift = way.axis === 0 ? [1, 0, 0, step, 0, 1, 0, 0] : [1, 0, 0, 0, 0, 1, 0, step];
  return {
    edge,
    face: data.faces.indexOf(face),
    move: way.by(step),
    moveInUv: [...shift, 0, 0, 1, 0, 0, 0, 0, 1],
  };
}

/** How a round runs on: along u or v, how fast at a point, and what moves a section of it. */
function wayOf(surface: Surface) {
  const shifted = (by: Vector): Matrix => identity.with(3, by[0]).with(7, by[1]).with(11, by[2]);
  switch (surface.kind) {
    case 'cylinder':
    case 'extrusion': {
      const along = surface.kind === 'cylinder' ? surface.frame.z : surface.direction;
      return {
        axis: 1,
        speed: () => 1,
        by: (step: number) => shifted(scaled(along, step)),
      } as const;
    }
    case 'torus':
    case 'revolution': {
      // The cross product makes a positive turn lead from x to y, as growing u does, even where z
      // points the other way.
      const { origin, axis } =
        surface.kind === 'torus'
          ? { origin: surface.frame.origin, axis: cross(surface.frame.x, surface.frame.y) }
          : surface;
      // The distance from the axis, which is the length covered per radian. Taking off the part
      // along the axis needs an axis of length 1.
      const speed = (point: Vector) => {
        const away = subtract(point, origin);
        return norm(subtract(away, scaled(axis, dot(away, axis))));
      };
      return { axis: 0, speed, by: (step: number) => turnAround(origin, axis, step) } as const;
    }
    default:
      return null;
  }
}

/**
 * Moves the edge and its uv curve by matching amounts. Their parameters stay the same, so both
 * still describe the same points.
 */
function moveSection({ edges, faces }: Draft, { edge, face, move, moveInUv }: RoundEnd): void {
  edges[edge] = { ...edges[edge]!, curve: movedCurve(edges[edge]!.curve!, move) };
  for (const loop of faces[face]!.loops) {
    const at = loop.findIndex((use) => use.edge === edge);
    if (at >= 0) loop[at] = { ...loop[at]!, uv: movedCurve(loop[at]!.uv!, moveInUv) };
  }
}

/** Ends the borders of two rounds before the corner where they met, and joins them by a curve on the face between. */
function cutCorner(data: BodyData, draft: Draft, corner: number, ends: readonly RoundEnd[]): void {
  const { vertices, edges, faces } = draft;
  // Asks the original data, since the draft may already have given this edge another vertex at its
  // other corner.
  const isAt = (edge: number) => [data.edges[edge]!.start, data.edges[edge]!.end].includes(corner);
  const point = data.vertices[corner]!.point;
  const [one, other] = ends
    .filter(({ edge }) => isAt(edge))
    .map((end) => {
      const around = data.faces[end.face]!.loops.flat().map(({ edge }) => edge);
      // The border is the other edge of the round's face that ends at this corner.
      const border = around.find((edge) => edge !== end.edge && isAt(edge))!;
      return { ...end, border, point: movePoint(end.move, point) };
    });
  const facesAlong = (edge: number) => usesOf(data)[edge]!.map(({ face }) => face);
  const between =
    one && other && facesAlong(one.border).find((face) => facesAlong(other.border).includes(face));
  // The joint gets no uv curve, and its three poles lie in one plane with the borders, so it fits
  // only a flat face.
  if (!one || !other || between?.surface.kind !== 'plane') {
    throw notSupported('only corners between flat faces are set back', 'leave setback out');
  }
  // The old vertex moves to the end of the first round, and a new one serves the second. Only the
  // second round's section and border need new vertex numbers.
  const added = vertices.push({ ...vertices[corner]!, point: other.point }) - 1;
  vertices[corner] = { ...vertices[corner]!, point: one.point };
  for (const edge of [other.edge, other.border]) {
    const { start, end } = edges[edge]!;
    const isStart = data.edges[edge]!.start === corner;
    edges[edge] = { ...edges[edge]!, start: isStart ? added : start, end: isStart ? end : added };
  }
  for (const { border, point: end } of [one, other]) shorten(data, draft, border, corner, end);
  // The old corner is the middle pole, so the curve leaves each end heading for it and runs on
  // smoothly from straight borders. Halfway it passes a quarter of one end, half of the corner and
  // a quarter of the other.
  const curve = bezier([one.point, point, other.point], null, 0, 1);
  const joint = edges.push({ curve, start: corner, end: added, tolerance: 1e-7 }) - 1;
  for (const loop of faces[data.faces.indexOf(between)]!.loops) {
    // Finds where the two borders follow each other, in either order. The remainder lets the last
    // edge of a loop be followed by the first.
    const at = loop.findIndex(({ edge }, place) => {
      const next = loop[(place + 1) % loop.length]!.edge;
      return [edge, next].includes(one.border) && [edge, next].includes(other.border);
    });
    // The joint runs from the first border to the second, so it is used forward only where the
    // loop comes from the first.
    if (at >= 0) loop.splice(at + 1, 0, { edge: joint, forward: loop[at]!.edge === one.border });
  }
}

/** Lets a border end at a point instead of a corner. */
function shorten(
  data: BodyData,
  { edges, faces }: Draft,
  edge: number,
  corner: number,
  end: Vector,
): void {
  const { curve: whole, start } = data.edges[edge]!;
  const { curve, ...rest } = edges[edge]!;
  // Works on the draft's curve, which may already be cut at its other end: a border from 0 to 10
  // cut to 2 to 10 and then at 7 keeps 2 to 7.
  const { t } = closestOnCurve(curve!, end);
  const range = start === corner ? { from: t, to: curve!.to } : { from: curve!.from, to: t };
  // Put as a negation so that a range that is not a number is refused too, along with empty and
  // reversed ones.
  if (!(range.to - range.from > 1e-6 * (whole!.to - whole!.from))) {
    throw notSupported(
      'the corners are set back farther than the rounds between them are long',
      'take a smaller setback',
    );
  }
  // The edge and its uv curves share one parameter, so they must get the same range. Uses without
  // a uv curve need no change.
  edges[edge] = { ...rest, curve: { ...curve!, ...range } };
  for (const loop of faces.flatMap(({ loops }) => loops)) {
    for (const [at, use] of loop.entries()) {
      if (use.edge === edge && use.uv) loop[at] = { ...use, uv: { ...use.uv, ...range } };
    }
  }
}
