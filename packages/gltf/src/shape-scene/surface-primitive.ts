/*
 * Turns the faces of a shape into one glTF triangle primitive, with positions, normals and
 * tangents brought to the file's axes. Colour comes from the shape's own material, else from its
 * face colours, else from its single colour. The material also depends on whether the visible
 * triangles enclose a volume.
 */
import { srgbHexToLinearTuple, srgbToLinear } from '../colors.ts';
import { TRIANGLES, type GlbScenePrimitive } from '../glb-scene.ts';
import {
  cadMaterialDefaults,
  createSurfaceMaterial,
  type LinearColor,
} from '../material-defaults.ts';
import {
  createVertexTransform,
  transformNormalArray,
  transformVertexArray,
  type VertexTransformOptions,
} from '../vertex-transforms.ts';
import type { FaceColor, FaceMesh, ShapeAppearance, ShapeGeometry } from './shape-geometry.ts';
import { visibleTrianglesOf, type VisibleTriangles } from './visible-triangles.ts';

/** The faces of a shape as triangles of a glTF scene. */
export function createSurfacePrimitive(
  { faces, faceColors, ...appearance }: ShapeGeometry,
  axes: VertexTransformOptions,
): GlbScenePrimitive {
  const visible = visibleTrianglesOf(faces);
  const { material } = appearance;
  const color = linearColorOf(appearance);
  // A material of its own overrules the face colours. Otherwise glTF multiplies vertex colours by
  // the base colour, so that becomes white and keeps just its alpha: an opacity of 0.5 gives 1, 1,
  // 1, 0.5.
  const colors = faceColors && !material && colorsOfVertices(faces, faceColors, color);
  return {
    mode: TRIANGLES,
    positions: transformVertexArray(faces.vertices, axes),
    normals: transformNormalArray(faces.normals, axes),
    indices: visible.indices,
    ...(faces.texCoords && { texCoords: [Float32Array.from(faces.texCoords)] }),
    ...(faces.tangents && { tangents: transformTangentArray(faces.tangents, axes) }),
    ...(colors && { colors }),
    material: material ?? createMaterial(appearance, visible, colors ? [1, 1, 1, color[3]] : color),
  };
}

export function linearColorOf({ color, opacity = 1 }: ShapeAppearance): LinearColor {
  const [red, green, blue] = color
    ? srgbHexToLinearTuple(color, 1)
    : cadMaterialDefaults.baseColorFactor;
  return [red, green, blue, opacity];
}

/** Faces share no vertices, so each vertex has the colour of its face. */
function colorsOfVertices(
  { vertices, triangles, faceGroups }: FaceMesh,
  faceColors: readonly (FaceColor | null)[],
  [red, green, blue]: LinearColor,
): Float32Array {
  const colors = new Float32Array(vertices.length);
  for (const [group, { start, count }] of faceGroups.entries()) {
    // Face colours are sRGB and need converting; the fallback for null is linear already.
    const color = faceColors[group]?.map(srgbToLinear) ?? [red, green, blue];
    // The groups are ranges of the full triangle list, not of the visible indices. Vertex 4 fills
    // the numbers 12 to 14.
    for (const vertex of triangles.subarray(start, start + count)) colors.set(color, vertex * 3);
  }
  return colors;
}

function createMaterial(
  { metalness, roughness }: ShapeAppearance,
  visible: VisibleTriangles,
  color: LinearColor,
): GlbScenePrimitive['material'] {
  // Opacity is tested first, because finding out whether the mesh is closed is slow and a
  // see-through shape doesn't need it.
  const hidesItsInside = color[3] === 1 && visible.isClosed;
  const { pbrMetallicRoughness, ...material } = createSurfaceMaterial({
    color,
    isClosed: hidesItsInside,
  });
  // Only undefined keeps the default; a metalness or roughness of 0 is a real value and replaces
  // it.
  const { roughnessFactor, ...factors } = {
    ...pbrMetallicRoughness,
    ...(metalness !== undefined && { metallicFactor: metalness }),
    ...(roughness !== undefined && { roughnessFactor: roughness }),
  };
  return {
    ...material,
    // Without a roughness, glTF takes 1.
    pbrMetallicRoughness: { ...factors, ...(roughnessFactor !== 1 && { roughnessFactor }) },
  };
}

/** Turns the directions to the file's axes, and leaves the handedness. */
function transformTangentArray(tangents: Float64Array, axes: VertexTransformOptions): Float32Array {
  // Directions must not be scaled, so the unit is fixed to millimetres whatever unit the file has.
  const turn = createVertexTransform({ ...axes, unit: { length: 'millimeter' } });
  // The copy already holds each w, and the loop overwrites only the three numbers before it.
  const turned = Float32Array.from(tangents);
  for (let at = 0; at < tangents.length; at += 4) {
    turned.set(turn(tangents[at]!, tangents[at + 1]!, tangents[at + 2]!), at);
  }
  return turned;
}
