/*
 * Checks cameras by numbers that follow from geometry: where the eye stands, how tightly a box is
 * framed, what is refused, and how projections are brought into the renderer's ranges. A valid
 * view of a box of 2 × 4 × 6 is the base, of which most tests change just the fields they are
 * about. Framing is measured by a projection written out separately in `reachOf`.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import { expect, test } from 'vitest';
import {
  clipPlanesForCameraBounds,
  createCameraState,
  perspectiveDistanceForVerticalSpan,
  resolveCameraState,
  type CameraState,
} from './camera-state.ts';
import { createCameraView, frameCameraBounds, type CameraView } from './camera-view.ts';
import {
  normalizeOrthographicProjection,
  normalizePerspectiveProjection,
  resolveBoundsCamera,
  toPixelwrightCamera,
} from './pixelwright-camera.ts';
import { boundsCorners } from './scene-bounds.ts';

const bounds = { min: [-1, -2, -3], max: [1, 2, 3] } as const;
/**
 * `direction` has length 2, so the tests also depend on its being normalised: the eye must land at
 * −12.07 on y, not twice as far out.
 */
const view: CameraView = {
  frameId: 'qiv:root',
  requestedVerticalFieldOfView: 45,
  perspectiveZoom: 1,
  target: [0, 0, 0],
  direction: [0, -2, 0],
  up: [0, 0, 1],
  verticalSpan: 10,
  viewport: { width: 200, height: 100, pixelRatio: 1 },
  bounds,
};

test('a view of 45 degrees sees its span from where it fits', () => {
  const { position, projection, clipping, aspect } = resolveCameraState(view);
  expect(position).toEqual([0, expect.closeTo(-12.07, 2), 0]);
  expect(projection).toEqual({ kind: 'perspective', verticalFieldOfView: 45, zoom: 1 });
  // The nearest corners lie 2 before the target, and the margin is 5% of the diagonal 7.48: 12.07
  // − 2 − 0.37 ≈ 9.70.
  expect(clipping.near).toBeCloseTo(12.07 - 2 - 0.05 * Math.hypot(2, 4, 6), 2);
  expect(aspect).toBe(2);
  expect(
    perspectiveDistanceForVerticalSpan({ verticalSpan: 10, verticalFieldOfView: 45, zoom: 3 }),
  ).toBeCloseTo(36.2, 1);
});

test('an orthographic view looks from outside the model', () => {
  // The perspective zoom of 5 must leave no trace in the orthographic camera.
  const state = resolveCameraState({
    ...view,
    requestedVerticalFieldOfView: 0,
    perspectiveZoom: 5,
  });
  expect(state.projection).toEqual({ kind: 'orthographic', verticalSpan: 10, zoom: 1 });
  expect(state.clipping.near).toBeGreaterThan(0);
});

test.for([0, 45, 120])('all of a model is seen at %d degrees, up to the margin', (degrees) => {
  const margin = 0.1;
  const framed = frameCameraBounds({
    view: createCameraView({
      ...view,
      direction: [1, -1, 0.8],
      requestedVerticalFieldOfView: degrees,
    }),
    bounds,
    margin,
  });
  const { position, aspect } = resolveCameraState(framed);
  const reaches = boundsCorners(bounds).map((corner) => reachOf(corner, framed, position, aspect));
  // This is more than an upper bound: some corner has to touch the margin. With 0.1 left free on
  // each side, the farthest one is seen at 0.8.
  expect(Math.max(...reaches)).toBeCloseTo(1 - 2 * margin, 3);
});

/** How far from the middle a point is seen; 1 is the edge of the picture. */
function reachOf(
  point: Vector,
  { direction, up, verticalSpan, requestedVerticalFieldOfView }: CameraView,
  eye: Vector,
  aspect: number,
) {
  const along = ([x, y, z]: Vector) =>
    (point[0] - eye[0]) * x + (point[1] - eye[1]) * y + (point[2] - eye[2]) * z;
  const [dx, dy, dz] = direction;
  const flat = Math.hypot(dx, dy);
  // `right` is up × direction and `upright` is direction × right, worked out for an `up` of [0, 0,
  // 1], which is asserted below. A direction along z would divide by 0.
  const right: Vector = [-dy / flat, dx / flat, 0];
  const upright: Vector = [(-dz * dx) / flat, (-dz * dy) / flat, flat];
  expect(up).toEqual([0, 0, 1]);
  // `direction` points to the eye, so the depth of the point is the negated component. The zoom is
  // left out, which holds for the 1 in `view`.
  const half =
    requestedVerticalFieldOfView === 0
      ? verticalSpan / 2
      : -along(direction) * Math.tan((requestedVerticalFieldOfView * Math.PI) / 360);
  return Math.max(Math.abs(along(right)) / aspect, Math.abs(along(upright))) / half;
}

test('a point is framed as well', () => {
  const point = { min: [1, 1, 1], max: [1, 1, 1] } as const;
  const camera = resolveBoundsCamera(
    {
      framing: 'bounds',
      direction: [1, 0, 0],
      up: [0, 0, 1],
      margin: 0.1,
      projection: { kind: 'orthographic' },
    },
    { bounds: point, width: 10, height: 10 },
  );
  expect(camera).toMatchObject({ target: [1, 1, 1], projection: { verticalSpan: 1 } });
  // Without a diagonal the distance alone keeps the planes apart, at about 0.999999 and 1.000001.
  const { near, far } = clipPlanesForCameraBounds({
    bounds: point,
    target: [1, 1, 1],
    direction: [1, 0, 0],
    distance: 1,
  });
  expect(far).toBeGreaterThan(near);
});

const state: CameraState = resolveCameraState(view);

// Each attempt is a function, so that it throws inside `expect` and not while the table is built.
// A message may be just a part of the text thrown.
test.for<[message: string, attempt: () => unknown]>([
  ['frameId must not be empty.', () => createCameraView({ ...view, frameId: '' })],
  ['direction and up must not be parallel.', () => createCameraView({ ...view, up: [0, 5, 0] })],
  ['direction must not be zero.', () => createCameraView({ ...view, direction: [0, 0, 0] })],
  [
    'verticalSpan must be a positive finite number.',
    () => createCameraView({ ...view, verticalSpan: 0 }),
  ],
  [
    'position - target must not be zero.',
    () => createCameraState({ ...state, position: state.target }),
  ],
  [
    'clipping.far must be greater than clipping.near.',
    () => createCameraState({ ...state, clipping: { near: 1, far: 1 } }),
  ],
  [
    'Pixelwright camera must use frame "qiv:root"; received "part"',
    () => toPixelwrightCamera({ ...state, frameId: 'part' }),
  ],
  [
    'Equivalent perspective camera is outside',
    () =>
      normalizePerspectiveProjection({
        kind: 'perspective',
        verticalFieldOfView: 0.001,
        zoom: 1e6,
      }),
  ],
])('%s', ([message, attempt]) => {
  expect(attempt).toThrow(message);
});

test('projections beyond what the renderer takes show the same within its ranges', () => {
  // tan(0.05°) is a tenth of tan(0.5°), so 1° with a zoom of 10 shows the same.
  const narrow = normalizePerspectiveProjection({
    kind: 'perspective',
    verticalFieldOfView: 0.1,
    zoom: 1,
  });
  expect(narrow).toMatchObject({ verticalFieldOfView: 1, zoom: expect.closeTo(10, 2) });
  // tan(45°) / 2000 equals 0.5 / 1000, and 0.5 is the tangent of half of 53.13°.
  const magnified = normalizePerspectiveProjection({
    kind: 'perspective',
    verticalFieldOfView: 90,
    zoom: 2000,
  });
  expect(magnified).toMatchObject({ verticalFieldOfView: expect.closeTo(53.13, 2), zoom: 1000 });
  // The visible height stays the same: 2 / 4000 = 0.5 / 1000.
  const distant = normalizeOrthographicProjection({
    kind: 'orthographic',
    verticalSpan: 2,
    zoom: 4000,
  });
  expect(distant).toEqual({ kind: 'orthographic', verticalSpan: 0.5, zoom: 1000 });
});
