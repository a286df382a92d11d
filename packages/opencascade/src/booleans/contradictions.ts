import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from '../instance.ts';
import { listDistinctFaces } from '../distinct-faces.ts';
import { exploreShapes } from '../explore-shapes.ts';
import { measureArea } from './measures.ts';
import { boxSolidsOf, countAround, placesAlong, type BoxedSolids, type Point } from './places.ts';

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
 * Finds the new edges of a result that may be wrong. OpenCascade may take solids whose faces cross for such that lie apart
 * or within each other, and doesn't tell.
 *
 * Where two faces cross, one of each solid ends in the result, along an edge that is new. If one ends there twice or not
 * at all, the faces only touch, or the result is wrong.
 */
export function findDoubtfulEdges(
  oc: OpenCascadeInstance,
  { part, tools, shape, modified }: BooleanResult,
  newEdges: readonly TopoDS_Shape[],
): readonly TopoDS_Shape[] {
  if (newEdges.length === 0) return [];
  using edges = new oc.TopTools_IndexedMapOfShape();
  for (const edge of newEdges) edges.Add(edge);
  using faces = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE, faces);

  const isDivided = new Set<number>(); // with both sides in the result
  const uses = new Map<number, number>();
  for (const operand of [part, ...tools]) {
    for (const face of exploreShapes(oc, operand, 'TopAbs_FACE')) {
      const known = new Set<number>();
      for (const image of modified(face)) {
        if (!faces.Contains(image)) continue;
        for (const edge of exploreShapes(oc, image, 'TopAbs_EDGE')) {
          const number = edges.FindIndex(edge);
          if (number === 0) continue;
          uses.set(number, (uses.get(number) ?? 0) + 1);
          if (known.has(number)) isDivided.add(number);
          known.add(number);
        }
      }
    }
  }
  // Where several tools cross each other, their edges may lie in what is gone.
  const isSettled = (count: number) =>
    count === 2 || (count === 0 && tools.length > 1 && faces.Extent() > 0);
  return newEdges.filter((edge) => {
    const number = edges.FindIndex(edge);
    return isDivided.has(number) || !isSettled(uses.get(number) ?? 0);
  });
}

/** Whether places around doubtful edges lie in the result and should not, or the other way round. */
export function isContradictory(
  oc: OpenCascadeInstance,
  result: BooleanResult,
  doubtfulEdges: readonly TopoDS_Shape[],
): boolean {
  const solids = {
    kind: result.kind,
    part: boxSolidsOf(oc, result.part),
    tools: result.tools.map((tool) => boxSolidsOf(oc, tool)),
    result: boxSolidsOf(oc, result.shape),
  };
  return testPlaces(oc, result, doubtfulEdges).some((places) => {
    let wrongCount = 0;
    return places.some((place) => {
      if (isWrongAt(oc, solids, place)) wrongCount += 1;
      return wrongCount === MIN_WRONG_PLACES;
    });
  });
}

/** OpenCascade takes a few places beside edges in which solids only touch for inside. */
const MIN_WRONG_PLACES = 3;

/** Groups of places that tell, those that mostly do so first. */
function* testPlaces(
  oc: OpenCascadeInstance,
  { tools }: BooleanResult,
  edges: readonly TopoDS_Shape[],
): Generator<readonly Point[]> {
  for (const edge of spread(edges)) {
    const along = placesAlong(oc, edge, 6); // the middle may lie in line with others
    const size = distance(along[0]!, along[2]!) + distance(along[2]!, along[5]!);
    yield [...placesAround(along[2]!, 0.05 * size), ...placesAround(along[2]!, NARROW)];
  }
  // Where faces cross at a small angle, the middle of a face lies further from the other one.
  for (const face of tools.flatMap((tool) => spread(listDistinctFaces(oc, tool)))) {
    yield placesAround(measureArea(oc, face).center, NARROW);
  }
}

/** Where threads only touch, a place takes a tenth of a second. */
const MAX_GROUPS = 6;

const spread = <Item>(items: readonly Item[]) =>
  items.filter((_, index) => index % Math.ceil(items.length / MAX_GROUPS) === 0);

const placesAround = ([x, y, z]: Point, reach: number) =>
  directions.map(([dx, dy, dz]): Point => [x + reach * dx, y + reach * dy, z + reach * dz]);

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
  { kind, part, tools, result }: InvolvedSolids,
  place: Point,
): boolean {
  const inPart = countAround(oc, part, place);
  if (inPart === undefined || inPart > 1) return false; // it overlaps itself
  let inTools = 0;
  // A union has all of the part, and other results have nothing beside it.
  if (kind === 'fuse' ? inPart === 0 : inPart > 0) {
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
  const inResult = countAround(oc, result, place);
  // A union that is none has solids that overlap.
  return inResult !== undefined && inResult !== Number(isExpected);
}

interface InvolvedSolids {
  readonly kind: BooleanKind;
  readonly part: BoxedSolids;
  readonly tools: readonly BoxedSolids[];
  readonly result: BoxedSolids;
}
