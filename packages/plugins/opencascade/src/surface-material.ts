/*
 * Makes the glTF material of a surface from a shape's looks, with the CAD defaults for what they
 * leave open.
 */
import {
  cadMaterialDefaults,
  createSurfaceMaterial,
  normalizeColor,
  srgbHexToLinearTuple,
  type GlbScenePrimitive,
} from '@zorlen/gltf';
import type { ShapePresentation } from './shapes.ts';

/** The material of a shape's faces. The writer refuses factors outside of 0 to 1. */
export function surfaceMaterial(
  { color, opacity, metalness, roughness }: ShapePresentation,
  isClosed: boolean,
): GlbScenePrimitive['material'] {
  const [red, green, blue, alpha] = color
    ? srgbHexToLinearTuple(color, normalizeColor(color).alpha)
    : cadMaterialDefaults.baseColorFactor;
  // The opacity wins over the alpha of the colour, even when it is 0: "#ff000080" with an opacity
  // of 1 is opaque.
  const material = createSurfaceMaterial({
    color: [red, green, blue, opacity ?? alpha],
    isClosed,
  });
  // Factors that aren't given are left out, since undefined would overwrite the defaults.
  return {
    ...material,
    pbrMetallicRoughness: {
      ...material.pbrMetallicRoughness,
      ...(metalness !== undefined && { metallicFactor: metalness }),
      ...(roughness !== undefined && { roughnessFactor: roughness }),
    },
  };
}
