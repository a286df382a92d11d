/*
 * Checks that two models of different height are drawn in one scale and from one side: as first
 * paired, after the taller one is turned, and after it is zoomed. Heights are measured in the
 * projected picture, so that the cameras are tested and not only their poses.
 */
import { Box3, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { OrbitCamera } from '../geometry/orbit-camera.ts';
import { pairCameras, type PairedModel } from './paired-cameras.ts';

test('a foot of 60 mm looks less than half as high as one of 140 mm, from wherever one looks', () => {
  const short = pictureOf(new Box3(new Vector3(0, 0, 0), new Vector3(0.04, 0.04, 0.06)));
  // It stands 1 aside along x, so a pose copied without moving its target to the other centre
  // would miss the short model.
  const tall = pictureOf(new Box3(new Vector3(1, 0, 0), new Vector3(1.04, 0.04, 0.14)));
  const follow = pairCameras([short, tall]);
  follow(0);
  expect(heightOf(tall)).toBeLessThan(2); // from the lower edge of the picture to the upper one
  expect(heightOf(short) / heightOf(tall)).toBeLessThan(0.5);

  tall.orbit.lookFrom(new Vector3(1, 0, 0));
  follow(1);
  expect(short.orbit.pose.direction.distanceTo(tall.orbit.pose.direction)).toBeCloseTo(0);
  expect(heightOf(short) / heightOf(tall)).toBeCloseTo(60 / 140, 1);

  const part = tall.orbit.pose;
  // Half the span makes both models look twice as high, so their ratio stays at 60 / 140, about
  // 0.43.
  tall.orbit.pose = { ...part, verticalSpan: part.verticalSpan / 2 };
  follow(1);
  expect(heightOf(short) / heightOf(tall)).toBeCloseTo(60 / 140, 1);
});

function pictureOf(bounds: Box3): PairedModel {
  const canvas = Object.assign(new EventTarget(), {
    style: {},
    ownerDocument: new EventTarget(),
    getRootNode: () => new EventTarget(),
  });
  const orbit = new OrbitCamera(canvas as unknown as HTMLCanvasElement, () => undefined);
  orbit.setAspect(1.5);
  orbit.follow(bounds);
  return { orbit, bounds };
}

/** How high the middle axis of the model is in its picture. */
function heightOf({ orbit: { camera }, bounds }: PairedModel): number {
  // Nothing is rendered here, so the matrices that project reads have to be brought up to the
  // current pose first.
  camera.updateMatrixWorld();
  const { x, y } = bounds.getCenter(new Vector3());
  const [foot, head] = [bounds.min.z, bounds.max.z].map((z) =>
    new Vector3(x, y, z).project(camera),
  );
  return head!.distanceTo(foot!);
}
