/*
 * Joins two face meshes and checks that their vertices stay apart and that normals are averaged
 * within one face. The sloping face brings no normals, so they follow from its triangles; the flat
 * one brings a normal per corner.
 */
import { expect, test } from 'vitest';
import { joinFaceMeshes, toFaceMesh } from './geometry.ts';

/**
 * The slope's cross product is (-1, 0, 1), which at length 1 is (-half, 0, half).
 */
const half = Math.SQRT1_2;
/** Two triangles that share a side, in a plane that rises along x, and a vertex that no triangle uses. */
const slope = {
  vertices: Float64Array.of(0, 0, 0, 1, 0, 1, 1, 1, 1, 0, 1, 0, 9, 9, 9),
  triangles: Uint32Array.of(0, 1, 2, 0, 2, 3),
  normals: null,
};
const flat = {
  vertices: Float64Array.of(5, 0, 0, 6, 0, 0, 5, 1, 0),
  triangles: Uint32Array.of(0, 1, 2),
  normals: Float32Array.of(0, 0, -1, 0, 3, 4, 0, 0, 0),
};

test('each face keeps vertices and normals of its own', () => {
  const meshes = [slope, flat];
  const faces = toFaceMesh(meshes, joinFaceMeshes(meshes));
  expect(faces.faceGroups).toEqual([
    { start: 0, count: 6, faceId: 0 },
    { start: 6, count: 3, faceId: 1 },
  ]);
  // The first face has 15 coordinates, so the second face's indices move up by 15 / 3 = 5.
  expect([...faces.triangles]).toEqual([0, 1, 2, 0, 2, 3, 5, 6, 7]);
  // Adding 0 turns -0 into 0, which toEqual tells apart.
  const normals = Array.from(faces.normals, (part) => Number(part.toFixed(6)) + 0);
  const upwards = [-half, 0, half].map((part) => Number(part.toFixed(6)));
  expect(normals.slice(0, 12)).toEqual([...upwards, ...upwards, ...upwards, ...upwards]);
  expect(normals.slice(12)).toEqual([0, 0, 1, 0, 0, -1, 0, 0.6, 0.8, 0, 0, 1]);
});

test('joined faces can be told apart', () => {
  const { vertices, triangles, owners } = joinFaceMeshes([slope, flat]);
  expect(vertices).toHaveLength(24);
  expect([...triangles]).toEqual([0, 1, 2, 0, 2, 3, 5, 6, 7]);
  expect([...owners]).toEqual([0, 0, 1]);
});
