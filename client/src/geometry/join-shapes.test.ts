/*
 * Checks joining on a row of a hundred cubes in two materials, together with a transparent shape
 * and a finely meshed one, which must both go on being drawn by themselves.
 */
import {
  Box3,
  BoxGeometry,
  Group,
  Layers,
  Mesh,
  MeshBasicMaterial,
  Raycaster,
  SphereGeometry,
  Vector3,
} from 'three';
import { expect, test } from 'vitest';
import { joinShapes } from './join-shapes.ts';

test('an assembly is drawn as one shape for each material, where its parts are', () => {
  const red = new MeshBasicMaterial();
  const blue = new MeshBasicMaterial();
  const glass = new MeshBasicMaterial({ transparent: true });
  const assembly = new Group();
  for (let index = 0; index < 100; index += 1) {
    const part = new Mesh(new BoxGeometry(1, 1, 1), index % 2 ? red : blue);
    part.position.x = 2 * index;
    assembly.add(part);
  }
  const pane = new Mesh(new BoxGeometry(1, 1, 1), glass);
  // This has 51 × 51 = 2601 points, more than the 2000 up to which shapes are joined.
  const fineBall = new Mesh(new SphereGeometry(0.5, 50, 50), red);
  assembly.add(pane, fineBall);

  const joined = joinShapes(assembly);
  // Blue comes first because the cube with index 0 is blue, and groups keep the order in which
  // they are met.
  expect(joined.children.map((shape) => (shape as Mesh).material)).toEqual([blue, red]);
  expect(new Box3().setFromObject(joined)).toEqual(new Box3().setFromObject(assembly));
  // The last cube's top is at z = 0.5, which is 1.5 below the start of the ray.
  const fromAbove = new Raycaster(new Vector3(2 * 99, 0, 2), new Vector3(0, 0, -1));
  expect(fromAbove.intersectObject(joined)[0]?.distance).toBeCloseTo(1.5);
  const seen = new Layers();
  expect(assembly.children.filter(({ layers }) => layers.test(seen))).toEqual([pane, fineBall]);
});
