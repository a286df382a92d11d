/*
 * Checks tessellation on small solids whose triangles, normals and volumes can be worked out by
 * hand. Most tests go through `tessellate` or `faceMeshes`; the others call the internal steps
 * directly, for kept meshes, colours, polygon fans and refusals.
 */
import { expect, test } from 'vitest';
import { Box, Cylinder, Part, Sphere, faceMeshes, tessellate } from '../index.ts';
import { ext } from '../kernel/module.ts';
import { _list } from '../topology/shape-list.ts';
import { _coloredMesh, _faceMeshes, _tessellate, _triangulate } from './tessellation.ts';

test('meshes bodies within the tolerance, closed and facing outward', () => {
  const ball = Sphere(10);
  for (const tolerance of [0.5, 0.01]) {
    const mesh = tessellate(ball, tolerance);
    expect(mesh.isClosed()).toBe(true);
    // The corners lie on the ball, so flat triangles enclose less than it does. The allowed loss
    // is a layer of twice the tolerance over its area.
    expect(mesh.volume).toBeLessThan(ball.volume);
    expect(mesh.volume).toBeGreaterThan(ball.volume - 2 * tolerance * ball.area);
    const [x, y, z] = mesh.vertices;
    // Normals are stored per corner, not per point, so this looks up the first corner that uses
    // point 0. On a ball of radius 10 around the origin, the normal is the point divided by 10.
    const normal = mesh.normals!.subarray(mesh.triangles.indexOf(0) * 3);
    expect([...normal.subarray(0, 3)]).toEqual(
      [x, y, z].map((part) => expect.closeTo(part! / 10, 5)),
    );
  }
});

test('joins the meshes of a list', () => {
  const [a, b] = [Box(1, 1, 1), Box(1, 1, 1).translate([5, 0, 0])];
  const mesh = tessellate(_list([a, b]));
  // Two boxes of 6 faces with 2 triangles each make 24.
  expect([mesh.length, mesh.isClosed()]).toEqual([24, true]);
  expect(tessellate(_list<Part>([])).length).toBe(0);
});

test('gives a face its outward side', () => {
  for (const face of Box(2, 2, 2).faces()) {
    const mesh = tessellate(face);
    const outward = face.normalAt().toArray();
    const near = outward.map((part) => expect.closeTo(part, 6));
    expect([...mesh.triangleNormals.subarray(0, 3)]).toEqual(near);
    expect([...mesh.normals!.subarray(0, 3)]).toEqual(near);
  }
});

test('tells which face each triangle belongs to, until the mesh is disposed', () => {
  const cylinder = Cylinder(5, 10);
  const meshes = faceMeshes(cylinder);
  for (const [at, face] of cylinder.faces().entries()) {
    expect(meshes[at]!.area / face.area).toBeCloseTo(1, 1);
  }
  const mesh = _tessellate(cylinder, null, 15, true);
  mesh.dispose();
  expect(mesh.length).toBeGreaterThan(0);
  // The triangles outlive the kernel's mesh but their owners don't: each of the three faces gets
  // an empty piece.
  expect(_faceMeshes(cylinder, mesh).map(({ length }) => length)).toEqual([0, 0, 0]);
});

test('colours the triangles of coloured faces alone', () => {
  const box = Box(1, 1, 1);
  expect(_coloredMesh(box)[1]).toBeNull();
  const [mesh, colors] = _coloredMesh(box.colored('#00f', { faces: box.faces().top() }));
  expect(colors).toHaveLength(mesh.length * 3);
  // Just the top's two triangles have numbers, 0, 0, 1 each; the rest are NaN.
  expect([...colors!].filter((part) => !Number.isNaN(part)).toSorted()).toEqual([0, 0, 0, 0, 1, 1]);
});

test('cuts polygons into fans', () => {
  // A quad, a pair and a triangle. The pair yields no triangle but still uses up corners 4 and 5,
  // so the last one starts at 6.
  const [triangles, corners] = _triangulate(Uint32Array.of(4, 5, 6, 7, 8, 2, 0, 1, 3, 1, 2, 3));
  expect([...triangles]).toEqual([5, 6, 7, 5, 7, 8, 1, 2, 3]);
  expect([...corners]).toEqual([0, 1, 2, 0, 2, 3, 6, 7, 8]);
  // Triangles alone take a shorter path, which must give the same form of result.
  expect(_triangulate(Uint32Array.of(3, 4, 5, 6))).toEqual([
    Uint32Array.of(4, 5, 6),
    Uint32Array.of(0, 1, 2),
  ]);
});

test('refuses what has no triangles', () => {
  const box = Box(1, 1, 1);
  const empty = Part._wrap(ext.combine([]), { name: 'lid' });
  const cases: [() => unknown, string][] = [
    [() => tessellate(box, 0), 'tolerance and angle must be positive'],
    [() => tessellate(box, null, -5), 'tolerance and angle must be positive'],
    [() => tessellate(5 as never, null, 15, { maxEdge: 0 }), 'maxEdge must be a positive length'],
    [() => tessellate(box.edges()[0] as never), 'cannot tessellate a Edge'],
    [() => tessellate(empty), "tessellate: the Part 'lid' is empty: it has no faces to mesh"],
  ];
  for (const [call, message] of cases) expect(call).toThrow(message);
});
