import type { GLTF } from '@gltf-transform/core';
import type { GlbScenePrimitive } from './glb-scene.ts';
import { serializeMaterial, validateGlbMaterial } from './material-checks.ts';

/** The materials of one file in the order of their first use; records of equal JSON text are one. */
export class MaterialList {
  readonly records: GLTF.IMaterial[] = [];
  readonly #textureCount: number;
  readonly #indexOfText = new Map<string, number>();
  readonly #known = new Map<GLTF.IMaterial, { index: number; checkedFor: Set<string> }>();

  constructor(textureCount: number) {
    this.#textureCount = textureCount;
  }

  /** Gives the index of the primitive's material, once it is known to suit the primitive. */
  indexOf({ material, texCoords = [], tangents }: GlbScenePrimitive): number {
    const layout = `${texCoords.length} ${tangents !== undefined}`;
    const known = this.#known.get(material);
    if (known?.checkedFor.has(layout)) return known.index;

    validateGlbMaterial(material, {
      textureCount: this.#textureCount,
      texCoordCount: texCoords.length,
      hasTangents: tangents !== undefined,
    });
    if (known !== undefined) {
      known.checkedFor.add(layout);
      return known.index;
    }
    const index = this.#indexOfEqual(material);
    this.#known.set(material, { index, checkedFor: new Set([layout]) });
    return index;
  }

  #indexOfEqual(material: GLTF.IMaterial): number {
    const text = serializeMaterial(material);
    const index = this.#indexOfText.get(text) ?? this.records.push(material) - 1;
    this.#indexOfText.set(text, index);
    return index;
  }
}
