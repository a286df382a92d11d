import type { KernelFace } from '@zorlen/nurbs-kernel';
import type { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { _linkedNumbers } from '../values/linked-numbers.ts';
import type { _Blends } from './defeature-blends.ts';

/** The faces around each face, looked up once. */
type Neighbours = (face: Face) => readonly Face[];

function _neighbours(): Neighbours {
  const known = new Map<KernelFace, readonly Face[]>();
  return (face) => known.getOrInsertComputed(face._f, () => [...face.neighbors()]);
}

/**
 * The selection with the faces that it encloses: the floor of a blind hole and the top of a boss go with their walls, but
 * the top of a box whose edges are rounded stays.
 */
export function _complete(selection: readonly Face[]): Face[] {
  const around = _neighbours();
  const selected = new Map(selection.map((face) => [face._f, face]));
  for (;;) {
    const beside = new Map(
      [...selected.values()].flatMap(around).map((face) => [face._f, face] as const),
    );
    const enclosed = new Map(
      [...beside].filter(
        ([item, face]) =>
          !selected.has(item) && around(face).every((other) => selected.has(other._f)),
      ),
    );
    if (enclosed.size === 0) return [...selected.values()];
    const isInner = ({ _f: item }: Face) => selected.has(item) || enclosed.has(item);
    const isRimSharp = [...selected.values()].some(
      (face) =>
        !around(face).every(isInner) &&
        face.edges().some((edge) => isSharp(edge) && !edge.faces().every(isInner)),
    );
    const added = [...enclosed].filter(([, face]) => isRimSharp || face.edges().some(isSharp));
    if (added.length === 0) return [...selected.values()];
    for (const [item, face] of added) selected.set(item, face);
  }
}

const isSharp = (edge: Edge): boolean => edge.convexity !== 'smooth';

/** Faces that hang together, in the order of their first ones. */
export function _groups(faces: readonly Face[]): Face[][] {
  return grouped(
    faces,
    faces.flatMap((face) => face.neighbors().map((other) => [face, other] as const)),
  );
}

/** Faces in groups that pairs join, through others or directly. Pairs with a face of none count for nothing. */
function grouped(
  faces: readonly Face[],
  pairs: readonly (readonly [one: Face, other: Face])[],
): Face[][] {
  const places = new Map(faces.map((face, at) => [face._f, at]));
  const numbers = pairs.flatMap((pair) => {
    const [one, other] = pair.map(({ _f }) => places.get(_f));
    return one === undefined || other === undefined ? [] : [[one, other] as const];
  });
  return _linkedNumbers(faces.length, numbers).map((group) => group.map((at) => faces[at]!));
}

/**
 * Rounds in the order in which they can go. One that was made along another, such as the round of a top whose corners had
 * been rounded before, has that as its wall, and so goes first. Rounds that run on into each other go together.
 */
export function _layers(fillets: readonly Face[], blends: _Blends): Face[][] {
  const isStrip = (face: Face) => blends.info(face)?.rails.length === 2;
  const runsAlong = (face: Face, edge: Edge) =>
    isStrip(face) && blends.info(face)!.rails.includes(edge._e!);
  const joined: (readonly [Face, Face])[] = [];
  const resting: (readonly [upper: Face, lower: Face])[] = [];
  for (const face of fillets) {
    for (const edge of face.edges()) {
      const other = edge.faces().find(({ _f }) => _f !== face._f);
      if (!other) continue;
      const [own, its] = [runsAlong(face, edge), runsAlong(other, edge)];
      if (own && !its && isStrip(other)) resting.push([face, other]);
      else if (own === its || !isStrip(other)) joined.push([face, other]);
    }
  }
  const runs = grouped(fillets, joined);
  const runOf = new Map(runs.flatMap((run) => run.map((face) => [face._f, run] as const)));
  const layers: Face[][] = [];
  const left = new Set(runs);
  while (left.size > 0) {
    const covered = new Set(
      resting.flatMap(([upper, lower]) => {
        const [above, below] = [runOf.get(upper._f)!, runOf.get(lower._f)];
        return below && above !== below && left.has(above) ? [below] : [];
      }),
    );
    const free = [...left].filter((run) => !covered.has(run));
    const next = free.length > 0 ? free : [...left]; // rounds that lie on each other in a circle go at once
    for (const run of next) left.delete(run);
    layers.push(next.flat());
  }
  return layers;
}

/** 1 for a hole or a pocket, −1 for a boss, 0 where the rim doesn't tell. */
export function _featureKind(group: readonly Face[]): 1 | -1 | 0 {
  const own = new Set(group.map(({ _f }) => _f));
  const kinds = new Set(
    group.flatMap((face) =>
      face.edges().flatMap((edge) => {
        const around = edge.faces();
        const isRim = around.length === 2 && around.some(({ _f }) => !own.has(_f));
        return isRim && edge.convexity !== 'smooth' ? [edge.convexity] : [];
      }),
    ),
  );
  if (kinds.size !== 1) return 0;
  return kinds.has('convex') ? 1 : -1;
}
