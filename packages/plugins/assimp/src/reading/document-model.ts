import type { Document, mat4 } from '@gltf-transform/core';
import { gltfFrame, resolveCoordinateTransform, type Frame } from '@zorlen/gltf';
import { writeGltfDocument } from '@zorlen/gltf/extensions';
import type { ReadModel } from './contract.ts';

/** What a library has read into a glTF document, with all that such a document can hold. */
export class DocumentModel implements ReadModel {
  readonly #document: Document;

  /** Takes the axes and the unit that the library has left the model in. */
  constructor(document: Document, frame: Frame = gltfFrame) {
    this.#document = document;
    if (frame !== gltfFrame) placeInFrame(document, frame);
  }

  joinVertices(): void {} // the libraries have done it

  scale(factor: number): void {
    placeInFrame(this.#document, { ...gltfFrame, metersPerUnit: factor });
  }

  toGlb(): Promise<Uint8Array<ArrayBuffer>> {
    return writeGltfDocument(this.#document, 'glb');
  }
}

function placeInFrame(document: Document, frame: Frame): void {
  const { matrix } = resolveCoordinateTransform({ source: frame, target: gltfFrame });
  for (const scene of document.getRoot().listScenes()) {
    const world = document.createNode().setMatrix(matrix as mat4);
    for (const node of scene.listChildren()) world.addChild(node);
    scene.addChild(world);
  }
}
