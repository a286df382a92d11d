/*
 * Measures the scene of a GLB in the world that a picture is taken in. Each mesh contributes the
 * corners of its own box, carried first by the world matrix of its node and then by the change of
 * frame.
 */
import type { Document } from '@gltf-transform/core';
import { gltfFrame, resolveCoordinateTransform, type Frame } from '@zorlen/gltf';
import type { Vector } from '@zorlen/kinematics/vectors';
import { boundsCorners, type SceneBounds } from './scene-bounds.ts';

/** The world that a picture is taken in. */
export type TargetWorld = Frame;

/** Takes a point of a glTF scene into the target world, for those who point a camera at one. */
export function toTargetWorld(point: Vector, targetWorld: TargetWorld): Vector {
  const { matrix } = resolveCoordinateTransform({ source: gltfFrame, target: targetWorld });
  return transformPoint(matrix, point);
}

/** The box around the default scene of a GLB. */
export function gltfSceneBounds(document: Document, targetWorld: TargetWorld): SceneBounds {
  const { matrix } = resolveCoordinateTransform({ source: gltfFrame, target: targetWorld });
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  // A mesh that several nodes place is measured at each of its places.
  defaultSceneOf(document)?.traverse((node) => {
    const placement = node.getWorldMatrix();
    for (const primitive of node.getMesh()?.listPrimitives() ?? []) {
      const positions = primitive.getAttribute('POSITION');
      if (!positions || positions.getCount() === 0) continue;
      const [low, high] = [positions.getMinNormalized([]), positions.getMaxNormalized([])];
      if (![...low, ...high].every(Number.isFinite)) {
        throw new Error('GLB default scene contains non-finite POSITION bounds');
      }
      const box = { min: low as unknown as Vector, max: high as unknown as Vector };
      // A rotation can make any corner the outermost, so all are carried over. The result may be
      // roomier than the mesh: for a disc of radius 1 turned by 45° in its plane it reaches 1.41.
      for (const corner of boundsCorners(box)) {
        const placed = transformPoint(matrix, transformPoint(placement, corner));
        for (const axis of [0, 1, 2]) {
          min[axis] = Math.min(min[axis]!, placed[axis]!);
          max[axis] = Math.max(max[axis]!, placed[axis]!);
        }
      }
    }
  });
  // The infinities are left over where nothing was measured, be it for want of a scene, a mesh or
  // a vertex.
  if (![...min, ...max].every(Number.isFinite)) {
    throw new Error('GLB default scene contains no finite POSITION bounds');
  }
  return { min: min as unknown as Vector, max: max as unknown as Vector };
}

export function defaultSceneOf(document: Document) {
  const root = document.getRoot();
  // Undefined when the document has no scene at all.
  return root.getDefaultScene() ?? root.listScenes()[0];
}

function transformPoint(matrix: readonly number[], [x, y, z]: Vector): Vector {
  // The matrix is stored column by column, with the translation in entries 12 to 14. Nothing is
  // divided by w, so it has to be affine.
  const component = (row: number) =>
    matrix[row]! * x + matrix[row + 4]! * y + matrix[row + 8]! * z + matrix[row + 12]!;
  return [component(0), component(1), component(2)];
}
