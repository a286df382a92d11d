import type { PlainRecord } from '@zorlen/core';
import { TRIANGLES, type GlbChunks } from '@zorlen/gltf';
import type { TessellationReport } from '@zorlen/runtime';
import { accessorReader, type AccessorReader } from '../container/accessor-reader.ts';
import { recordAt, recordsIn } from '../container/glb-records.ts';
import { walkScene } from '../container/walk-scene.ts';
import type { MeshFigures } from './admission.ts';

/** How far a mesh may lie off the surface of an exact solid. */
export interface MeshTolerances {
  /** Millimetres. */
  readonly linearTolerance: number;
  /** Degrees. */
  readonly angularTolerance: number;
}

/**
 * Estimates how large the mesh of an exact solid becomes at other tolerances than those of the shown one. Meshing it
 * to find out takes minutes where the answer matters. For balls, rods, rings and rounded boxes the estimate lies within
 * a third of what the mesher gives.
 */
export function estimateMesh(
  chunks: GlbChunks,
  shown: TessellationReport,
  wanted: MeshTolerances,
): MeshFigures {
  const { triangles, vertices, linearTolerance, angularTolerance } = shown;
  if (!linearTolerance || !angularTolerance || triangles === 0) return shown;
  const growthAt = (radius: number) =>
    largestTurn({ linearTolerance, angularTolerance }, radius) / largestTurn(wanted, radius);
  const growth = growthOf(curvesOf(chunks), growthAt);
  return { triangles: Math.round(triangles * growth), vertices: Math.round(vertices * growth) };
}

/** The angle in radians by which a surface of this radius may turn along one side of a triangle. */
function largestTurn({ linearTolerance, angularTolerance }: MeshTolerances, radius: number) {
  return Math.min((angularTolerance * Math.PI) / 180, Math.sqrt((8 * linearTolerance) / radius));
}

/** How a surface is bent below one triangle. */
interface Curve {
  /** Millimetres, along the side that is bent most. Nothing where the surface is flat. */
  readonly radius: number | undefined;
  /** Whether it is bent in every direction, like a ball, and not like a rod. */
  readonly isDouble: boolean;
}

function growthOf(curves: Iterable<Curve>, growthAt: (radius: number) => number): number {
  let [flat, bent, sides, grown] = [0, 0, 0, 0];
  for (const { radius, isDouble } of curves) {
    if (radius === undefined) {
      flat += 1;
      continue;
    }
    const growth = growthAt(radius);
    bent += 1;
    sides += growth;
    grown += isDouble ? growth ** 2 : growth;
  }
  // A flat face has as many triangles as its rim has sides, and these follow the bent faces beside it.
  return bent === 0 ? 1 : (grown + (flat * sides) / bent) / (flat + bent);
}

function* curvesOf(chunks: GlbChunks): Generator<Curve> {
  const meshes: unknown[] = [];
  walkScene(chunks, undefined, (node) => void meshes.push(node['mesh']));
  for (const mesh of meshes) {
    for (const primitive of recordsIn(recordAt(chunks.json['meshes'], mesh)?.['primitives'])) {
      if (primitive && (primitive['mode'] ?? TRIANGLES) === TRIANGLES) {
        yield* curvesIn(chunks, primitive);
      }
    }
  }
}

function* curvesIn(chunks: GlbChunks, { attributes, indices }: PlainRecord): Generator<Curve> {
  const { POSITION, NORMAL } = attributes as PlainRecord;
  const positions = accessorReader(chunks, POSITION, 3);
  const normals = accessorReader(chunks, NORMAL, 3);
  if (!positions || !normals) return;
  const corners = accessorReader(chunks, indices, 1);
  const vertexAt = (corner: number) => (corners ? corners.read(corner, 0) : corner);
  const count = corners?.count ?? positions.count;
  for (let corner = 0; corner + 2 < count; corner += 3) {
    const [a, b, c] = [vertexAt(corner), vertexAt(corner + 1), vertexAt(corner + 2)];
    const radii = [
      radiusAlong(positions, normals, a, b),
      radiusAlong(positions, normals, b, c),
      radiusAlong(positions, normals, c, a),
    ].filter((radius) => radius !== undefined);
    const radius = radii.length === 0 ? undefined : Math.min(...radii);
    yield { radius, isDouble: radii.length === 3 };
  }
}

/** Normals that differ by less than this come from rounding. */
const SAME_NORMAL = 1e-3;

/** The radius of the surface along the line between two vertices, or nothing where it runs straight. */
function radiusAlong(
  positions: AccessorReader,
  normals: AccessorReader,
  from: number,
  to: number,
): number | undefined {
  let [turn, length, bend] = [0, 0, 0];
  for (let axis = 0; axis < 3; axis += 1) {
    const turned = normals.read(to, axis) - normals.read(from, axis);
    const way = positions.read(to, axis) - positions.read(from, axis);
    turn += turned ** 2;
    length += way ** 2;
    bend += turned * way;
  }
  const isStraight = turn < SAME_NORMAL ** 2 || bend === 0;
  return isStraight ? undefined : (1000 * length) / Math.abs(bend); // a GLB is in metres
}
