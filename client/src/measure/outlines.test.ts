/*
 * Checks that `faceAt` gathers triangles without told faces so that `describeFace` recognises the
 * side or the rod they belong to.
 */
import {
  BufferGeometry,
  CylinderGeometry,
  Float32BufferAttribute,
  Mesh,
  type Vector3Tuple,
} from 'three';
import { expect, test } from 'vitest';
import { describeFace } from './features.ts';
import { faceAt } from './outlines.ts';

// The second neighbour is larger than the rectangle's triangles and in the same plane, but wound
// the other way. Its size must not turn the side's normal down.
test.each<[name: string, ...Vector3Tuple[]]>([
  ['a sliver that leans', [0, 0, 0], [20, -0.0005, 0.00001], [40, 0, 0]],
  ['a larger triangle that looks down', [40, 0, 0], [40, 90, 0], [130, 0, 0]],
])('a side without told faces is flat and looks up beside %s', (_, ...other) => {
  const rectangle = [0, 0, 0, 40, 0, 0, 40, 30, 0, 0, 0, 0, 40, 30, 0, 0, 30, 0];
  const metres = [...other.flat(), ...rectangle].map((length) => length / 1000);
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(metres, 3));
  // Triangle 0 is the neighbour, so 1 is the first half of the rectangle.
  const { points, normals } = faceAt(new Mesh(geometry), 1);
  const feature = describeFace(points, points[0]!, normals);
  expect(feature.kind === 'plane' && feature.normal.z).toBeCloseTo(1);
});

test('a strip of a long, thin rod tells the radius, though its neighbours hardly leave its plane', () => {
  // With 360 strips around, neighbours differ by only one degree.
  const rod = new Mesh(new CylinderGeometry(0.004, 0.004, 0.3, 360));
  const { points, normals } = faceAt(rod, 100);
  const feature = describeFace(points, points[0]!, normals);
  expect(feature.kind === 'cylinder' && feature.radius).toBeCloseTo(0.004, 4);
});
