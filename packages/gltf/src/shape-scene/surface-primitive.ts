import { srgbHexToLinearTuple } from '../colors.ts';
import { TRIANGLES, type GlbScenePrimitive } from '../glb-scene.ts';
import { cadMaterialDefaults, createSurfaceMaterial } from '../material-defaults.ts';
import {
  createVertexTransform,
  transformNormalArray,
  transformVertexArray,
  type VertexTransformOptions,
} from '../vertex-transforms.ts';
import type { ShapeAppearance, ShapeGeometry } from './shape-geometry.ts';
import { visibleTrianglesOf } from './visible-triangles.ts';

/** The faces of a shape as triangles of a glTF scene. */
export function createSurfacePrimitive(
  { faces, ...appearance }: ShapeGeometry,
  axes: VertexTransformOptions,
): GlbScenePrimitive {
  const { indices, isClosed } = visibleTrianglesOf(faces);
  return {
    mode: TRIANGLES,
    positions: transformVertexArray(faces.vertices, axes),
    normals: transformNormalArray(faces.normals, axes),
    indices,
    ...(faces.texCoords && { texCoords: [Float32Array.from(faces.texCoords)] }),
    ...(faces.tangents && { tangents: transformTangentArray(faces.tangents, axes) }),
    material: appearance.material ?? createMaterial(appearance, isClosed),
  };
}

function createMaterial(
  { color, opacity, metalness, roughness }: ShapeAppearance,
  isClosed: boolean,
): GlbScenePrimitive['material'] {
  const [red, green, blue] = color
    ? srgbHexToLinearTuple(color, 1)
    : cadMaterialDefaults.baseColorFactor;
  const { pbrMetallicRoughness, ...material } = createSurfaceMaterial({
    color: [red, green, blue, opacity ?? 1],
    isClosed,
  });
  return {
    ...material,
    pbrMetallicRoughness: {
      ...pbrMetallicRoughness,
      ...(metalness !== undefined && { metallicFactor: metalness }),
      ...(roughness !== undefined && { roughnessFactor: roughness }),
    },
  };
}

/** Turns the directions to the file's axes, and leaves the handedness. */
function transformTangentArray(tangents: Float64Array, axes: VertexTransformOptions): Float32Array {
  const turn = createVertexTransform({ ...axes, unit: { length: 'millimeter' } });
  const turned = Float32Array.from(tangents);
  for (let at = 0; at < tangents.length; at += 4) {
    turned.set(turn(tangents[at]!, tangents[at + 1]!, tangents[at + 2]!), at);
  }
  return turned;
}
