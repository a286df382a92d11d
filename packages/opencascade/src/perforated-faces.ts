import { weld, type FaceGroup } from '@zorlen/gltf';
import { cross, dot, type Vector } from '@zorlen/kinematics/vectors';
import earcut, { deviation } from 'earcut';
import type { TopoDS_Compound, TopoDS_Shape } from 'replicad-opencascadejs';
import { readPoint } from './booleans/places.ts';
import { exploreShapes } from './explore-shapes.ts';
import { hashCodeOf } from './extensions/hash-code.ts';
import type { Bindings } from './instance.ts';

/** OpenCascade's mesher takes four times as long for twice as many holes of a flat face. Ours is quicker from here on. */
const LEAST_HOLES = 50;

/** A flat face that OpenCascade doesn't mesh. */
interface PerforatedFace {
  /** Its place among the faces of the shape. */
  readonly place: number;
  readonly faceId: number;
  readonly wireCount: number;
  readonly origin: Vector;
  readonly x: Vector;
  readonly y: Vector;
  readonly normal: Vector;
}

export interface PerforatedShape {
  readonly perforated: readonly PerforatedFace[];
  readonly faceCount: number;
  /** All other faces, in their order, and the edges that belong to no face. */
  readonly others: TopoDS_Compound;
}

/** Sets flat faces with many holes apart from the others, which OpenCascade goes on to mesh. Who asks deletes the others. */
export function setPerforatedApart(oc: Bindings, shape: TopoDS_Shape): PerforatedShape | undefined {
  const perforated: PerforatedFace[] = [];
  const edgesOfThem = new Set<number>();
  let place = -1;
  for (const face of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    place += 1;
    const wireCount = face.NbChildren();
    if (wireCount <= LEAST_HOLES) continue;
    const plane = planeOf(oc, face);
    if (!plane || perforated.some((other) => isCoplanar(other, plane))) continue;
    const edges = Array.from(exploreShapes(oc, face, 'TopAbs_EDGE'), (edge) =>
      hashCodeOf(oc, edge),
    );
    // Nobody would divide an edge between two of them.
    if (edges.some((edge) => edgesOfThem.has(edge))) continue;
    for (const edge of edges) edgesOfThem.add(edge);
    perforated.push({ place, faceId: hashCodeOf(oc, face), wireCount, ...plane });
  }
  if (perforated.length === 0) return undefined;
  const others = new oc.TopoDS_Compound();
  using builder = new oc.TopoDS_Builder();
  builder.MakeCompound(others);
  const apart = new Set(perforated.map((face) => face.place));
  let at = 0;
  for (const face of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    if (!apart.has(at)) builder.Add(others, face);
    at += 1;
  }
  for (const edge of exploreShapes(oc, shape, 'TopAbs_EDGE', 'TopAbs_FACE')) {
    builder.Add(others, edge);
  }
  // A border without a face beside it can't be filled, and would be missing among the edges.
  for (const edge of exploreShapes(oc, others, 'TopAbs_EDGE')) {
    edgesOfThem.delete(hashCodeOf(oc, edge));
  }
  if (edgesOfThem.size === 0) return { perforated, faceCount: at, others };
  others.delete();
  return undefined;
}

function planeOf(oc: Bindings, shape: TopoDS_Shape) {
  using face = oc.TopoDS.Face(shape);
  using surface = new oc.BRepAdaptor_Surface(face, false);
  if (surface.GetType() !== 'GeomAbs_Plane') return undefined;
  using plane = surface.Plane();
  using location = plane.Location();
  using xAxis = plane.XAxis();
  using yAxis = plane.YAxis();
  using x = xAxis.Direction();
  using y = yAxis.Direction();
  const [along, across] = [readPoint(x), readPoint(y)];
  return { origin: readPoint(location), x: along, y: across, normal: cross(along, across) };
}

const SAME_PLANE = 1e-3; // millimetres

/** The borders of two such faces couldn't be told apart. */
function isCoplanar(
  { normal, origin }: PerforatedFace,
  other: Pick<PerforatedFace, 'normal' | 'origin'>,
): boolean {
  const isParallel = Math.abs(dot(normal, other.normal)) > 1 - 1e-9;
  return isParallel && Math.abs(dot(normal, other.origin) - dot(normal, origin)) < SAME_PLANE;
}

export interface FaceTriangles {
  readonly vertices: Float32Array;
  readonly normals: Float32Array;
  readonly triangles: Uint32Array;
  readonly faceGroups: readonly FaceGroup[];
}

/** Fills the borders that the perforated faces have left open. Gives nothing where a border has a fault. */
export function fillPerforated(
  { perforated, faceCount }: PerforatedShape,
  mesh: FaceTriangles,
): FaceTriangles | undefined {
  if (mesh.faceGroups.length !== faceCount - perforated.length) return undefined;
  const fillings = perforated.map((face) => fillingOf(face, mesh));
  if (!fillings.every((filling) => filling !== undefined)) return undefined;
  const pointCount = fillings.reduce((sum, { points }) => sum + points.length, 0);
  const vertices = new Float32Array(mesh.vertices.length + pointCount * 3);
  const normals = new Float32Array(vertices.length);
  vertices.set(mesh.vertices);
  normals.set(mesh.normals);
  const count = fillings.reduce((sum, { corners }) => sum + corners.length, mesh.triangles.length);
  const triangles = new Uint32Array(count);
  const faceGroups: FaceGroup[] = [];
  let next = mesh.vertices.length / 3;
  let start = 0;
  const add = (faceId: number, corners: ArrayLike<number>): void => {
    triangles.set(corners, start);
    faceGroups.push({ start, count: corners.length, faceId });
    start += corners.length;
  };
  const others = mesh.faceGroups.values();
  for (let place = 0; place < faceCount; place += 1) {
    const index = perforated.findIndex((face) => face.place === place);
    if (index < 0) {
      const group = others.next().value!;
      add(group.faceId, mesh.triangles.subarray(group.start, group.start + group.count));
      continue;
    }
    const { points, corners, normal } = fillings[index]!;
    const first = next;
    for (const point of points) {
      vertices.set(mesh.vertices.subarray(point * 3, point * 3 + 3), next * 3);
      normals.set(normal, next * 3);
      next += 1;
    }
    add(
      perforated[index]!.faceId,
      corners.map((corner) => first + corner),
    );
  }
  return { vertices, normals, triangles, faceGroups };
}

interface Filling {
  /** Vertices of the mesh. */
  readonly points: readonly number[];
  /** Three places among the points for each triangle. */
  readonly corners: readonly number[];
  readonly normal: Vector;
}

function fillingOf(face: PerforatedFace, mesh: FaceTriangles): Filling | undefined {
  const loops = openLoops(face, mesh);
  if (loops?.length !== face.wireCount) return undefined;
  const flat = loops.map((loop) => loop.flatMap((point) => placeIn(face, mesh.vertices, point)));
  const areas = flat.map(areaOf);
  const outer = areas.reduce(
    (best, area, at) => (Math.abs(area) > Math.abs(areas[best]!) ? at : best),
    0,
  );
  const order = [outer, ...loops.keys().filter((at) => at !== outer)];
  const points = order.flatMap((at) => loops[at]!);
  // Points on a straight border would be left out, so none lies on it quite exactly.
  const size = Math.sqrt(Math.abs(areas[outer]!));
  const places = order
    .flatMap((at) => flat[at]!)
    .map((value, at) => value + 1e-9 * size * Math.sin(at * 12.9898));
  const holes: number[] = [];
  let end = 0;
  for (const at of order) {
    if (end > 0) holes.push(end);
    end += loops[at]!.length;
  }
  const corners = earcut(places, holes);
  const isWhole = corners.length === 3 * (points.length + 2 * holes.length - 2);
  if (!isWhole || deviation(places, holes, 2, corners) > 1e-6) return undefined;
  // The triangles beside it run along the border one way, and those of the face the other way.
  const isUp = areas[outer]! < 0;
  let area = 0;
  for (let at = 0; at < corners.length; at += 3) {
    const triangle = corners.slice(at, at + 3);
    area += areaOf(triangle.flatMap((corner) => places.slice(corner * 2, corner * 2 + 2)));
  }
  const turned = area > 0 === isUp ? corners : corners.toReversed();
  const [x, y, z] = face.normal;
  return { points, corners: turned, normal: isUp ? face.normal : [-x, -y, -z] };
}

/** The borders in the plane of the face beside which there is a triangle on one side only. */
function openLoops(
  { origin, normal }: PerforatedFace,
  { vertices, triangles }: FaceTriangles,
): number[][] | undefined {
  const heightOfOrigin = dot(normal, origin);
  const [nx, ny, nz] = normal;
  const inPlane = new Uint8Array(vertices.length / 3);
  const found: number[] = [];
  for (let point = 0; point < inPlane.length; point += 1) {
    const at = point * 3;
    const height = nx * vertices[at]! + ny * vertices[at + 1]! + nz * vertices[at + 2]!;
    // Places are rounded to some seven digits.
    const slack = SAME_PLANE + 1e-6 * Math.abs(heightOfOrigin);
    if (Math.abs(height - heightOfOrigin) > slack) continue;
    inPlane[point] = 1;
    found.push(point);
  }
  const places = new Float32Array(found.length * 3);
  for (const [at, point] of found.entries()) {
    places.set(vertices.subarray(point * 3, point * 3 + 3), at * 3);
  }
  const [ids] = weld([places]).ids;
  const idOf = new Uint32Array(inPlane.length);
  const pointOf = new Uint32Array(found.length);
  for (const [at, point] of found.entries()) {
    idOf[point] = ids![at]!;
    pointOf[ids![at]!] = point;
  }
  const count = found.length;
  const sides = new Set<number>();
  for (let side = 0; side < triangles.length; side += 1) {
    const from = triangles[side]!;
    if (inPlane[from] === 0) continue;
    const to = triangles[side % 3 === 2 ? side - 2 : side + 1]!;
    if (inPlane[to] === 0) continue;
    const [a, b] = [idOf[from]!, idOf[to]!];
    if (a !== b && !sides.delete(b * count + a)) sides.add(a * count + b);
  }
  const next = new Map<number, number>();
  for (const side of sides) {
    const from = Math.floor(side / count);
    if (next.has(from)) return undefined; // borders touch there
    next.set(from, side % count);
  }
  const loops: number[][] = [];
  for (const [start] of next) {
    const loop: number[] = [];
    for (let at: number | undefined = start; at !== undefined && next.has(at);) {
      loop.push(pointOf[at]!);
      const to: number = next.get(at)!;
      next.delete(at);
      at = to;
      if (at !== start && !next.has(at)) return undefined; // it doesn't close
    }
    loops.push(loop);
  }
  return loops;
}

function placeIn(
  { origin, x, y }: PerforatedFace,
  vertices: Float32Array,
  point: number,
): number[] {
  const at = point * 3;
  const place: Vector = [vertices[at]!, vertices[at + 1]!, vertices[at + 2]!];
  return [x, y].map((axis) => dot(place, axis) - dot(origin, axis));
}

/** Twice the area of a polygon, less than 0 if it runs clockwise. */
function areaOf(polygon: readonly number[]): number {
  let area = 0;
  for (let at = 0; at < polygon.length; at += 2) {
    const next = (at + 2) % polygon.length;
    area += polygon[at]! * polygon[next + 1]! - polygon[next]! * polygon[at + 1]!;
  }
  return area;
}
