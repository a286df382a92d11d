import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { readGlbChunks, type GlbChunks } from '@zorlen/gltf';
import type { Vector } from '@zorlen/kinematics/vectors';
import type { RuntimeArtifact } from '@zorlen/runtime';
import { accessorReader } from './accessor-reader.ts';
import { recordAt, recordsIn } from './glb-records.ts';
import { identity, localMatrix, multiply, transformed, type Matrix } from './matrices.ts';
import { walkScene } from './walk-scene.ts';

export interface ModelBounds {
  readonly min: Vector;
  readonly max: Vector;
  /** By how much the model may reach further at each end: turned round parts are as large as their triangles here. */
  readonly uncertainty: number;
}

/** The box around the model of a GLB as models are written: in millimetres with Z up. */
export function millimeterBoundsOf(chunks: GlbChunks): ModelBounds | undefined {
  const bounds = modelBoundsOf(chunks);
  if (!bounds) return undefined;
  const { min, max, uncertainty } = bounds;
  return {
    min: [min[0] * 1000, -max[2] * 1000, min[1] * 1000],
    max: [max[0] * 1000, -min[2] * 1000, max[1] * 1000],
    uncertainty: uncertainty * 1000,
  };
}

/** The same of a whole file, or nothing where it can't be read. */
export function glbBounds(glb: Uint8Array): ModelBounds | undefined {
  const chunks = readGlbChunks(glb);
  return chunks && millimeterBoundsOf(chunks);
}

/** Whether a rendering is a GLB whose model has no shape. What it marks for looking at is in another scene. */
export function isEmpty({ content }: Pick<RuntimeArtifact, 'content'>): boolean {
  const chunks = content instanceof Uint8Array ? readGlbChunks(content) : undefined;
  if (chunks === undefined) return false;
  let hasMesh = false;
  walkScene(chunks, undefined, ({ mesh }) => {
    hasMesh ||= mesh !== undefined;
  });
  return !hasMesh;
}

/** The box around a model in metres with Y up, as glTF has it. */
export function modelBoundsOf(chunks: GlbChunks): ModelBounds | undefined {
  const { json } = chunks;
  const corners: Vector[] = [];
  let uncertainty = 0;
  walkScene(chunks, identity, (node, _, parent) => {
    const placement = multiply(parent, localMatrix(node));
    for (const primitive of recordsIn(recordAt(json['meshes'], node['mesh'])?.['primitives'])) {
      const attributes = primitive?.['attributes'] as PlainRecord | undefined;
      const accessor = recordAt(json['accessors'], attributes?.['POSITION']);
      if (!accessor) continue;
      // The box of a mesh says enough while it stands straight; turned, it is larger than what it holds.
      const extremes = isStraight(placement)
        ? undefined
        : extremesOf(chunks, attributes, placement);
      if (extremes) {
        corners.push(...extremes);
        const scale = Math.max(
          ...[0, 4, 8].map((at) => Math.hypot(...placement.slice(at, at + 3))),
        );
        uncertainty = Math.max(uncertainty, scale * bulgeOf(chunks, primitive!));
        continue;
      }
      const own = [...positionCorners(accessor), ...exactCorners(primitive!)];
      corners.push(...own.map((corner) => transformed(placement, corner)));
    }
    return placement;
  });
  if (corners.length === 0) return undefined;
  const extreme = (choose: typeof Math.min): Vector => {
    const along = (axis: 0 | 1 | 2) =>
      corners.reduce((value, corner) => choose(value, corner[axis]), corners[0]![axis]);
    return [along(0), along(1), along(2)];
  };
  return { min: extreme(Math.min), max: extreme(Math.max), uncertainty };
}

/** Whether each axis of the mesh still runs along one of the model's. */
function isStraight(placement: Matrix): boolean {
  return [0, 4, 8].every((start) => {
    const column = placement.slice(start, start + 3).map(Math.abs);
    return column.filter((part) => part > 1e-9 * Math.max(...column)).length <= 1;
  });
}

/** The lowest and the highest corner of the placed positions, or nothing where they can't be read. */
function extremesOf(
  chunks: GlbChunks,
  attributes: PlainRecord | undefined,
  placement: Matrix,
): Vector[] | undefined {
  const accessor = recordAt(chunks.json['accessors'], attributes?.['POSITION']);
  const positions = accessorReader(chunks, attributes?.['POSITION'], 3);
  if (!positions || positions.count === 0 || accessor?.['normalized'] === true) return undefined;
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (let element = 0; element < positions.count; element += 1) {
    const point = transformed(placement, [
      positions.read(element, 0),
      positions.read(element, 1),
      positions.read(element, 2),
    ]);
    for (const [axis, value] of point.entries()) {
      if (value < low[axis]!) low[axis] = value;
      if (value > high[axis]!) high[axis] = value;
    }
  }
  return [low, high] as unknown as Vector[];
}

/** The corners of the true box, which kernels tell of round parts: their triangles end short of it. */
function exactCorners({ extras }: PlainRecord): Vector[] {
  const exact = isPlainRecord(extras) ? extras['qivExactBounds'] : undefined;
  return isPlainRecord(exact) ? positionCorners({ min: exact['min'], max: exact['max'] }) : [];
}

/** How far the surface reaches beyond its triangles, in the mesh's own measure, by how its normals turn. */
function bulgeOf(chunks: GlbChunks, { attributes, indices }: PlainRecord): number {
  const { POSITION, NORMAL } = attributes as PlainRecord;
  const positions = accessorReader(chunks, POSITION, 3);
  const normals = accessorReader(chunks, NORMAL, 3);
  if (!positions || !normals) return 0;
  const corners = accessorReader(chunks, indices, 1);
  const vertexAt = (corner: number) => (corners ? corners.read(corner, 0) : corner);
  const count = corners?.count ?? positions.count;
  let bulge = 0;
  for (let corner = 0; corner < count; corner += 1) {
    const [from, to] = [vertexAt(corner), vertexAt(corner % 3 === 2 ? corner - 2 : corner + 1)];
    let bend = 0;
    for (const axis of [0, 1, 2]) {
      const turned = normals.read(to, axis) - normals.read(from, axis);
      bend += turned * (positions.read(to, axis) - positions.read(from, axis));
    }
    bulge = Math.max(bulge, bend / 8); // of an arc over its chord
  }
  return bulge;
}

/** The corners of the box around a mesh's positions, in the mesh's own coordinates. */
export function positionCorners(accessor: PlainRecord): Vector[] {
  const [low, high] = [accessor['min'], accessor['max']].map((bound) => boundOf(accessor, bound));
  if (!low || !high) return [];
  return [0, 1, 2, 3, 4, 5, 6, 7].map((corner) => [
    (corner & 1 ? high : low)[0],
    (corner & 2 ? high : low)[1],
    (corner & 4 ? high : low)[2],
  ]);
}

/** The numbers by which glTF divides normalized integers, by their component type. */
const divisors = new Map<unknown, number>([
  [5120, 127],
  [5121, 255],
  [5122, 32_767],
  [5123, 65_535],
]);

function boundOf({ normalized, componentType }: PlainRecord, bound: unknown): Vector | undefined {
  if (!Array.isArray(bound) || bound.length < 3) return undefined;
  if (!bound.every((component) => typeof component === 'number')) return undefined;
  const divisor = normalized === true ? divisors.get(componentType) : undefined;
  const [x, y, z] = divisor ? bound.map((value) => Math.max(value / divisor, -1)) : bound;
  return [x!, y!, z!];
}
