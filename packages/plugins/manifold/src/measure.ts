import type { Document, Node, Scene } from '@gltf-transform/core';
import { TRIANGLES } from '@zorlen/gltf';

export interface MeasuredGlb extends Measurements {
  readonly glb: Uint8Array;
}

export interface Measurements {
  readonly triangles: number;
  readonly vertices: number;
  /** The diagonal of the box around everything, in millimetres; not a number where there is nothing. */
  readonly diagonal: number;
}

export function measureDocument(document: Document): Measurements {
  const root = document.getRoot();
  const scene = root.getDefaultScene() ?? root.listScenes()[0];
  if (!scene) return { triangles: 0, vertices: 0, diagonal: NaN };
  let triangles = 0;
  let vertices = 0;
  scene.traverse((node) => {
    const counts = countMesh(node);
    triangles += counts.triangles;
    vertices += counts.vertices;
  });
  return { triangles, vertices, diagonal: diagonalOf(scene) };
}

/** The primitives of a solid share one list of positions, which counts once. */
function countMesh(node: Node) {
  const surfaces = (node.getMesh()?.listPrimitives() ?? []).filter(
    (primitive) => primitive.getMode() === TRIANGLES,
  );
  const positions = surfaces.map((primitive) => primitive.getAttribute('POSITION'));
  const corners = surfaces.map(
    (primitive, index) => (primitive.getIndices() ?? positions[index])?.getCount() ?? 0,
  );
  return {
    triangles: sum(corners) / 3,
    vertices: sum(Array.from(new Set(positions), (accessor) => accessor?.getCount() ?? 0)),
  };
}

/**
 * Scenes are in metres, by the scale of the node that holds everything else. The corners of each mesh's box are
 * measured, which takes a hundredth of the time of all vertices, and differs from them only for round parts that are
 * turned.
 */
function diagonalOf(scene: Scene): number {
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  scene.traverse((node) => {
    for (const corner of cornersOf(node)) {
      for (const axis of [0, 1, 2]) {
        min[axis] = Math.min(min[axis]!, corner[axis]!);
        max[axis] = Math.max(max[axis]!, corner[axis]!);
      }
    }
  });
  const metersPerUnit = Math.abs(scene.listChildren()[0]?.getScale()[0] || 1);
  const diagonal = Math.hypot(...max.map((most, axis) => most - min[axis]!)) / metersPerUnit;
  return Number.isFinite(diagonal) ? diagonal : NaN;
}

function cornersOf(node: Node): number[][] {
  const m = node.getWorldMatrix();
  const positions = node
    .getMesh()
    ?.listPrimitives()
    .map((one) => one.getAttribute('POSITION'));
  return Array.from(new Set(positions)).flatMap((accessor) => {
    if (!accessor || accessor.getCount() === 0) return [];
    const ends = [accessor.getMin([]), accessor.getMax([])];
    return Array.from({ length: 8 }, (_, corner) => {
      const [x, y, z] = [0, 1, 2].map((axis) => ends[(corner >> axis) & 1]![axis]!);
      return [0, 1, 2].map(
        (row) => m[row]! * x! + m[row + 4]! * y! + m[row + 8]! * z! + m[row + 12]!,
      );
    });
  });
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
