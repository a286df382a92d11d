/*
 * Builds a material library as text while names are asked for: the first request for a material
 * picks its name and appends its entry, and later ones find the name in a map. Pictures are
 * collected in the same way, so materials that share a texture share its file. What the files hold
 * is therefore what was asked for before they are read.
 */
import type { Material, Texture } from '@gltf-transform/core';
import type { NamedFile } from '../backend/contract.ts';
import { colorOf, toSrgb } from './colors.ts';

/** The library of the materials that are asked for, and the pictures that they show. */
export class MtlWriter {
  readonly #name: string;
  readonly #names = new Map<Material | null, string>();
  readonly #textures = new Map<Texture, NamedFile>();
  #text = '';

  /** Takes the name of the model's files, without an extension. */
  constructor(name: string) {
    this.#name = name;
  }

  get files(): readonly NamedFile[] {
    const library = { name: `${this.#name}.mtl`, bytes: new TextEncoder().encode(this.#text) };
    return [library, ...this.#textures.values()];
  }

  nameOf(material: Material | null): string {
    return this.#names.getOrInsertComputed(material, () => {
      // The map doesn't have the new material yet, so numbers start at 1. If the first two
      // materials are both titled Red, the second becomes Red_2; a first one without a name
      // becomes material_1.
      const number = this.#names.size + 1;
      const title = material?.getName().replaceAll(/\s+/g, '_') || 'material';
      const name =
        [...this.#names.values()].includes(title) || title === 'material'
          ? `${title}_${number}`
          : title;
      this.#text += this.#describe(name, material);
      return name;
    });
  }

  #describe(name: string, material: Material | null): string {
    const [red = 1, green = 1, blue = 1, alpha = 1] = colorOf(material);
    const channels = [red, green, blue].map((channel) => (toSrgb(channel) / 255).toFixed(4));
    const texture = material?.getBaseColorTexture();
    const picture = texture ? `map_Kd ${this.#pictureOf(texture)}\n` : '';
    return `newmtl ${name}\nKd ${channels.join(' ')}\nd ${alpha}\n${picture}\n`;
  }

  #pictureOf(texture: Texture): string {
    return this.#textures.getOrInsertComputed(texture, () => {
      // A type of image/png gives png as it is, while image/jpeg gets the shorter jpg.
      const extension =
        texture.getMimeType() === 'image/jpeg'
          ? 'jpg'
          : texture.getMimeType().slice('image/'.length);
      const name = `${this.#name}-${this.#textures.size + 1}.${extension}`;
      return { name, bytes: texture.getImage() ?? new Uint8Array() };
    }).name;
  }
}
