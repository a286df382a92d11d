import {
  materialInUnit,
  needsSurfaceCoordinates,
  type GlbScene,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import { addSurfaceCoordinates, createShapeScene, type FaceMesh } from '@zorlen/gltf/shape-scene';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';
import type { GranulithHandle, GranulithShape } from './shapes.ts';

export interface SceneOptions extends VertexTransformOptions {
  /** Tells which parts the triangles belong to. */
  readonly includeTopology: boolean;
  /** Takes what is wrong with the model's mechanism. */
  onIssues(issues: readonly KernelIssue[]): void;
}

/** What the GLB and glTF writers take: one node for each shape. */
export function createScene(
  { shapes, resources, mechanism }: GranulithHandle,
  options: SceneOptions,
): GlbScene {
  const geometries = shapes.map((shape) => {
    const { name, material } = shape;
    return {
      name,
      ...(material && { material: materialInUnit(material, options.unit) }),
      faces: facesOf(shape),
    };
  });
  const scene = createShapeScene(geometries, {
    ...options,
    kernelId,
    includeEdges: false, // a voxel body has none
    mechanism,
    checkpoint: checkAbort,
  });
  return { ...scene, ...resources };
}

function facesOf({ vertices, triangles, material }: GranulithShape): FaceMesh {
  const normals = computeVertexNormals(vertices, triangles);
  const faceGroups = [{ start: 0, count: triangles.length, faceId: 0 }];
  const faces = { vertices, normals, triangles, faceGroups };
  return needsSurfaceCoordinates(material) ? addSurfaceCoordinates(faces) : faces;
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
