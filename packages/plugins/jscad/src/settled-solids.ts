import {
  bodiesOf,
  createGroups,
  doBoxesMeet,
  findHollows,
  mendTriangles,
  weldCorners,
  withoutTwins,
  type SurfaceBody,
} from '@zorlen/gltf';
import type { Modeling, Solid } from './modeling.ts';

/**
 * Makes solids that can be combined of those in a file: the library takes faces that don't meet for endless blocks, and
 * cuts bodies that overlap wrongly. Sound solids stay what they are, but are turned outwards: the reader of STL files turns
 * them inside out where their triangles have no normals, which many programs leave out.
 */
export function settleSolids(
  modeling: Modeling,
  shapes: readonly unknown[],
  tellOfHoles: () => void,
): unknown[] {
  const { geom3 } = modeling.geometries;
  if (!shapes.every((shape): shape is Solid => geom3.isA(shape))) return [...shapes];
  const corners = shapes.map((shape) => cornersOf(geom3.toPolygons(shape)));
  const mended = corners.map(mendTriangles);
  if (mended.some((surface) => surface?.isGuessed)) tellOfHoles();
  const all = corners.flatMap((positions, shape) => {
    const surface = mended[shape] ?? weldCorners(positions);
    return bodiesOf(surface).map((body): Body => ({ ...body, shape }));
  });
  const bodies = withoutTwins(all);
  const parts = takeParts(modeling, bodies);
  const { solids, hasJoined } = joinParts(modeling, parts);
  const volumes = shapes.map((_, index) => volumeOf(all.filter(({ shape }) => shape === index)));
  const wanted = shapes.map((_, index) => volumeOf(parts.filter(({ shape }) => shape === index)));
  const isSound =
    !hasJoined &&
    mended.every((surface) => surface === undefined) &&
    volumes.every((volume, shape) => isSame(Math.abs(volume), wanted[shape]!));
  if (isSound) {
    return shapes.map((shape, index) => (volumes[index]! < 0 ? geom3.invert(shape) : shape));
  }
  return shapes.flatMap((shape, index) => {
    const own = solids.filter((one) => one.shape === index);
    if (own.length === 0) return []; // another one has it
    return [{ ...shape, ...geom3.create(own.flatMap(({ solid }) => geom3.toPolygons(solid))) }];
  });
}

interface Body extends SurfaceBody {
  /** Which of the file's shapes it belongs to. */
  readonly shape: number;
}

/** A body without its hollows. */
interface Part extends Pick<Body, 'min' | 'max' | 'shape' | 'volume'> {
  readonly solid: Solid;
}

function cornersOf(polygons: Solid['polygons']): Float32Array {
  const corners: number[] = [];
  for (const { vertices } of polygons) {
    for (let third = 2; third < vertices.length; third += 1) {
      corners.push(...vertices[0]!, ...vertices[third - 1]!, ...vertices[third]!);
    }
  }
  return Float32Array.from(corners);
}

function takeParts({ geometries }: Modeling, bodies: readonly Body[]): Part[] {
  const hollows = findHollows(bodies);
  const filled = bodies.filter((body) => !hollows.has(body));
  return filled.map((body) => {
    const own = [...hollows].filter(([, owner]) => owner === body).map(([hollow]) => hollow);
    const faces = [body, ...own].flatMap(({ surface, triangles, volume }, at) => {
      const isTurned = volume < 0 === (at === 0);
      return triangles.map((first) => {
        const corners = [...surface.triangles.subarray(first, first + 3)];
        const points = corners.map(
          (corner) => [...surface.positions.subarray(corner * 3, corner * 3 + 3)] as Point,
        );
        return geometries.poly3.create(isTurned ? points.toReversed() : points);
      });
    });
    // Where corners around a hole lie in line, some of the triangles that close it are mere lines.
    const polygons = faces.filter((face) => geometries.poly3.measureArea(face) > 0);
    const volume = Math.abs(body.volume) - own.reduce((sum, one) => sum + Math.abs(one.volume), 0);
    return { ...body, volume, solid: geometries.geom3.create(polygons) };
  });
}

type Point = [x: number, y: number, z: number];

const MOST_POLYGONS = 5000; // in all: joining two balls with 9,000 takes 16 s

/** Joins parts that overlap, or that touch in a face. */
function joinParts(
  { booleans, measurements }: Modeling,
  parts: readonly Part[],
): { readonly solids: readonly Pick<Part, 'solid' | 'shape'>[]; readonly hasJoined: boolean } {
  const groups = createGroups(parts.length);
  for (const [at, one] of parts.entries()) {
    for (const [before, other] of parts.slice(0, at).entries()) {
      if (doBoxesMeet(one, other)) groups.join(at, before);
    }
  }
  let hasJoined = false;
  const solids = Map.groupBy(parts, (part) => groups.groupOf(parts.indexOf(part)))
    .values()
    .flatMap((group) => {
      const apart = group.map(({ solid }) => solid);
      const polygons = apart.reduce((sum, solid) => sum + solid.polygons.length, 0);
      if (group.length === 1 || polygons > MOST_POLYGONS) return group;
      const solid = booleans.union(apart);
      const [volume, area] = [measurements.measureVolume, measurements.measureArea].map(
        (measure) => measure(solid) / apart.reduce((sum, one) => sum + measure(one), 0),
      ) as [number, number];
      // The library gives too much where faces nearly touch.
      if (volume > 1 + SAME || (volume > 1 - SAME && area > 1 - SAME)) return group;
      hasJoined = true;
      return [{ solid, shape: Math.min(...group.map(({ shape }) => shape)) }];
    })
    .toArray();
  return { solids, hasJoined };
}

function volumeOf(bodies: readonly Pick<Body, 'volume'>[]): number {
  return bodies.reduce((sum, { volume }) => sum + volume, 0);
}

const SAME = 1e-6; // the share by which sums may differ

function isSame(one: number, other: number): boolean {
  return Math.abs(one - other) <= SAME * Math.abs(other);
}
