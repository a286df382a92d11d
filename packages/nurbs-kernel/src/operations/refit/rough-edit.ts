import { messageOf } from '@zorlen/core';
import type { BodyData, CoEdge, FaceData } from '../../bodies/data.ts';
import { type EdgeUse, normalAt, usesOf } from '../../bodies/edge-angles.ts';
import { adjacencyOf } from '../../bodies/items.ts';
import type { Curve } from '../../curves/data.ts';
import { reversed } from '../../curves/ends.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { type Matrix, movedCurve, movePoint } from '../../placements.ts';
import { closestOnSurface } from '../../surfaces/closest.ts';
import type { Surface } from '../../surfaces/data.ts';
import { normalOfSurface } from '../../surfaces/evaluate.ts';
import { isoCurveOf } from '../../surfaces/iso-curve.ts';
import { distance, dot, subtract } from '../../vectors.ts';
import { everySide, grownSurface } from '../extend-face.ts';
import type { Change } from './changes.ts';
import { curveThrough } from './recognise.ts';
import type { RoughBody, RoughEdge } from './refit.ts';

export type Changes = ReadonlyMap<number, Change>;

/** Two faces that met smoothly and no longer would. */
export interface Tear {
  readonly torn: readonly number[];
}

/** Items that no longer lie where their faces meet, though these haven't changed. */
export interface Loose {
  readonly vertices: ReadonlySet<number>;
  readonly edges: ReadonlySet<number>;
  /** How far from there the items may be. */
  readonly reach: number;
}

/** The body with changed faces, its edges and vertices near where they will be. */
export function roughEdit(
  data: BodyData,
  changes: Changes,
  tangency: number,
  loose: Loose = { vertices: new Set(), edges: new Set(), reach: 0 },
): RoughBody | Tear {
  const { facesOfEdge, seams } = adjacencyOf(data);
  const facesOfVertex = data.vertices.map((): Set<number> => new Set());
  for (const [edge, { start, end }] of data.edges.entries()) {
    for (const face of facesOfEdge[edge]!) {
      for (const vertex of [start, end]) facesOfVertex[vertex]?.add(face);
    }
  }
  const vertices = data.vertices.map(({ point }, vertex) => {
    if (loose.vertices.has(vertex)) return { point, isSettled: false };
    const around = [...facesOfVertex[vertex]!];
    if (!around.some((face) => changes.has(face))) return { point, isSettled: true };
    const common = commonMove(around, changes);
    if (common) return { point: movePoint(common, point), isSettled: true };
    return {
      point: nearPlace(data, around, changes, (move) => movePoint(move, point), point),
      isSettled: false,
    };
  });
  const reach = Math.max(loose.reach, longestWay(data, changes));
  const isAtUnsettled = ({ edge }: CoEdge) =>
    [data.edges[edge]!.start, data.edges[edge]!.end].some(
      (at) => vertices[at]?.isSettled === false,
    );
  const faces = data.faces.map((face, index): FaceData => {
    const surface = changes.get(index)?.surface ?? face.surface;
    const isOpen = surface.kind === 'bspline' && face.loops.flat().some(isAtUnsettled);
    return { ...face, surface: isOpen ? reachingOn({ ...face, surface }, reach) : surface };
  });
  const shapes: RoughEdge['shape'][] = [];
  for (const [edge, { curve, start, end }] of data.edges.entries()) {
    if (!curve) {
      shapes.push({ kind: 'tip' });
      continue;
    }
    if (loose.edges.has(edge)) {
      shapes.push({ kind: 'meeting', near: curve });
      continue;
    }
    const around = facesOfEdge[edge]!;
    const isTouched = around.some((face) => changes.has(face));
    const areEndsSettled = [start, end].every((vertex) => vertices[vertex]?.isSettled ?? true);
    const common = isTouched ? commonMove(around, changes) : null;
    const image = common ? movedCurve(curve, common) : curve;
    if ((common || !isTouched) && areEndsSettled) {
      shapes.push({ kind: 'settled', curve: image });
    } else if (seams.includes(edge)) {
      const use = data.faces[around[0]!]!.loops.flat().find((one) => one.edge === edge)!;
      shapes.push({ kind: 'along', curve: seamOf(faces[around[0]!]!.surface, use) });
    } else if (common) {
      shapes.push({ kind: 'along', curve: image });
    } else if (isSmooth(usesOf(data)[edge]!, curve, tangency)) {
      const kept = smoothImage(curve, around, changes, faces, tangency);
      if (!kept) return { torn: around };
      shapes.push({ kind: 'along', curve: kept });
    } else {
      const near = nearPlace(data, around, changes, (move) => movedCurve(curve, move), curve);
      const bent = around.flatMap((face) => changes.get(face) ?? []).find(({ moves }) => !moves);
      shapes.push({ kind: 'meeting', near, image: bent && ((point) => bent.image(point)) });
    }
  }
  return {
    vertices,
    edges: data.edges.map(({ start, end }, edge) => ({ start, end, shape: shapes[edge]! })),
    faces,
    shells: data.shells,
  };
}

/** The farthest that a vertex of a changed face goes with it. */
function longestWay({ faces, edges, vertices }: BodyData, changes: Changes): number {
  const ways = [...changes].flatMap(([face, { image }]) =>
    faces[face]!.loops.flat().flatMap(({ edge }) => {
      const vertex = vertices[edges[edge]!.start];
      return vertex ? distance(vertex.point, image(vertex.point)) : [];
    }),
  );
  return Math.max(0, ...ways);
}

/** Free-form surfaces end with their faces, and have to go on to where they meet a changed one. */
function reachingOn(face: FaceData, reach: number): Surface {
  const STRAIGHT = 1;
  try {
    // A slanted face is met farther away than the other one moved.
    return grownSurface(face, 3 * reach, everySide, STRAIGHT).surface;
  } catch (error) {
    if (messageOf(error).startsWith('SM_ERR_')) return face.surface; // it ends in a point, or would fold
    throw error;
  }
}

/** The one move that all of the faces make, or null. */
function commonMove(faces: readonly number[], changes: Changes): Matrix | null {
  const moves = changes.get(faces[0]!)?.moves;
  const isCommon = (face: number) => {
    const other = changes.get(face)?.moves;
    return other === moves || other?.every((entry, at) => entry === moves![at]);
  };
  return moves && faces.every(isCommon) ? moves : null;
}

/**
 * Where something between faces is looked for: what lies on a round face goes along with it, since from its old place
 * the new one may not be found.
 */
function nearPlace<Item>(
  { faces }: BodyData,
  around: readonly number[],
  changes: Changes,
  move: (by: Matrix) => Item,
  still: Item,
): Item {
  const round = around.find(
    (face) => faces[face]!.surface.kind !== 'plane' && changes.get(face)?.moves,
  );
  return round === undefined ? still : move(changes.get(round)!.moves!);
}

/** The line of constant u or v along which a closed surface meets itself, the way that the edge runs. */
function seamOf(surface: Surface, { uv }: CoEdge): Curve {
  const [start, end] = [pointOn(uv, uv.from), pointOn(uv, uv.to)];
  const isConstantU = Math.abs(end[0] - start[0]) < Math.abs(end[1] - start[1]);
  const along = isConstantU ? 1 : 0;
  const [from, to] = [start[along], end[along]];
  const at = start[1 - along]!;
  const range = [Math.min(from, to), Math.max(from, to)] as const;
  const whole = 'frame' in surface ? range : widened(surface[isConstantU ? 'v' : 'u'], range);
  const curve = isoCurveOf(surface, isConstantU, at, whole);
  return from < to ? curve : reversed(curve);
}

/** All of a free-form surface, and of an endless one as much again on both sides. */
function widened(
  [low, high]: readonly [number, number],
  [from, to]: readonly [number, number],
): readonly [number, number] {
  return [Math.max(low, 2 * from - to), Math.min(high, 2 * to - from)];
}

const SAMPLES = [0.1, 0.5, 0.9];

export function isSmooth(uses: readonly EdgeUse[], curve: Curve, tangency: number): boolean {
  const [one, other] = uses;
  if (!one || !other || one.face === other.face) return false;
  const least = Math.cos((tangency * Math.PI) / 180);
  return SAMPLES.every((share) => {
    const at = curve.from + share * (curve.to - curve.from);
    return dot(normalAt(one, at), normalAt(other, at)) > least;
  });
}

/** Where two faces still meet smoothly: the edge as it went with one of them. */
function smoothImage(
  curve: Curve,
  around: readonly number[],
  changes: Changes,
  faces: readonly FaceData[],
  tangency: number,
): Curve | null {
  const images = around.map((face) => {
    const change = changes.get(face);
    if (!change) return curve;
    return change.moves
      ? movedCurve(curve, change.moves)
      : curveThrough((t) => change.image(pointOn(curve, t)), curve, TOLERANCE / 10);
  });
  const sides = around.map((face) => faces[face]!);
  const fits = (image: Curve) =>
    SAMPLES.every((share) => {
      const point = pointOn(image, image.from + share * (image.to - image.from));
      const normals = sides.map(({ surface, natural }) => {
        const { u, v, distance } = closestOnSurface(surface, point);
        const normal = normalOfSurface(surface, u, v);
        return distance > TOLERANCE ? null : natural ? normal : subtract([0, 0, 0], normal);
      });
      const [a, b] = normals;
      return a && b && dot(a, b) > Math.cos((tangency * Math.PI) / 180);
    });
  return images.find((image) => image && fits(image)) ?? null;
}

const TOLERANCE = 1e-6;
