import type { Accessor, Document, mat4, Primitive, TypedArray } from '@gltf-transform/core';
import { gltfFrame, resolveCoordinateTransform, TRIANGLES, type Frame } from '@zorlen/gltf';
import { writeGltfDocument } from '@zorlen/gltf/extensions';
import type { ReadModel } from './contract.ts';
import { flatNormalsOf } from './flat-normals.ts';

/** What a library has read into a glTF document, with all that such a document can hold. */
export class DocumentModel implements ReadModel {
  readonly #document: Document;

  /** Takes the axes and the unit that the library has left the model in. */
  constructor(document: Document, frame: Frame = gltfFrame) {
    this.#document = document;
    if (frame !== gltfFrame) placeInFrame(document, frame);
  }

  generateNormals(): void {
    for (const mesh of this.#document.getRoot().listMeshes()) {
      for (const primitive of mesh.listPrimitives()) {
        const isSurface = primitive.getMode() === TRIANGLES && primitive.getAttribute('POSITION');
        if (!isSurface || primitive.getAttribute('NORMAL')) continue;
        separateTriangles(primitive);
        const positions = primitive.getAttribute('POSITION')!;
        const values = Float32Array.from({ length: positions.getCount() * 3 });
        for (let vertex = 0; vertex < positions.getCount(); vertex += 1) {
          values.set(positions.getElement(vertex, []), vertex * 3);
        }
        const normals = positions.clone().setArray(flatNormalsOf(values)).setNormalized(false);
        primitive.setAttribute('NORMAL', normals);
      }
    }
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

/** Triangles with normals of their own share no corners. */
function separateTriangles(primitive: Primitive): void {
  const indices = primitive.getIndices()?.getArray();
  if (!indices) return;
  for (const semantic of primitive.listSemantics()) {
    const shared = primitive.getAttribute(semantic)!;
    primitive.setAttribute(semantic, shared.clone().setArray(valuesAt(shared, indices)));
  }
  primitive.setIndices(null);
}

function valuesAt(accessor: Accessor, indices: TypedArray): TypedArray {
  const values = accessor.getArray()!;
  const size = accessor.getElementSize();
  const Type = values.constructor as new (length: number) => TypedArray;
  const separate = new Type(indices.length * size);
  for (let index = 0; index < indices.length; index += 1) {
    for (let component = 0; component < size; component += 1) {
      separate[index * size + component] = values[indices[index]! * size + component]!;
    }
  }
  return separate;
}
