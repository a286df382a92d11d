import { messageOf } from '@zorlen/core';
import { validateGlbMaterial, type GlbScenePrimitive } from '@zorlen/gltf';

export type Material = GlbScenePrimitive['material'];

/** A copy of a shape's glTF material, which the model can't change any more. It may need no texture coordinates. */
export function snapshotMaterial(material: unknown, label: string): Material | undefined {
  if (material === undefined) return undefined;
  try {
    validateGlbMaterial(material, { textureCount: 0, texCoordCount: 0, hasTangents: false });
  } catch (error) {
    throw new TypeError(`Granulith ${label}: ${messageOf(error)}`, { cause: error });
  }
  return JSON.parse(JSON.stringify(material)) as Material;
}

/** Lengths of volumes are in the unit of the file, and models give them in metres as glTF does. */
export function materialInMillimeters(material: Material): Material {
  const volume = material.extensions?.[VOLUME] as Readonly<Record<string, unknown>> | undefined;
  if (!volume) return material;
  const lengths = ['thicknessFactor', 'attenuationDistance'].flatMap((key) => {
    const length = volume[key];
    return typeof length === 'number' ? [[key, length * 1000]] : [];
  });
  const scaled = { ...volume, ...Object.fromEntries(lengths) };
  return { ...material, extensions: { ...material.extensions, [VOLUME]: scaled } };
}

const VOLUME = 'KHR_materials_volume';
