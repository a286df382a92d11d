import type {
  DxfParser,
  IArcEntity,
  IBlock,
  ICircleEntity,
  IDxf,
  IEllipseEntity,
  IEntity,
  IInsertEntity,
  ILineEntity,
  ILwpolylineEntity,
  IPolylineEntity,
  ISplineEntity,
} from 'dxf-parser';
import type { Point2 } from '../geometry/kernel.ts';
import type { DrawingOptions } from './drawings.ts';

let Parser: typeof DxfParser | undefined;

export async function loadDxfLibrary(): Promise<void> {
  if (Parser) return;
  // Node.js takes the library's bundle, which has the class itself as its one export.
  const { default: bundle } = await import('dxf-parser');
  Parser = bundle as unknown as typeof DxfParser;
}

type SidesOf = DrawingOptions['sidesOf'];

/** Closes paths of lines that meet at their ends, as drawing programs leave them. */
export function readDxf(bytes: Uint8Array, { layer, sidesOf }: DrawingOptions): Point2[][] {
  const drawing = parseDxf(bytes);
  const entities = drawing.entities.filter((one) => layer === undefined || one.layer === layer);
  return joinEnds(entities.flatMap((entity) => pathsOf(entity, drawing.blocks, sidesOf)));
}

export interface DrawnEntity {
  /** As the file has it, such as "CIRCLE". */
  readonly type: string;
  /** Its own or its layer's, as 0xff0000 for red. */
  readonly color: number | undefined;
  /** Those of a block are several. A closed one ends where it begins. */
  readonly paths: readonly Point2[][];
}

/** What each entity of a drawing draws, in their order. */
export function readDxfEntities(bytes: Uint8Array, sidesOf: SidesOf): DrawnEntity[] {
  const { entities, blocks, tables } = parseDxf(bytes);
  const layers = tables?.layer?.layers ?? {};
  return entities.map((one) => ({
    type: one.type,
    color: one.color ?? layers[one.layer]?.color,
    paths: pathsOf(one, blocks, sidesOf),
  }));
}

/** Why the drawing gave nothing. */
export function findEmptinessOfDxf(bytes: Uint8Array, { layer }: DrawingOptions): string {
  const { entities } = parseDxf(bytes);
  if (entities.length === 0) return 'it has no shapes';
  const isThere = layer === undefined || entities.some((one) => one.layer === layer);
  return isThere ? 'it has no closed lines' : `it has no shapes on the layer "${layer}"`;
}

export function parseDxf(bytes: Uint8Array): IDxf {
  const drawing = new Parser!().parseSync(new TextDecoder().decode(bytes));
  if (!drawing) throw new TypeError('it is no DXF drawing.');
  return drawing;
}

function pathsOf(
  entity: IEntity,
  blocks: Readonly<Record<string, IBlock>>,
  sidesOf: SidesOf,
): Point2[][] {
  switch (entity.type) {
    case 'LINE':
      return [(entity as ILineEntity).vertices.map(({ x, y }): Point2 => [x, y])];
    case 'LWPOLYLINE':
    case 'POLYLINE': {
      const line = entity as ILwpolylineEntity | IPolylineEntity;
      const isMesh = 'isPolyfaceMesh' in line && (line.isPolyfaceMesh || line.is3dPolygonMesh);
      return isMesh ? [] : [polylinePoints(line, sidesOf)];
    }
    case 'CIRCLE': {
      const { center, radius } = entity as ICircleEntity;
      return [arcPoints(center, [radius, 0], 1, [0, 2 * Math.PI], sidesOf(radius))];
    }
    case 'ARC': {
      const { center, radius, startAngle, endAngle } = entity as IArcEntity;
      const end = endAngle > startAngle ? endAngle : endAngle + 2 * Math.PI;
      const sides = (sidesOf(radius) * (end - startAngle)) / (2 * Math.PI);
      return [arcPoints(center, [radius, 0], 1, [startAngle, end], sides)];
    }
    case 'ELLIPSE': {
      const {
        center,
        majorAxisEndPoint,
        axisRatio,
        startAngle = 0,
        endAngle = 0,
      } = entity as IEllipseEntity;
      const { x, y } = majorAxisEndPoint;
      const end = endAngle > startAngle ? endAngle : endAngle + 2 * Math.PI;
      return [arcPoints(center, [x, y], axisRatio, [startAngle, end], sidesOf(Math.hypot(x, y)))];
    }
    case 'SPLINE':
      return [splinePoints(entity as ISplineEntity, sidesOf)];
    case 'INSERT':
      return insertedPaths(entity as IInsertEntity, blocks, sidesOf);
    default:
      return []; // texts, measures and points enclose nothing
  }
}

interface Center {
  readonly x: number;
  readonly y: number;
}

/** An arc of an ellipse, counter-clockwise, given the end of its longer axis. */
function arcPoints(
  { x, y }: Center,
  [majorX, majorY]: Point2,
  ratio: number,
  [start, end]: readonly [number, number],
  sides: number,
): Point2[] {
  const steps = Math.max(1, Math.ceil(sides));
  return Array.from({ length: steps + 1 }, (_, step) => {
    const angle = start + ((end - start) * step) / steps;
    const [along, across] = [Math.cos(angle), Math.sin(angle) * ratio];
    return [x + majorX * along - majorY * across, y + majorY * along + majorX * across];
  });
}

function polylinePoints(
  { vertices, shape }: ILwpolylineEntity | IPolylineEntity,
  sidesOf: SidesOf,
): Point2[] {
  const corners = shape ? [...vertices, vertices[0]!] : vertices;
  return corners.flatMap((vertex, index) => {
    const next = corners[index + 1];
    const start: Point2 = [vertex.x, vertex.y];
    const { bulge } = vertex as { bulge?: number };
    if (!next || !bulge) return [start];
    return [start, ...bulgePoints(start, [next.x, next.y], bulge, sidesOf)];
  });
}

/** The points within an arc whose bulge is the tangent of a quarter of its angle. */
function bulgePoints([x, y]: Point2, [u, v]: Point2, bulge: number, sidesOf: SidesOf): Point2[] {
  const angle = 4 * Math.atan(bulge);
  const height = (1 / bulge - bulge) / 4; // of the centre above the chord, in its length
  const center = { x: (x + u) / 2 - (v - y) * height, y: (y + v) / 2 + (u - x) * height };
  const first = Math.atan2(y - center.y, x - center.x);
  const radius = Math.hypot(x - center.x, y - center.y);
  const sides = (sidesOf(radius) * Math.abs(angle)) / (2 * Math.PI);
  return arcPoints(center, [radius, 0], 1, [first, first + angle], sides).slice(1, -1);
}

function splinePoints(spline: ISplineEntity, sidesOf: SidesOf): Point2[] {
  const { controlPoints = [], fitPoints = [], knotValues: knots, degreeOfSplineCurve } = spline;
  const degree = degreeOfSplineCurve;
  if (controlPoints.length <= degree) return fitPoints.map(({ x, y }) => [x, y]);
  const from = knots[degree]!;
  const to = knots[controlPoints.length]!;
  const steps = controlPoints.length * Math.max(2, Math.ceil(sidesOf(10) / 4));
  return Array.from({ length: steps + 1 }, (_, step) => {
    const at = from + ((to - from) * step) / steps;
    return pointOnSpline(controlPoints, knots, degree, at);
  });
}

/** De Boor's algorithm. */
function pointOnSpline(
  controls: readonly Center[],
  knots: readonly number[],
  degree: number,
  at: number,
): Point2 {
  let span = degree;
  while (span < controls.length - 1 && at >= knots[span + 1]!) span += 1;
  const points = Array.from({ length: degree + 1 }, (_, index): Point2 => {
    const { x, y } = controls[span - degree + index]!;
    return [x, y];
  });
  for (let level = 1; level <= degree; level += 1) {
    for (let index = degree; index >= level; index -= 1) {
      const low = knots[span - degree + index]!;
      const high = knots[span + 1 + index - level]!;
      const share = high === low ? 0 : (at - low) / (high - low);
      const [x, y] = points[index]!;
      const [u, v] = points[index - 1]!;
      points[index] = [u + (x - u) * share, v + (y - v) * share];
    }
  }
  return points[degree]!;
}

function insertedPaths(
  { name, position, rotation = 0, xScale = 1, yScale = 1 }: IInsertEntity,
  blocks: Readonly<Record<string, IBlock>>,
  sidesOf: SidesOf,
): Point2[][] {
  const block = Object.hasOwn(blocks, name) ? blocks[name]! : undefined;
  const { [name]: _inserted, ...others } = blocks; // a block that holds itself would never end
  const angle = (rotation * Math.PI) / 180;
  const [sine, cosine] = [Math.sin(angle), Math.cos(angle)];
  const paths = (block?.entities ?? []).flatMap((entity) => pathsOf(entity, others, sidesOf));
  const origin = block?.position ?? { x: 0, y: 0 };
  return paths.map((path) =>
    path.map(([px, py]): Point2 => {
      const [x, y] = [(px - origin.x) * xScale, (py - origin.y) * yScale];
      return [position.x + x * cosine - y * sine, position.y + x * sine + y * cosine];
    }),
  );
}

const GRID = 1e3; // ends that are up to a thousandth apart meet, as OpenSCAD joins them

function joinEnds(paths: readonly Point2[][]): Point2[][] {
  const keyOf = createMeetingPoints();
  const open = new Set<Point2[]>();
  const atEnd = new Map<string, Set<Point2[]>>();
  const closed: Point2[][] = [];
  for (const path of paths) {
    if (path.length < 2) continue;
    const ends = [keyOf(path[0]!), keyOf(path.at(-1)!)];
    if (ends[0] === ends[1]) closed.push(path.slice(0, -1));
    else {
      open.add(path);
      for (const end of ends) atEnd.set(end, (atEnd.get(end) ?? new Set()).add(path));
    }
  }
  for (const first of open) {
    open.delete(first);
    const joined = [...first];
    const start = keyOf(first[0]!);
    for (let end = keyOf(joined.at(-1)!); end !== start; end = keyOf(joined.at(-1)!)) {
      const next = [...(atEnd.get(end) ?? [])].find((path) => open.has(path));
      if (next === undefined) break;
      open.delete(next);
      joined.push(...(keyOf(next[0]!) === end ? next : next.toReversed()).slice(1));
    }
    if (joined.length > 2) closed.push(joined);
  }
  return closed;
}

/** Names the place of an end as the first one near it was named: ends in neighbouring cells of the grid are one, too. */
function createMeetingPoints(): (end: Point2) => string {
  const named = new Map<string, string>();
  const offsets = [0, -1, 1];
  return ([x, y]) => {
    const [column, row] = [Math.round(x * GRID), Math.round(y * GRID)];
    const own = `${column} ${row}`;
    const known = named.get(own);
    if (known !== undefined) return known;
    const near = offsets
      .flatMap((right) => offsets.map((up) => named.get(`${column + right} ${row + up}`)))
      .find((name) => name !== undefined);
    const name = near ?? own;
    named.set(own, name);
    return name;
  };
}
