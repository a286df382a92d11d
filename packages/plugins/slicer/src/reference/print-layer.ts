import { Clipper, PointInPolygonResult } from 'clipper2-ts';
import {
  gridBetweenEdges,
  joinSpans,
  scanlineSpans,
  type InfillSpan,
  type PlanePoint,
} from './infill-lines.ts';
import { findInnerWay, lengthOf } from './inner-way.ts';
import type { Layer } from './layers.ts';
import type { PrintHead } from './print-head.ts';
import { grow, middleOf, PER_MM, type Point, type Region } from './region.ts';
import { leastLineWidth, type ReferenceSettings } from './settings.ts';
import { INFILL_MARGIN } from './walls/build-walls.ts';
import type { LinePoint } from './walls/wall-lines.ts';

const speeds = { outerWall: 40, innerWall: 60, solid: 60, sparse: 80, firstLayer: 20, least: 8 };

/** Plastic that is printed over sooner is still soft. */
const LEAST_LAYER_SECONDS = 8;
/** On longer ways within the shape, the nozzle oozes. */
const LONGEST_OPEN_WAY = 10;

interface Stroke {
  readonly feature: string;
  readonly speed: number;
  readonly points: readonly StrokePoint[];
}

interface StrokePoint extends PlanePoint {
  /** How wide the line that leads here is. */
  readonly width: number;
}

export function printLayer(
  head: PrintHead,
  layer: Layer,
  { index, settings }: { readonly index: number; readonly settings: ReferenceSettings },
): void {
  const islands = splitIslands(layer)
    .map((island) => [...wallStrokes(island), ...infillStrokes(island, index, settings)])
    .map((groups) => groups.filter(({ length }) => length > 0))
    .filter(({ length }) => length > 0);
  const slowdown = slowdownOf(islands.flat(2), index === 0);
  const inner = grow(layer.outline, -settings.lineWidth / 4); // ways along it stay on the outer wall
  head.moveToLayer(layer.z, layer.height);
  let feature = '';
  const print = (stroke: Stroke) => {
    travelWithin(head, inner, stroke.points[0]!);
    if (stroke.feature !== feature) head.comment(`FEATURE: ${stroke.feature}`);
    feature = stroke.feature;
    const speed = index === 0 ? speeds.firstLayer : stroke.speed;
    const slowed = Math.min(speed, Math.max(speeds.least, Math.round(speed * slowdown)));
    for (const { x, y, width } of stroke.points.slice(1)) {
      head.width = width;
      head.extrude(x, y, slowed);
    }
  };
  for (const groups of nearestFirst(islands, head, ([group]) => group![0]!.points[0]!)) {
    for (const group of groups) {
      for (const stroke of nearestFirst(group, head, (one) => fromNearerEnd(one, head)[0]!)) {
        print({ ...stroke, points: fromNearerEnd(stroke, head) });
      }
    }
  }
}

interface Island {
  readonly walls: Layer['walls'];
  readonly solid: Region;
  readonly sparse: Region;
}

/** The islands of a layer, printed one after the other, so that the nozzle crosses the gaps between them only once. */
function splitIslands({ outline, walls, solid, sparse }: Layer): Island[] {
  const { outers, islandOf } = findIslands(outline);
  if (outers.length === 1) return [{ walls, solid, sparse }];
  const [wallsBy, solidBy, sparseBy] = [
    walls.map((lines) => Map.groupBy(lines, ({ points }) => islandOf(points))),
    Map.groupBy(solid, islandOf),
    Map.groupBy(sparse, islandOf),
  ];
  return outers.map((_, index) => ({
    walls: wallsBy.map((lines) => lines.get(index) ?? []),
    solid: solidBy.get(index) ?? [],
    sparse: sparseBy.get(index) ?? [],
  }));
}

/** The outer contours of a region, and a way to tell in which of them something lies. */
function findIslands(region: Region): {
  readonly outers: Region;
  readonly islandOf: (points: readonly Point[]) => number;
} {
  const outers = region
    .filter((contour) => Clipper.area(contour) > 0)
    .toSorted((one, other) => Clipper.area(one) - Clipper.area(other)); // one may stand in another's hole
  const boxes = outers.map((outer) => Clipper.getBounds(outer));
  const islandOf = ([one, other]: readonly Point[]): number => {
    const place = middleOf(one!, other!); // the ends of short lines may lie outside of slender pins
    return outers.findIndex(
      (outer, index) =>
        place.x >= boxes[index]!.left &&
        place.x <= boxes[index]!.right &&
        place.y >= boxes[index]!.top &&
        place.y <= boxes[index]!.bottom &&
        Clipper.pointInPolygon(place, outer) !== PointInPolygonResult.IsOutside,
    );
  };
  return { outers, islandOf };
}

/** The inner walls first: the outer one then has something to lean on. */
function wallStrokes({ walls }: Island): Stroke[][] {
  return walls
    .map((lines, depth) =>
      lines.map((line) => ({
        feature: depth === 0 ? 'Outer wall' : 'Inner wall',
        speed: depth === 0 ? speeds.outerWall : speeds.innerWall,
        points: (line.isClosed ? closedFromSeam(line.points) : line.points).map((point) => ({
          ...toMillimetres(point),
          width: point.width,
        })),
      })),
    )
    .toReversed();
}

/** All contours begin at the back, so that the seam is one line and not a rash. */
function closedFromSeam(points: readonly LinePoint[]): LinePoint[] {
  let seam = 0;
  for (const [index, { x, y }] of points.entries()) {
    const { x: seamX, y: seamY } = points[seam]!;
    if (y > seamY || (y === seamY && x > seamX)) seam = index;
  }
  return [...points.slice(seam), ...points.slice(0, seam + 1)];
}

function infillStrokes(
  { solid, sparse }: Island,
  index: number,
  settings: ReferenceSettings,
): Stroke[][] {
  const { lineWidth, infillDensity } = settings;
  const angle = index % 2 === 0 ? 45 : -45;
  const rules = {
    width: lineWidth,
    least: leastLineWidth(settings),
    margin: INFILL_MARGIN * lineWidth,
  };
  const solidFeature = index === 0 ? 'Bottom surface' : 'Internal solid infill';
  // Neighbouring lines are joined where they end, or each would begin and end with a blob.
  const solidStrokes = splitPieces(solid).flatMap((piece) => {
    const contours = piece.map((contour) => contour.map(toMillimetres));
    const { begin, spacing } = gridBetweenEdges(contours, angle, rules);
    const runs = joinSpans(scanlineSpans(contours, spacing, angle, begin), spacing * 2.5);
    return runs.map((run): Stroke => {
      const points = run.flatMap(endsOf).map((point) => ({ ...point, width: spacing }));
      return { feature: solidFeature, speed: speeds.solid, points };
    });
  });
  if (infillDensity === 0 || sparse.length === 0) return [solidStrokes];
  const reach = grow(sparse, 0.05); // the lines end on the very edge
  const spacing = lineWidth / infillDensity;
  const contours = sparse.map((contour) => contour.map(toMillimetres));
  const sparseStrokes = joinSpans(scanlineSpans(contours, spacing, angle), spacing * 2.5)
    .flatMap((run) => joinAlongEdge(run, reach))
    .map((way): Stroke => {
      const points = way.map((point) => ({ ...point, width: lineWidth }));
      return { feature: 'Sparse infill', speed: speeds.sparse, points };
    });
  return [solidStrokes, sparseStrokes];
}

/** Each outer contour of a region, with its holes. */
function splitPieces(region: Region): Region[] {
  const { outers, islandOf } = findIslands(region);
  if (outers.length === 1) return [region];
  const holes = region.filter((contour) => Clipper.area(contour) < 0);
  const holesBy = Map.groupBy(holes, islandOf);
  return outers.map((outer, index) => [outer, ...(holesBy.get(index) ?? [])]);
}

function endsOf([x0, y0, x1, y1]: InfillSpan): PlanePoint[] {
  return [
    { x: x0, y: y0 },
    { x: x1, y: y1 },
  ];
}

/** Lines that are far apart are joined along the edge of their region: the straight way may lead across a hole. */
function joinAlongEdge(run: readonly InfillSpan[], region: Region): PlanePoint[][] {
  const ways: PlanePoint[][] = [];
  for (const span of run) {
    const [start, end] = endsOf(span);
    const last = ways.at(-1)?.at(-1);
    const way = last && findInnerWay(region, toMicrometres(last), toMicrometres(start!));
    if (way) ways.at(-1)!.push(...way.map(toMillimetres), end!);
    else ways.push([start!, end!]);
  }
  return ways;
}

function slowdownOf(strokes: readonly Stroke[], isFirst: boolean): number {
  let seconds = 0;
  for (const { points, speed } of strokes) {
    seconds += lengthOf(points) / (isFirst ? speeds.firstLayer : speed);
  }
  return Math.min(1, seconds / LEAST_LAYER_SECONDS);
}

function fromNearerEnd({ points }: Stroke, head: PrintHead): readonly StrokePoint[] {
  const [first, last] = [points[0]!, points.at(-1)!];
  const distanceTo = ({ x, y }: PlanePoint) => Math.hypot(x - head.x, y - head.y);
  if (distanceTo(first) <= distanceTo(last)) return points;
  // Each width is that of the line to its point, which now leads away from it.
  return points
    .map((point, index) => ({ ...point, width: (points[index + 1] ?? point).width }))
    .toReversed();
}

/** Always what begins nearest to the head. */
function* nearestFirst<Kind>(
  things: readonly Kind[],
  head: PrintHead,
  placeOf: (thing: Kind) => PlanePoint,
): Generator<Kind> {
  const waiting = new Set(things);
  while (waiting.size > 0) {
    let nearest: { thing: Kind; distance: number } | undefined;
    for (const thing of waiting) {
      const { x, y } = placeOf(thing);
      const distance = Math.hypot(x - head.x, y - head.y);
      if (!nearest || distance < nearest.distance) nearest = { thing, distance };
    }
    waiting.delete(nearest!.thing);
    yield nearest!.thing;
  }
}

/** Stays within the shape where it can, since threads and scars show on its outside. */
function travelWithin(head: PrintHead, inner: Region, to: PlanePoint): void {
  const way = findInnerWay(inner, toMicrometres(head), toMicrometres(to));
  if (!way) {
    head.retract();
    head.raise();
    head.travel([to]);
    return;
  }
  const millimetres = way.map(toMillimetres);
  if (lengthOf([head, ...millimetres]) > LONGEST_OPEN_WAY) head.retract();
  head.travel(millimetres);
}

function toMillimetres({ x, y }: Point): PlanePoint {
  return { x: x / PER_MM, y: y / PER_MM };
}

function toMicrometres({ x, y }: PlanePoint): Point {
  return { x: Math.round(x * PER_MM), y: Math.round(y * PER_MM) };
}
