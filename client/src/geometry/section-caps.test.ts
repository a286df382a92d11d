/*
 * Cuts a cube through y = 3 with a plane that is drawn 0.01 deeper, and checks that the outline is
 * still at 3 while the filled face stays at the deeper place.
 */
import {
  Box3,
  BoxGeometry,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  Plane,
  Sphere,
  Vector3,
} from 'three';
import { expect, test } from 'vitest';
import { deepen } from './cuts.ts';
import { createSectionCaps } from './section-caps.ts';

test('outlines of a cut lie where it was asked for, though it is drawn deeper', () => {
  const box = new Mesh(new BoxGeometry(20, 20, 20), new MeshBasicMaterial());
  const depth = 0.01;
  const cuts = deepen([[new Plane(new Vector3(0, 1, 0), -3)]], depth);
  const bounds = new Sphere(new Vector3(), 20);
  const caps = createSectionCaps({ drawnSurfaces: [box], seenSurfaces: [box] }, cuts, {
    bounds,
    depth,
  });
  // Counters get only their matrix set and keep position 0, so the height looked for below,
  // halfway between 3 and 3.01, is passed by the cap alone.
  const isOutline = (shape: unknown) => shape instanceof LineSegments;
  const [outline] = caps.children.filter(isOutline);
  expect(new Box3().setFromObject(outline!).min.y).toBeCloseTo(3, 6);
  expect(
    caps.children.find((shape) => !isOutline(shape) && shape.position.y > 3.005),
  ).toBeDefined();
});
