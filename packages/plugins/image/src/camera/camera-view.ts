import type { Vector } from '@zorlen/kinematics/vectors';
import {
  assertFieldOfView,
  assertPositive,
  assertVector,
  cameraBasis,
  unitVector,
} from './checks.ts';
import { boundsCentre, cornerExtents, validateBounds, type SceneBounds } from './scene-bounds.ts';

/** What a camera is asked to show. Angles are degrees, and lengths the scene's units. */
export interface CameraView {
  /** The frame of all vectors. */
  readonly frameId: string;
  /** 0 asks for an orthographic projection. */
  readonly requestedVerticalFieldOfView: number;
  /** Moves the eye away and magnifies as much, which flattens the perspective. */
  readonly perspectiveZoom: number;
  readonly target: Vector;
  /** Points from the target towards the eye. */
  readonly direction: Vector;
  readonly up: Vector;
  /** The height of what is seen at the target. */
  readonly verticalSpan: number;
  readonly viewport: {
    readonly width: number;
    readonly height: number;
    readonly pixelRatio: number;
  };
  /** What the clip planes must leave whole. */
  readonly bounds: SceneBounds;
}

export function createCameraView(options: CameraView): CameraView {
  const { frameId, perspectiveZoom, verticalSpan, viewport, target, bounds } = options;
  if (frameId === '') throw new RangeError('frameId must not be empty.');
  const direction = unitVector(options.direction, 'direction');
  const up = unitVector(options.up, 'up');
  cameraBasis(direction, up);
  assertFieldOfView(options.requestedVerticalFieldOfView, 'requestedVerticalFieldOfView');
  assertPositive(perspectiveZoom, 'perspectiveZoom');
  assertPositive(verticalSpan, 'verticalSpan');
  assertPositive(viewport.width, 'viewport.width');
  assertPositive(viewport.height, 'viewport.height');
  assertPositive(viewport.pixelRatio, 'viewport.pixelRatio');
  assertVector(target, 'target');
  validateBounds(bounds);
  return { ...options, direction, up };
}

/** Shows the whole bounds, and leaves a part of the picture free on each side. */
export function frameCameraBounds({
  view,
  bounds,
  margin,
}: {
  readonly view: CameraView;
  readonly bounds: SceneBounds;
  readonly margin: number;
}): CameraView {
  const target = boundsCentre(bounds);
  const verticalSpan = fittingSpan(view, bounds, margin);
  return createCameraView({
    ...view,
    target,
    bounds,
    verticalSpan: verticalSpan > 0 ? verticalSpan : view.verticalSpan, // a point fits into any
  });
}

function fittingSpan(view: CameraView, bounds: SceneBounds, margin: number): number {
  const { requestedVerticalFieldOfView: degrees, perspectiveZoom, viewport } = view;
  const { right, up, direction } = cameraBasis(view.direction, view.up);
  const target = boundsCentre(bounds);
  const [sideways, upwards, nearer] = [right, up, direction].map((axis) =>
    cornerExtents(bounds, target, axis),
  ) as [number[], number[], number[]];
  const filled = 1 - 2 * margin;
  const aspect = viewport.width / viewport.height;
  // How much less is seen with each unit nearer to the eye.
  const narrowing = degrees === 0 ? 0 : (2 * Math.tan((degrees * Math.PI) / 360)) / perspectiveZoom;
  const spans = nearer.map((extent, corner) => {
    const reach = Math.max(Math.abs(sideways[corner]!) / aspect, Math.abs(upwards[corner]!));
    return (2 * reach) / filled + extent * narrowing;
  });
  return Math.max(...spans);
}
