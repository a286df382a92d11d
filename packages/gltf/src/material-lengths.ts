import type { GLTF } from '@gltf-transform/core';
import type { VertexTransformOptions } from './vertex-transforms.ts';

const VOLUME = 'KHR_materials_volume';

/** Lengths of volumes are in the unit of the file, and models give them in metres as glTF does. */
export function materialInUnit(
  material: GLTF.IMaterial,
  unit: VertexTransformOptions['unit'],
): GLTF.IMaterial {
  const volume = material.extensions?.[VOLUME] as Readonly<Record<string, unknown>> | undefined;
  if (!volume || unit?.length !== 'millimeter') return material;
  const lengths = ['thicknessFactor', 'attenuationDistance'].flatMap((key) => {
    const length = volume[key];
    return typeof length === 'number' ? [[key, length * 1000]] : [];
  });
  const scaled = { ...volume, ...Object.fromEntries(lengths) };
  return { ...material, extensions: { ...material.extensions, [VOLUME]: scaled } };
}
