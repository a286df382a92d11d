/*
 * Turns a requested camera, given either by the bounds it has to show or by a fixed position, into
 * the one form the renderer takes. Both paths build a camera state in the root scene frame and end
 * in toPixelwrightCamera, which checks the frame and normalises the projection. There a zoom
 * outside the renderer's range is traded against the field of view or the vertical span, so that
 * the picture shows the same. What can't be expressed within the ranges throws a RangeError.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import {
  renderImageVerticalFieldOfViewRange,
  renderImageZoomRange,
  type RenderImageCamera,
} from '@zorlen/runtime';
import {
  clipPlanesForCameraBounds,
  createCameraState,
  difference,
  resolveCameraState,
  type CameraProjection,
  type CameraState,
  type ClipPlanes,
  type OrthographicProjection,
  type PerspectiveProjection,
} from './camera-state.ts';
import { createCameraView, frameCameraBounds } from './camera-view.ts';
import { unitVector } from './checks.ts';
import { boundsCentre, boundsDiagonal, type SceneBounds } from './scene-bounds.ts';

/** What the renderer sees through. The picture's size gives the aspect. */
export interface PixelwrightCamera {
  readonly framing: 'fixed';
  readonly position: Vector;
  readonly target: Vector;
  readonly up: Vector;
  readonly projection: CameraProjection;
  readonly clipping: ClipPlanes;
}

const SCENE_FRAME = 'qiv:root';

type BoundsCamera = Extract<RenderImageCamera, { framing: 'bounds' }>;
type FixedCamera = Extract<RenderImageCamera, { framing: 'fixed' }>;

export interface PictureOfBounds {
  readonly bounds: SceneBounds;
  readonly width: number;
  readonly height: number;
}

export function resolveCamera(camera: RenderImageCamera, picture: PictureOfBounds) {
  return camera.framing === 'bounds'
    ? resolveBoundsCamera(camera, picture)
    : resolveFixedCamera(camera, picture);
}

export function resolveBoundsCamera(
  { direction, up, margin, projection }: BoundsCamera,
  { bounds, width, height }: PictureOfBounds,
): PixelwrightCamera {
  // A box shrunk to a single point has a diagonal of 0, so the vertical span falls back to 1 and
  // stays positive.
  const view = createCameraView({
    frameId: SCENE_FRAME,
    requestedVerticalFieldOfView:
      projection.kind === 'perspective' ? projection.verticalFieldOfView : 0,
    perspectiveZoom: 1,
    target: boundsCentre(bounds),
    direction,
    up,
    verticalSpan: boundsDiagonal(bounds) || 1,
    viewport: { width, height, pixelRatio: 1 },
    bounds,
  });
  return toPixelwrightCamera(resolveCameraState(frameCameraBounds({ view, bounds, margin })));
}

function resolveFixedCamera(
  { target, position, up, projection }: FixedCamera,
  { bounds, width, height }: PictureOfBounds,
): PixelwrightCamera {
  const { zoom = 1 } = projection;
  // The offset runs from the target to the camera, against the line of sight. Direction and
  // distance both come from it, so the clip planes are worked out for the same camera that is
  // placed here.
  const offset = difference(position, target);
  const direction = unitVector(offset, 'position - target');
  const distance = Math.hypot(...offset);
  // An orthographic projection without a span gets NaN, which fails isPositive in
  // normalizeOrthographicProjection, so a missing span isn't taken for a size.
  return toPixelwrightCamera(
    createCameraState({
      frameId: SCENE_FRAME,
      position,
      target,
      up,
      projection:
        projection.kind === 'perspective'
          ? { ...projection, zoom }
          : { kind: 'orthographic', verticalSpan: projection.verticalSpan ?? Number.NaN, zoom },
      clipping: clipPlanesForCameraBounds({ bounds, target, direction, distance }),
      aspect: width / height,
    }),
  );
}

export function toPixelwrightCamera(state: CameraState): PixelwrightCamera {
  const { frameId, position, target, up, projection, clipping } = state;
  if (frameId !== SCENE_FRAME) {
    throw new RangeError(
      `Pixelwright camera must use frame "${SCENE_FRAME}"; received "${frameId}".`,
    );
  }
  return {
    framing: 'fixed',
    position,
    target,
    up,
    projection:
      projection.kind === 'perspective'
        ? normalizePerspectiveProjection(projection)
        : normalizeOrthographicProjection(projection),
    clipping,
  };
}

/** Brings field of view and zoom into the renderer's ranges, and shows the same. */
export function normalizePerspectiveProjection(
  projection: PerspectiveProjection,
): PerspectiveProjection {
  const { verticalFieldOfView, zoom } = projection;
  const [minimum, maximum] = renderImageVerticalFieldOfViewRange;
  // NaN fails these comparisons too. A field of view below the minimum is still accepted, because
  // a higher zoom can make up for it, but one above the maximum is refused.
  const isValid = verticalFieldOfView > 0 && verticalFieldOfView <= maximum && isPositive(zoom);
  if (!isValid) {
    throw new RangeError(
      'Perspective camera projection must contain a valid field of view and positive finite zoom.',
    );
  }
  if (verticalFieldOfView >= minimum && clampZoom(zoom) === zoom) return projection;

  // The angle is halved and turned into radians in one step, hence 360. The height seen at a given
  // distance grows with this tangent divided by the zoom, and that quotient is what has to stay
  // the same.
  const tangentOf = (degrees: number) => Math.tan((degrees * Math.PI) / 360);
  const shown = tangentOf(verticalFieldOfView) / zoom;
  const clamped = Math.min(Math.max(verticalFieldOfView, minimum), maximum);
  // If the minimum were 10 degrees, a view of 5 degrees at zoom 1 would become 10 degrees at a
  // zoom of about 2.
  const matchingZoom = tangentOf(clamped) / shown;
  const newZoom = clampZoom(matchingZoom);
  if (newZoom === matchingZoom) {
    return { kind: 'perspective', verticalFieldOfView: clamped, zoom: newZoom };
  }
  // The zoom hit its limit, so the angle has to give way. With 90 degrees and a zoom of 8 cut to
  // 4, shown is 0.125 and the angle becomes twice atan(0.5), about 53 degrees.
  const matchingView = (Math.atan(shown * newZoom) * 360) / Math.PI;
  if (!(matchingView >= minimum && matchingView <= maximum)) {
    throw new RangeError(
      'Equivalent perspective camera is outside the supported field-of-view and zoom ranges.',
    );
  }
  return { kind: 'perspective', verticalFieldOfView: matchingView, zoom: newZoom };
}

export function normalizeOrthographicProjection(
  projection: OrthographicProjection,
): OrthographicProjection {
  const { verticalSpan, zoom } = projection;
  if (!isPositive(verticalSpan) || !isPositive(zoom)) {
    throw new RangeError(
      'Orthographic camera projection must contain a positive finite span and zoom.',
    );
  }
  const newZoom = clampZoom(zoom);
  if (newZoom === zoom) return projection;
  // The visible height is the span divided by the zoom, so both change by the same factor: a span
  // of 10 at zoom 8 cut to 4 becomes 5, and 10 / 8 equals 5 / 4.
  const newSpan = verticalSpan * (newZoom / zoom);
  // Even valid inputs can overflow to Infinity or underflow to 0 in this product.
  if (!isPositive(newSpan)) {
    throw new RangeError(
      'Equivalent orthographic camera vertical span is outside the supported range.',
    );
  }
  return { kind: 'orthographic', verticalSpan: newSpan, zoom: newZoom };
}

function clampZoom(zoom: number): number {
  const [minimum, maximum] = renderImageZoomRange;
  return Math.min(Math.max(zoom, minimum), maximum);
}

function isPositive(value: number): boolean {
  return value > 0 && value < Infinity;
}
