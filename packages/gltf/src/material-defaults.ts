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
