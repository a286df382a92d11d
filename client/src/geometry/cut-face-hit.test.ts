import { BoxGeometry, Group, Mesh, MeshBasicMaterial, Plane, Raycaster, Vector3 } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { expect, test } from 'vitest';
import { hitCutFace } from './cut-face-hit.ts';

test.each([
  ['the wall', 9, 5],
  ['the hollow', 0, undefined],
  ['beside it', 11, undefined],
])('where a cut has opened a hollow box, the pointer meets %s', (_, x, distance) => {
  const outside = new BoxGeometry(20, 20, 20);
  const inside = new BoxGeometry(16, 16, 16).scale(-1, 1, 1); // mirrored, so that it faces inwards
  const material = new MeshBasicMaterial(); // closed solids draw their outer sides only
  const box = new Mesh(mergeGeometries([outside, inside]), material);
  const ofTwoColors = new Group();
  ofTwoColors.userData = { name: 'Box' };
  const surfaces = [inside, outside].map((geometry) => new Mesh(geometry, material));
  ofTwoColors.add(...surfaces);
  const raycaster = new Raycaster(new Vector3(x, -5, 0), new Vector3(0, 1, 0));
  const half = new Plane(new Vector3(0, 1, 0), 0); // takes away what lies before it
  for (const shown of [[box], surfaces]) {
    expect(hitCutFace(raycaster, shown, [[half]])?.distance).toBe(distance);
  }
});
