import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from '../instance.ts';
import { exploreShapes } from './explore.ts';
import { countAround, placesAlong, type Point } from './places.ts';

export type BooleanKind = 'fuse' | 'cut' | 'common';

export interface BooleanResult {
  readonly kind: BooleanKind;
  readonly part: TopoDS_Shape;
  readonly tools: readonly TopoDS_Shape[];
  readonly shape: TopoDS_Shape;
  /** What a face of the solids has become, if it has changed. */
  modified(face: TopoDS_Shape): readonly TopoDS_Shape[];
}

/**
 * Whether a result isn't what the operation should give. OpenCascade may take solids whose faces cross for such that
 * lie apart or within each other, and doesn't tell.
 *
 * Where two faces cross, one of each solid ends in the result, along an edge that is new. If one ends there twice or not
 * at all, the faces only touch, or the result is wrong. Places around that edge tell.
 */
export function isContradictory(
  oc: OpenCascadeInstance,
  result: BooleanResult,
  newEdges: readonly TopoDS_Shape[],
): boolean {
  if (newEdges.length === 0) return false;
  const doubtful = findDoubtfulEdges(oc, result, newEdges);
  const stride = Math.ceil(doubtful.length / MAX_EDGES);
  return doubtful
    .filter((_, index) => index % stride === 0)
    .some((edge) => placesAround(oc, edge).some((place) => isWrongAt(oc, result, place)));
}

/** Where threads only touch, a place takes a tenth of a second. */
const MAX_EDGES = 6;

function findDoubtfulEdges(
  oc: OpenCascadeInstance,
  { part, tools, shape, modified }: BooleanResult,
  newEdges: readonly TopoDS_Shape[],
): readonly TopoDS_Shape[] {
  using edges = new oc.TopTools_IndexedMapOfShape();
  for (const edge of newEdges) edges.Add(edge);
  using resultFaces = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE, resultFaces);

  const isSingle = tools.length === 1;
  // Tools may cross each other, also where nothing is left. Of two solids, one tells enough.
  const operands = isSingle ? [withFewerFaces(oc, part, tools[0]!)] : [part, ...tools];
  const doubtful = new Set<number>();
  const uses = new Map<number, number>();
  for (const operand of operands) {
    for (const face of exploreShapes(oc, operand, 'TopAbs_FACE')) {
      const images = modified(face);
      const usesOfFace = new Map<number, number>();
      for (const image of images.length > 0 ? images : [face]) {
        if (!resultFaces.Contains(image)) continue;
        for (const edge of exploreShapes(oc, image, 'TopAbs_EDGE')) {
          const number = edges.FindIndex(edge);
          if (number === 0) continue;
          uses.set(number, (uses.get(number) ?? 0) + 1);
          usesOfFace.set(number, (usesOfFace.get(number) ?? 0) + 1);
        }
      }
      for (const [number, count] of usesOfFace) if (count > 1) doubtful.add(number);
    }
  }
  return newEdges.filter((edge) => {
    const number = edges.FindIndex(edge);
    const count = uses.get(number) ?? 0;
    return doubtful.has(number) || (isSingle ? count !== 1 : resultFaces.Extent() === 0);
  });
}

function withFewerFaces(
  oc: OpenCascadeInstance,
  one: TopoDS_Shape,
  other: TopoDS_Shape,
): TopoDS_Shape {
  const countFaces = (shape: TopoDS_Shape) => {
    using faces = new oc.TopTools_IndexedMapOfShape();
    oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE, faces);
    return faces.Extent();
  };
  return countFaces(one) < countFaces(other) ? one : other;
}

/** Places near the middle of an edge, in all directions, and at distances for wide and for narrow gaps. */
function placesAround(oc: OpenCascadeInstance, edge: TopoDS_Shape): readonly Point[] {
  const [start, , middle, , end] = placesAlong(oc, edge, 5) as [Point, Point, Point, Point, Point];
  const size = distance(start, middle) + distance(middle, end);
  const distances = [0.05 * size, NARROW];
  return distances.flatMap((reach) =>
    directions.map(([x, y, z]): Point => [
      middle[0] + reach * x,
      middle[1] + reach * y,
      middle[2] + reach * z,
    ]),
  );
}

const distance = (a: Point, b: Point) => Math.hypot(...a.map((value, axis) => value - b[axis]!));

const NARROW = 4e-3; // in millimetres, a little more than the depth at which a place counts as inside

/** Spread evenly over a ball. */
const directions = Array.from({ length: 16 }, (_, index): Point => {
  const height = (2 * index + 1) / 16 - 1;
  const angle = index * Math.PI * (3 - Math.sqrt(5));
  const radius = Math.sqrt(1 - height ** 2);
  return [radius * Math.cos(angle), radius * Math.sin(angle), height];
});

function isWrongAt(
  oc: OpenCascadeInstance,
  { kind, part, tools, shape }: BooleanResult,
  place: Point,
): boolean {
  const inPart = countAround(oc, part, place);
  if (inPart === undefined || inPart > 1) return false; // it overlaps itself
  let inTools = 0;
  if (kind === 'fuse' || inPart > 0) {
    for (const tool of tools) {
      const count = countAround(oc, tool, place);
      if (count === undefined) return false;
      inTools += count;
    }
  }
  const isExpected = {
    fuse: inPart + inTools > 0,
    cut: inPart > 0 && inTools === 0,
    common: inPart > 0 && inTools > 0,
  }[kind];
  const inResult = countAround(oc, shape, place);
  // A union that is none has solids that overlap.
  return inResult !== undefined && inResult !== Number(isExpected);
}
