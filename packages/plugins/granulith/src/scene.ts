import type { GlbScene, VertexTransformOptions } from '@zorlen/gltf';
import { createShapeScene } from '@zorlen/gltf/shape-scene';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import { kernelId } from './identity.ts';
import { materialInMillimeters } from './materials.ts';
import type { GranulithShape } from './shapes.ts';

export interface SceneOptions extends VertexTransformOptions {
  /** Tells which parts the triangles belong to. */
  readonly includeTopology: boolean;
}

/** What the GLB and glTF writers take: one node for each shape. */
export function createScene(shapes: readonly GranulithShape[], options: SceneOptions): GlbScene {
  const geometries = shapes.map(({ name, vertices, triangles, material }) => ({
    name,
    ...(material && {
      material: options.unit?.length === 'millimeter' ? materialInMillimeters(material) : material,
    }),
    faces: {
      vertices,
      normals: computeVertexNormals(vertices, triangles),
      triangles,
      faceGroups: [{ start: 0, count: triangles.length, faceId: 0 }],
    },
  }));
  return createShapeScene(geometries, {
    ...options,
    kernelId,
    includeEdges: false, // a voxel body has none
    mechanism: undefined,
    onIssues: () => {},
    checkpoint: checkAbort,
  });
}

/** Each vertex faces as its triangles do on average, larger ones counting more. */
function computeVertexNormals(vertices: Float32Array, triangles: Uint32Array): Float32Array {
  const normals = new Float32Array(vertices.length);
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [3 * triangles[at]!, 3 * triangles[at + 1]!, 3 * triangles[at + 2]!];
    const ux = vertices[b]! - vertices[a]!;
    const uy = vertices[b + 1]! - vertices[a + 1]!;
    const uz = vertices[b + 2]! - vertices[a + 2]!;
    const vx = vertices[c]! - vertices[a]!;
    const vy = vertices[c + 1]! - vertices[a + 1]!;
    const vz = vertices[c + 2]! - vertices[a + 2]!;
    for (const vertex of [a, b, c]) {
      normals[vertex]! += uy * vz - uz * vy;
      normals[vertex + 1]! += uz * vx - ux * vz;
      normals[vertex + 2]! += ux * vy - uy * vx;
    }
  }
  for (let at = 0; at < normals.length; at += 3) {
    const [x, y, z] = [normals[at]!, normals[at + 1]!, normals[at + 2]!];
    // Not `Math.hypot`: its last digit may differ between engines.
    const length = Math.sqrt(x * x + y * y + z * z) || 1;
    normals[at] = x / length;
    normals[at + 1] = y / length;
    normals[at + 2] = z / length;
  }
  return normals;
}
