import type { GLTF } from '@gltf-transform/core';

/** How surfaces look where a model says nothing else. glTF calls the second factor `metallicFactor`. */
export const cadMaterialDefaults = {
  roughnessFactor: 0.35,
  metalnessFactor: 0,
  baseColorFactor: [0.7, 0.7, 0.7, 1],
} as const;

/** The lines that show a model's edges, in linear light. Their writers also mark the material as unlit. */
export const cadEdgeOverlayMaterialDefaults = {
  baseColorFactor: [0, 0, 0, 1],
  metallicFactor: 0,
  roughnessFactor: 1,
  doubleSided: true,
  alphaMode: 'OPAQUE',
} as const;

export type LinearColor = readonly [red: number, green: number, blue: number, alpha: number];

/** The material of a part's faces, in its colour in linear light. Only closed parts hide what is behind them. */
export function createSurfaceMaterial({
  color = cadMaterialDefaults.baseColorFactor,
  isClosed,
}: {
  readonly color?: LinearColor | undefined;
  readonly isClosed: boolean;
}): GLTF.IMaterial {
  return {
    pbrMetallicRoughness: {
      baseColorFactor: [...color],
      metallicFactor: cadMaterialDefaults.metalnessFactor,
      roughnessFactor: cadMaterialDefaults.roughnessFactor,
    },
    doubleSided: !isClosed,
    alphaMode: color[3] < 1 ? 'BLEND' : 'OPAQUE',
  };
}

/** The material of lines, which no light falls on. */
export function createLineMaterial(
  color: LinearColor = cadEdgeOverlayMaterialDefaults.baseColorFactor,
): GLTF.IMaterial {
  const { doubleSided, alphaMode, ...factors } = cadEdgeOverlayMaterialDefaults;
  return {
    pbrMetallicRoughness: { ...factors, baseColorFactor: [...color] },
    doubleSided,
    alphaMode: color[3] < 1 ? 'BLEND' : alphaMode,
    extensions: { KHR_materials_unlit: {} },
  };
}
