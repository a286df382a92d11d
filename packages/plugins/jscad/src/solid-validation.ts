import { messageOf, type JsonObject } from '@zorlen/core';
import { computeMinMax, measureMeshTopology, type MeshTopology } from '@zorlen/gltf';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';
import type { Modeling, Solid } from './modeling.ts';
import type { JscadPart } from './parts.ts';
import { scaleToGrid, type SolidMesh } from './solid-mesh.ts';

const HINT =
  'Build the part from closed solids, and give the faces of a polyhedron common corners that run counter-clockwise seen from outside.';

/** Warns of a part that is no solid, which shows well enough but can't be printed or cut. */
export function jscadPartIssue(
  modeling: Modeling,
  { name, index, sourceName }: JscadPart,
  solid: Solid,
  { positions, isClosed }: SolidMesh,
): KernelIssue | undefined {
  const { boundaryCentroid, ...edges } = measureMeshTopology([{ positions }]);
  const nativeValidation = toValidation(validateJscadGeom3(modeling, solid, edges));
  const exportValidation = toValidation(
    isClosed ? undefined : 'its faces point inwards or enclose nothing',
  );
  const reason = nativeValidation.message ?? exportValidation.message;
  if (reason === undefined) return undefined;
  return {
    message: `JSCAD part '${name}' is not a closed oriented solid: ${reason}.`,
    code: 'GEOMETRY_INVALID',
    type: 'kernel',
    severity: 'warning',
    details: {
      producer: { kernelId, validator: 'geom3.validate' },
      geometry: {
        partName: name,
        partIndex: index,
        ...(sourceName !== undefined && { sourceName }),
        polygonCount: solid.polygons.length,
        normalizedPolygonCount: positions.length / 9,
        nativeValidation,
        exportValidation,
        topology: { ...edges, boundaryCentroid, aabb: meshAabb(positions) },
        hints: [HINT],
      },
    },
  };
}

function toValidation(message: string | undefined) {
  return message === undefined ? { valid: true } : { valid: false, message };
}

/**
 * What is wrong with a solid, or nothing. Its edges are counted in its mesh: the corners of neighbouring faces
 * mostly don't meet before.
 */
export function validateJscadGeom3(
  modeling: Modeling,
  solid: Solid,
  { irregularEdges }: Pick<MeshTopology, 'irregularEdges'>,
): string | undefined {
  const fault = findPolygonFault(modeling, solid);
  if (fault !== undefined) return fault;
  if (irregularEdges > 0) return `non-manifold edges ${irregularEdges}`;
  const { transforms } = solid;
  return transforms.every(Number.isFinite) ? undefined : `geom3 invalid transforms ${transforms}`;
}

/**
 * The library allows a face's corners to lie 1e-13 mm off its plane, which few Booleans and no restored solid
 * keep. At the size of this check, that is as much as the mesh rounds them.
 */
function findPolygonFault(modeling: Modeling, solid: Solid): string | undefined {
  const { geom3, poly3 } = modeling.geometries;
  const { scaled } = scaleToGrid(modeling, solid, modeling.maths.constants.NEPS);
  for (const [index, polygon] of geom3.toPolygons(scaled).entries()) {
    // The faults of the polygon itself name its corners as the model knows them.
    const fault =
      messageThrownBy(() => poly3.validate(polygon)) &&
      messageThrownBy(() => poly3.validate(withoutRounding(modeling, polygon))) &&
      messageThrownBy(() => poly3.validate(solid.polygons[index]));
    if (fault !== undefined) return fault;
  }
  return undefined;
}

/**
 * The face without corners that lie on the line between their neighbours, as far as the mesh tells: rounding makes dents of
 * some, above all once a solid was stored in single precision. Of a sliver that the mesh leaves out, a triangle is left.
 */
function withoutRounding({ geometries, maths }: Modeling, polygon: Polygon): Polygon {
  const { poly3 } = geometries;
  const { cross, distance, length, subtract } = maths.vec3;
  const { vertices } = polygon;
  const kept: typeof vertices = [];
  for (const [at, corner] of vertices.entries()) {
    const before = kept.at(-1) ?? vertices.at(-1)!;
    const next = vertices[(at + 1) % vertices.length]!;
    const [back, ahead] = [subtract([0, 0, 0], corner, before), subtract([0, 0, 0], next, corner)];
    const height = length(cross([0, 0, 0], back, ahead)) / distance(before, next);
    if (height > maths.constants.NEPS) kept.push(corner);
  }
  if (kept.length > 2) return poly3.create(kept);
  const triangles = vertices
    .slice(2)
    .map((end, at) => poly3.create([vertices[0]!, vertices[at + 1]!, end]));
  return triangles.find((triangle) => poly3.measureArea(triangle) > 0) ?? polygon;
}

type Polygon = Solid['polygons'][number];

function messageThrownBy(check: () => void): string | undefined {
  try {
    check();
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}

/** The box around flat positions. */
function meshAabb(positions: Float32Array): JsonObject {
  const { min, max } =
    positions.length === 0 ? { min: [0, 0, 0], max: [0, 0, 0] } : computeMinMax(positions);
  return { min, max, center: min.map((least, axis) => (least + max[axis]!) / 2) };
}
