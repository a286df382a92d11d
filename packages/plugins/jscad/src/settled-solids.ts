import {
  computeMinMax,
  createGroups,
  doBoxesMeet,
  measureSurface,
  mendTriangles,
  separateCorners,
  weldCorners,
  type ExactSurface,
  type Surface,
} from '@zorlen/gltf';
import type { BodyJoiner } from '@zorlen/openscad/joined-bodies';
import type { Modeling, Solid } from './modeling.ts';

/**
 * Makes solids that can be combined of those in a file: the library takes faces that don't meet for endless blocks, and
 * cuts bodies that touch or overlap wrongly. Sound solids stay what they are, but are turned outwards: the reader of STL
 * files turns them inside out where their triangles have no normals, which many programs leave out.
 */
export function settleSolids(
  modeling: Modeling,
  shapes: readonly unknown[],
  joiner: BodyJoiner,
  tellOfHoles: () => void,
): unknown[] {
  const { geom3 } = modeling.geometries;
  if (!shapes.every((shape): shape is Solid => geom3.isA(shape))) return [...shapes];
  const parts = shapes.map((shape): Part => {
    const corners = cornersOf(geom3.toPolygons(shape));
    const mended = mendTriangles(corners, joiner.fillRim);
    if (mended?.isGuessed) tellOfHoles();
    return { shape, corners: mended ? separateCorners(mended) : corners, isSound: !mended };
  });
  const settle = (group: readonly Part[]): Solid[] => {
    const surface = surfaceOf(group);
    const { shape, isSound } = group[0]!;
    const joined = joiner.join(surface);
    const whole = joined && solidOf(modeling, shape, joined);
    if (whole && isJoined(modeling, whole, group)) return [whole];
    if (group.length > 1) return group.flatMap((part) => settle([part]));
    const solid = isSound ? shape : solidOf(modeling, shape, surface);
    return [measureSurface(surface).volume < 0 ? geom3.invert(solid) : solid];
  };
  return groupNeighbours(parts, ({ corners }) => computeMinMax(corners)).flatMap(settle);
}

interface Part {
  readonly shape: Solid;
  /** Three for each triangle. */
  readonly corners: Float32Array;
  readonly isSound: boolean;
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

interface Box {
  readonly min: readonly number[];
  readonly max: readonly number[];
}

/** Puts parts together whose boxes meet. */
export function groupNeighbours<Part>(
  parts: readonly Part[],
  boxOf: (part: Part) => Box,
): Part[][] {
  const groups = createGroups(parts.length);
  const boxes = parts.map(boxOf);
  for (const [at, one] of boxes.entries()) {
    for (const [before, other] of boxes.slice(0, at).entries()) {
      if (doBoxesMeet(one, other)) groups.join(at, before);
    }
  }
  return [...Map.groupBy(parts, (part) => groups.groupOf(parts.indexOf(part))).values()];
}

function surfaceOf(parts: readonly Part[]): Surface {
  return weldCorners(Float32Array.from(parts.flatMap(({ corners }) => [...corners])));
}

const SAME = 1e-6; // the share by which sums may differ

/** Whether the whole is less than its parts. It isn't where one of them only stands between others. */
function isJoined({ measurements }: Modeling, whole: Solid, parts: readonly Part[]): boolean {
  if (parts.length === 1) return true;
  const { measureArea, measureVolume } = measurements;
  const joined = { area: measureArea(whole), volume: measureVolume(whole) };
  const apart = parts.map((part) => measureSurface(surfaceOf([part])));
  return (['area', 'volume'] as const).some((size) => {
    const sum = apart.reduce((total, one) => total + Math.abs(one[size]), 0);
    return Math.abs(joined[size] - sum) > SAME * sum;
  });
}

function solidOf(
  { geometries }: Modeling,
  shape: Solid,
  { positions, triangles }: Surface | ExactSurface,
): Solid {
  const faces = Array.from({ length: triangles.length / 3 }, (_, face) => {
    const corners = [...triangles.subarray(face * 3, face * 3 + 3)];
    const points = corners.map((at) => [...positions.subarray(at * 3, at * 3 + 3)]);
    return geometries.poly3.create(points as [number, number, number][]);
  });
  // Where corners around a hole lie in line, some of the triangles that close it are mere lines.
  const polygons = faces.filter((face) => geometries.poly3.measureArea(face) > 0);
  return { ...shape, ...geometries.geom3.create(polygons) };
}
