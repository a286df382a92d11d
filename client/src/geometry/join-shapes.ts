import {
  BufferAttribute,
  Group,
  LineSegments,
  Mesh,
  type BufferGeometry,
  type Material,
  type Object3D,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';

/** The layer of shapes that are drawn joined: they can be pointed at, but aren't drawn by themselves. */
export const JOINED_LAYER = 1;

const MANY_SHAPES = 50; // fewer are drawn quickly as they are
const SMALL_SHAPE = 2000; // points; copies of a larger one share memory, which joined ones can't

type Shape = (Mesh | LineSegments) & {
  readonly geometry: BufferGeometry;
  readonly material: Material;
};

/**
 * Joins those shapes of an assembly that look alike, and gives what is to be drawn in their place. Hundreds of small
 * shapes take a graphics card much longer than a few large ones.
 */
export function joinShapes(model: Object3D): Group {
  const joined = new Group();
  model.updateMatrixWorld();
  const shapes = joinableShapes(model);
  if (shapes.length < MANY_SHAPES) return joined;
  for (const alike of Map.groupBy(shapes, looksOf).values()) {
    const geometry = joinGeometries(
      alike.map((shape) => shape.geometry.clone().applyMatrix4(shape.matrixWorld)),
    );
    const Kind = alike[0] instanceof Mesh ? Mesh : LineSegments;
    const shape = new Kind(geometry, alike[0]!.material);
    shape.renderOrder = alike[0]!.renderOrder;
    joined.add(shape);
    for (const { layers } of alike) layers.set(JOINED_LAYER);
  }
  return joined;
}

/** Has all shapes drawn by themselves again. */
export function separateShapes(model: Object3D): void {
  model.traverse(({ layers }) => layers.set(0));
}

function joinableShapes(model: Object3D): Shape[] {
  const shapes: Shape[] = [];
  model.traverseVisible((node) => {
    if (node.constructor !== Mesh && node.constructor !== LineSegments) return;
    const shape = node as Shape;
    const isMirrored = shape.matrixWorld.determinant() < 0; // its faces would be seen from behind
    const isSmall = shape.geometry.getAttribute('position').count <= SMALL_SHAPE;
    // What is transparent has to be drawn from back to front, shape by shape.
    if (isSmall && !isMirrored && !shape.material.transparent) shapes.push(shape);
  });
  return shapes;
}

/** Returns the same text for shapes that can be joined: they share their material and their kinds of data. */
function looksOf({ type, material, geometry }: Shape): string {
  const data = Object.entries(geometry.attributes).map(
    ([name, { array, itemSize, normalized }]) =>
      `${name} ${array.constructor.name} ${itemSize} ${normalized}`,
  );
  return [type, material.uuid, geometry.index !== null, ...data.toSorted()].join();
}

function joinGeometries(geometries: BufferGeometry[]): BufferGeometry {
  const indices = joinIndices(geometries);
  for (const geometry of geometries) geometry.setIndex(null);
  return mergeGeometries(geometries).setIndex(indices);
}

/** Joins the indices here, since the library collects them one by one in a growing list, which takes long. */
function joinIndices(geometries: readonly BufferGeometry[]): BufferAttribute | null {
  const count = geometries.reduce((sum, { index }) => sum + (index?.count ?? 0), 0);
  if (count === 0) return null;
  const joined = new Uint32Array(count);
  let place = 0;
  let firstVertex = 0;
  for (const { index, attributes } of geometries) {
    for (const vertex of index!.array) joined[place++] = firstVertex + vertex;
    firstVertex += attributes['position']!.count;
  }
  return new BufferAttribute(joined, 1);
}
