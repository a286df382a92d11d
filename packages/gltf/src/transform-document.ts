import type { Accessor, Document, mat4 } from '@gltf-transform/core';
import type { Volume } from '@gltf-transform/extensions';
import { gltfFrame, resolveCoordinateTransform, type Frame, type Quaternion } from './frames.ts';
import { normalize, type Vector } from './vectors.ts';

// Attributes are transformed here, since the glTF library's own transform of primitives (4.5) mixes up the
// components of tangents and gives the directions of morph targets a new length.

/** Turns everything in the document by a rotation between signed axes, given in both its forms. */
export function applyRotationToDocument(
  document: Document,
  matrix: readonly number[],
  quaternion: Quaternion,
): void {
  for (const { accessor, semantic, isMorphTarget } of spatialAttributesOf(document)) {
    if (semantic === 'POSITION') transformPositionAccessor(accessor, matrix);
    else if (isMorphTarget) transformMorphDirectionAccessor(accessor, matrix);
    else transformTangentAccessor(accessor, matrix);
  }
  // Nodes are turned about their own axes too, so that the scene turns as a whole.
  const inverse: Quaternion = [-quaternion[0], -quaternion[1], -quaternion[2], quaternion[3]];
  for (const node of document.getRoot().listNodes()) {
    const turned = multiply(multiply(quaternion, node.getRotation()), inverse);
    node
      .setTranslation(transform(matrix, node.getTranslation()))
      .setRotation(turned)
      .setScale(transform(matrix.map(Math.abs), node.getScale()));
  }
}

/** Scales everything in the document, given the factor and its matrix. */
export function applyUniformScaleToDocument(
  document: Document,
  matrix: readonly number[],
  factor: number,
): void {
  for (const { accessor, semantic } of spatialAttributesOf(document)) {
    if (semantic === 'POSITION') transformPositionAccessor(accessor, matrix);
  }
  for (const node of document.getRoot().listNodes()) {
    const [x, y, z] = node.getTranslation();
    node.setTranslation([x * factor, y * factor, z * factor]);
  }
  for (const material of document.getRoot().listMaterials()) {
    const volume = material.getExtension<Volume>('KHR_materials_volume');
    volume
      ?.setThicknessFactor(volume.getThicknessFactor() * factor)
      .setAttenuationDistance(volume.getAttenuationDistance() * factor);
  }
}

/** Puts a node around each scene that brings all in it from the frame of glTF into another one. */
export function placeScenes(document: Document, target: Frame): void {
  const { matrix } = resolveCoordinateTransform({ source: gltfFrame, target });
  for (const scene of document.getRoot().listScenes()) {
    const placed = document.createNode().setMatrix(matrix as mat4);
    for (const node of scene.listChildren()) placed.addChild(node);
    scene.addChild(placed);
  }
}

/** Turns unit directions, normals as well as tangents, whose handedness stays. */
export function transformTangentAccessor(accessor: Accessor, matrix: readonly number[]): void {
  transformElements(accessor, (direction) => normalize(transform(matrix, direction)));
}

/** Turns differences between directions, which keep their length. */
export function transformMorphDirectionAccessor(
  accessor: Accessor,
  matrix: readonly number[],
): void {
  transformElements(accessor, (difference) => transform(matrix, difference));
}

function transformPositionAccessor(accessor: Accessor, matrix: readonly number[]): void {
  if (!(accessor.getArray() instanceof Float32Array)) {
    // Quantized positions may leave their range.
    const positions = Array.from({ length: accessor.getCount() }, (_, index) =>
      accessor.getElement(index, []),
    );
    accessor.setArray(new Float32Array(positions.flat())).setNormalized(false);
  }
  transformElements(accessor, (position) => transform(matrix, position));
}

function transformElements(accessor: Accessor, change: (vector: Vector) => Vector): void {
  const element: number[] = [];
  for (let index = 0; index < accessor.getCount(); index += 1) {
    accessor.getElement(index, element);
    [element[0], element[1], element[2]] = change(element as unknown as Vector);
    accessor.setElement(index, element);
  }
}

/** Every position, normal and tangent accessor once, however many primitives share it. */
function* spatialAttributesOf(document: Document) {
  const seen = new Set<Accessor>();
  const primitives = document
    .getRoot()
    .listMeshes()
    .flatMap((mesh) => mesh.listPrimitives());
  for (const primitive of primitives) {
    for (const owner of [primitive, ...primitive.listTargets()]) {
      for (const semantic of ['POSITION', 'NORMAL', 'TANGENT']) {
        const accessor = owner.getAttribute(semantic);
        if (!accessor || seen.has(accessor)) continue;
        seen.add(accessor);
        yield { accessor, semantic, isMorphTarget: owner !== primitive };
      }
    }
  }
}

/** Applies the linear part of a column-major 4 × 4 matrix. */
function transform(m: readonly number[], [x, y, z]: Vector): [number, number, number] {
  return [
    m[0]! * x + m[4]! * y + m[8]! * z,
    m[1]! * x + m[5]! * y + m[9]! * z,
    m[2]! * x + m[6]! * y + m[10]! * z,
  ];
}

function multiply(a: Quaternion, b: Quaternion): Quaternion {
  return [
    a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1],
    a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
    a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3],
    a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2],
  ];
}
