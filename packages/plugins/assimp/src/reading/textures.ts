import type { Blob } from 'node:buffer';
import type { GLTF } from '@gltf-transform/core';
import type { ResolveFile } from '../backend/contract.ts';
import type { MeshScene } from './mesh-scene.ts';
import { toGltfPicture } from './pictures.ts';

/** Puts the pictures that a model's materials name into its scene, each once. */
export class TextureLoader {
  readonly #scene: MeshScene;
  readonly #resolve: ResolveFile;
  readonly #loaded = new Map<string, Promise<GLTF.ITextureInfo | undefined>>();

  constructor(scene: MeshScene, resolve: ResolveFile) {
    this.#scene = scene;
    this.#resolve = resolve;
  }

  /** Gives nothing for a picture that isn't there, or that glTF has no room for. */
  load(name: string, content?: Blob): Promise<GLTF.ITextureInfo | undefined> {
    return this.#loaded.getOrInsertComputed(name, async () => {
      const data = await (content ? content.bytes() : this.#read(name));
      const picture = data && (await toGltfPicture(content?.type || name, data));
      return picture && this.#scene.addTexture(picture);
    });
  }

  async #read(name: string): Promise<Uint8Array | undefined> {
    const [, base64] = /^data:[^,]*;base64,(.*)$/s.exec(name) ?? [];
    return base64 === undefined ? this.#resolve(name) : Uint8Array.fromBase64(base64);
  }
}

/** Most files measure v from the bottom of a picture, and glTF from its top. */
export function flipTexCoords(texCoords: Float32Array<ArrayBuffer>): Float32Array<ArrayBuffer> {
  return texCoords.map((value, at) => (at % 2 === 1 ? 1 - value : value));
}
