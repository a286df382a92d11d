import type { Accessor, Document, Material, Node, Primitive } from '@gltf-transform/core';
import { gltfFrame, modelingFrame, resolveCoordinateTransform } from '@zorlen/gltf';
import { cross } from '@zorlen/kinematics/vectors';
import { axesOf, isMirror, multiply, transformPoints, type Matrix } from '../reading/matrices.ts';
import { turnOver } from '../reading/polygons.ts';

type Floats = Float32Array<ArrayBuffer>;

const LINES = 1;
const TRIANGLES = 4;
const TRIANGLE_STRIP = 5;
const TRIANGLE_FAN = 6;

/** A shape of the model where it stands, in millimetres. */
export interface Part {
  readonly name: string;
  readonly surfaces: readonly PartSurface[];
}

export interface PartSurface {
  readonly positions: Floats;
  /** Three vertices for each triangle, seen counter-clockwise from outside. */
  readonly triangles: Uint32Array<ArrayBuffer>;
  readonly material: Material | null;
  readonly primitive: Primitive;
  /** Which of the primitive's vertices the surface has, if not all. */
  readonly vertices: Uint32Array | undefined;
  /** Turns directions as the positions are turned. */
  readonly placement: Matrix;
}

export type CoordinateSystem = 'z-up' | 'y-up';

/** What can be made of the model: its surfaces. The lines of its edges are for looking at it. */
export function partsOf(document: Document, coordinateSystem?: CoordinateSystem): Part[] {
  const parts = findParts(document, coordinateSystem);
  if (parts.length === 0)
    throw new Error('The model has no surfaces, so there is nothing to export.');
  return parts;
}

export function findParts(document: Document, coordinateSystem?: CoordinateSystem): Part[] {
  return placeNodes(document, coordinateSystem, (node, placement) => {
    const surfaces = surfacesOf(node, placement);
    if (surfaces.length === 0) return [];
    const name = node.getName() || node.getMesh()!.getName();
    return [{ name: name.replaceAll(/[\s\p{Cc}]+/gu, ' ').trim(), surfaces }];
  });
}

export interface PartLines {
  /** The two ends of each line. */
  readonly positions: Floats;
  readonly material: Material | null;
}

/** The lines of what has no surfaces. */
export function findLines(document: Document): PartLines[] {
  return placeNodes(document, 'z-up', (node, placement) => {
    const primitives = node.getMesh()?.listPrimitives() ?? [];
    if (primitives.some((primitive) => primitive.getMode() !== LINES)) return [];
    return primitives.map((primitive) => {
      const positions = transformPoints(floatsOf(primitive.getAttribute('POSITION')!), placement);
      const material = primitive.getMaterial();
      const ends = primitive.getIndices()?.getArray();
      if (!ends) return { positions, material };
      const places = Array.from(ends).flatMap((end) =>
        Array.from(positions.subarray(end * 3, end * 3 + 3)),
      );
      return { positions: Float32Array.from(places), material };
    });
  });
}

/** Leads from each node of the model to what it has, with the matrix that puts it in its place. */
function placeNodes<Found>(
  document: Document,
  coordinateSystem: CoordinateSystem = 'z-up',
  find: (node: Node, placement: Matrix) => readonly Found[],
): Found[] {
  const target =
    coordinateSystem === 'y-up' ? { ...gltfFrame, metersPerUnit: 0.001 } : modelingFrame;
  const frame = resolveCoordinateTransform({ source: gltfFrame, target }).matrix;
  const all: Found[] = [];
  const scene = document.getRoot().getDefaultScene() ?? document.getRoot().listScenes()[0];
  scene?.traverse((node) => {
    all.push(...find(node, withoutNoise(multiply(frame, node.getWorldMatrix()))));
  });
  return all;
}

/** Turns leave traces where there should be nothing, and a file would have 1e-15 in place of 0. */
function withoutNoise(placement: Matrix): Matrix {
  const least = Math.max(...placement.slice(0, 12).map(Math.abs)) * 1e-12;
  return placement.map((value) => (Math.abs(value) < least ? 0 : value));
}

function surfacesOf(node: Node, placement: Matrix): PartSurface[] {
  const isMirrored = isMirror(placement);
  return (node.getMesh()?.listPrimitives() ?? []).flatMap((primitive) => {
    const triangles = trianglesOf(primitive);
    if (triangles.length === 0) return [];
    if (isMirrored) turnOver(triangles);
    const places = primitive.getAttribute('POSITION')!;
    const vertices = keepOwnVertices(triangles, places.getCount());
    const positions = transformPoints(floatsOf(places, vertices), placement);
    const material = primitive.getMaterial();
    return { positions, triangles, material, primitive, vertices, placement };
  });
}

/**
 * The faces of a solid may share one list of vertices, which would be written again for each of them. Gives those that the
 * triangles have, and numbers their corners anew.
 */
export function keepOwnVertices(
  triangles: Uint32Array,
  vertexCount: number,
): Uint32Array | undefined {
  if (vertexCount <= triangles.length) return undefined;
  const vertices = Uint32Array.from(new Set(triangles)).toSorted();
  const places = new Map(Array.from(vertices, (vertex, place) => [vertex, place]));
  for (const [at, vertex] of triangles.entries()) triangles[at] = places.get(vertex)!;
  return vertices;
}

function trianglesOf(primitive: Primitive): Uint32Array<ArrayBuffer> {
  const count = primitive.getAttribute('POSITION')?.getCount() ?? 0;
  const corners =
    primitive.getIndices()?.getArray() ?? Uint32Array.from({ length: count }, (_, index) => index);
  const mode = primitive.getMode();
  if (mode === TRIANGLES) return new Uint32Array(corners);
  if (mode !== TRIANGLE_STRIP && mode !== TRIANGLE_FAN) return new Uint32Array();
  const triangles = Array.from({ length: Math.max(0, corners.length - 2) }, (_, index) => {
    if (mode === TRIANGLE_FAN) return [corners[0]!, corners[index + 1]!, corners[index + 2]!];
    const isOdd = index % 2 === 1;
    return [corners[index]!, corners[index + (isOdd ? 2 : 1)]!, corners[index + (isOdd ? 1 : 2)]!];
  });
  return new Uint32Array(triangles.flat());
}

/** The normal of each vertex, or nothing when the surface has none. */
export function normalsOf({ primitive, vertices, placement }: PartSurface): Floats | undefined {
  const accessor = primitive.getAttribute('NORMAL');
  if (!accessor) return undefined;
  const [x, y, z] = axesOf(placement);
  const side = isMirror(placement) ? -1 : 1;
  // Where a surface is stretched, its normals lean the other way.
  const columns = [cross(y, z), cross(z, x), cross(x, y)];
  const normals = transformPoints(floatsOf(accessor, vertices), [
    ...columns.flatMap((column) => [...column.map((value) => value * side), 0]),
    0,
    0,
    0,
    1,
  ]);
  for (let at = 0; at < normals.length; at += 3) {
    const length = Math.hypot(normals[at]!, normals[at + 1]!, normals[at + 2]!) || 1;
    normals[at]! /= length;
    normals[at + 1]! /= length;
    normals[at + 2]! /= length;
  }
  return normals;
}

/** u, v, 0 for each vertex, v growing upwards, when the surface shows the picture. */
export function texCoordsOf(
  { primitive, vertices, material }: PartSurface,
  picture = material?.getBaseColorTexture(),
): Floats | undefined {
  const accessor = picture ? primitive.getAttribute('TEXCOORD_0') : null;
  if (!accessor) return undefined;
  const coordinates = floatsOf(accessor, vertices);
  return Float32Array.from({ length: (coordinates.length / 2) * 3 }, (_, at) => {
    const [u, v] = coordinates.subarray(Math.floor(at / 3) * 2);
    return [u!, 1 - v!, 0][at % 3]!;
  });
}

/** The values of all or some vertices as numbers, whatever the accessor stores them as. */
export function floatsOf(accessor: Accessor, vertices?: Uint32Array): Floats {
  const array = accessor.getArray()!;
  if (!vertices && array instanceof Float32Array) return array as Floats;
  const size = accessor.getElementSize();
  const count = vertices?.length ?? accessor.getCount();
  const floats = new Float32Array(count * size);
  const element: number[] = [];
  for (let index = 0; index < count; index += 1) {
    floats.set(accessor.getElement(vertices?.[index] ?? index, element), index * size);
  }
  return floats;
}
