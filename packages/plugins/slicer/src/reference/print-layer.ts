import { Clipper, PointInPolygonResult } from 'clipper2-ts';
import { joinSpans, scanlineSpans, type InfillSpan, type PlanePoint } from './infill-lines.ts';
import { findInnerWay, lengthOf } from './inner-way.ts';
import type { Layer } from './layers.ts';
import type { PrintHead } from './print-head.ts';
import { grow, PER_MM, type Contour, type Point, type Region } from './region.ts';
import type { ReferenceSettings } from './settings.ts';

const speeds = { outerWall: 40, innerWall: 60, solid: 60, sparse: 80, firstLayer: 20, least: 8 };

/** Plastic that is printed over sooner is still soft. */
const LEAST_LAYER_SECONDS = 8;
/** On longer ways within the shape, the nozzle oozes. */
const LONGEST_OPEN_WAY = 10;

interface Stroke {
  readonly feature: string;
  readonly speed: number;
  readonly points: readonly PlanePoint[];
}

export function printLayer(
  head: PrintHead,
  layer: Layer,
  { index, settings }: { readonly index: number; readonly settings: ReferenceSettings },
): void {
  const islands = splitIslands(layer).map((island) => ({
    ...island,
    strokes: [...wallStrokes(island), ...infillStrokes(island, index, settings)],
  }));
  const slowdown = slowdownOf(
    islands.flatMap(({ strokes }) => strokes),
    index === 0,
  );
  const inner = grow(layer.outline, -settings.lineWidth / 4); // ways along it stay on the outer wall
  head.moveToLayer(layer.z, layer.height);
  let feature = '';
  for (const { strokes } of inShortOrder(islands, head)) {
    for (const stroke of strokes) {
      travelWithin(head, inner, stroke.points[0]!);
      if (stroke.feature !== feature) head.comment(`FEATURE: ${stroke.feature}`);
      feature = stroke.feature;
      const speed = index === 0 ? speeds.firstLayer : stroke.speed;
      const slowed = Math.min(speed, Math.max(speeds.least, Math.round(speed * slowdown)));
      for (const { x, y } of stroke.points.slice(1)) head.extrude(x, y, slowed);
    }
  }
}

interface Island {
  readonly outer: Contour;
  readonly walls: readonly Region[];
  readonly solid: Region;
  readonly sparse: Region;
}

/** The islands of a layer, printed one after the other, so that the nozzle crosses the gaps between them only once. */
function splitIslands({ outline, walls, solid, sparse }: Layer): Island[] {
  const outers = outline
    .filter((contour) => Clipper.area(contour) > 0)
    .toSorted((one, other) => Clipper.area(one) - Clipper.area(other)); // one may stand in another's hole
  if (outers.length === 1) return [{ outer: outers[0]!, walls, solid, sparse }];
  const boxes = outers.map((outer) => Clipper.getBounds(outer));
  const islandOf = ([point]: Contour): number =>
    outers.findIndex(
      (outer, index) =>
        point!.x >= boxes[index]!.left &&
        point!.x <= boxes[index]!.right &&
        point!.y >= boxes[index]!.top &&
        point!.y <= boxes[index]!.bottom &&
        Clipper.pointInPolygon(point!, outer) !== PointInPolygonResult.IsOutside,
    );
  const [wallsBy, solidBy, sparseBy] = [
    walls.map((wall) => Map.groupBy(wall, islandOf)),
    Map.groupBy(solid, islandOf),
    Map.groupBy(sparse, islandOf),
  ];
  return outers.map((outer, index) => ({
    outer,
    walls: wallsBy.map((wall) => wall.get(index) ?? []),
    solid: solidBy.get(index) ?? [],
    sparse: sparseBy.get(index) ?? [],
  }));
}

/** The inner walls first: the outer one then has something to lean on. */
function wallStrokes({ walls }: Island): Stroke[] {
  return walls.toReversed().flatMap((wall, index) => {
    const isOuter = index === walls.length - 1;
    return wall.map((contour) => ({
      feature: isOuter ? 'Outer wall' : 'Inner wall',
      speed: isOuter ? speeds.outerWall : speeds.innerWall,
      points: closedFromSeam(contour).map(toMillimetres),
    }));
  });
}

/** All contours begin at the back, so that the seam is one line and not a rash. */
function closedFromSeam(contour: Contour): Contour {
  let seam = 0;
  for (const [index, { x, y }] of contour.entries()) {
    const { x: seamX, y: seamY } = contour[seam]!;
    if (y > seamY || (y === seamY && x > seamX)) seam = index;
  }
  return [...contour.slice(seam), ...contour.slice(0, seam + 1)];
}

function infillStrokes(
  { solid, sparse }: Island,
  index: number,
  { lineWidth, infillDensity }: ReferenceSettings,
): Stroke[] {
  const angle = index % 2 === 0 ? 45 : -45;
  const fill = (region: Region, spacing: number) =>
    scanlineSpans(
      region.map((contour) => contour.map(toMillimetres)),
      spacing,
      angle,
    );
  const solidFeature = index === 0 ? 'Bottom surface' : 'Internal solid infill';
  // Neighbouring lines are joined where they end, or each would begin and end with a blob.
  const solidRuns = joinSpans(fill(solid, lineWidth), lineWidth * 2.5).map((run) => ({
    feature: solidFeature,
    speed: speeds.solid,
    points: run.flatMap(endsOf),
  }));
  if (infillDensity === 0) return solidRuns;
  const spacing = lineWidth / infillDensity;
  const sparseLines = joinSpans(fill(sparse, spacing), spacing * 2.5).flatMap((run) =>
    run.map((span) => ({
      feature: 'Sparse infill',
      speed: speeds.sparse,
      points: endsOf(span),
    })),
  );
  return [...solidRuns, ...sparseLines];
}

function endsOf([x0, y0, x1, y1]: InfillSpan): PlanePoint[] {
  return [
    { x: x0, y: y0 },
    { x: x1, y: y1 },
  ];
}

function slowdownOf(strokes: readonly Stroke[], isFirst: boolean): number {
  let seconds = 0;
  for (const { points, speed } of strokes) {
    seconds += lengthOf(points) / (isFirst ? speeds.firstLayer : speed);
  }
  return Math.min(1, seconds / LEAST_LAYER_SECONDS);
}

/** Always the nearest island next. */
function* inShortOrder<Kind extends { readonly strokes: readonly Stroke[] }>(
  islands: readonly Kind[],
  head: PrintHead,
): Generator<Kind> {
  const waiting = new Set(islands.filter(({ strokes }) => strokes.length > 0));
  while (waiting.size > 0) {
    let nearest: { island: Kind; distance: number } | undefined;
    for (const island of waiting) {
      const { x, y } = island.strokes[0]!.points[0]!;
      const distance = Math.hypot(x - head.x, y - head.y);
      if (!nearest || distance < nearest.distance) nearest = { island, distance };
    }
    waiting.delete(nearest!.island);
    yield nearest!.island;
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
