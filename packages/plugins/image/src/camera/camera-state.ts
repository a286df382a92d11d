/*
 * Turns a request for what is to be seen into a complete camera. The request is checked first and
 * its directions are brought to length 1; then the distance of the eye is found, and its position
 * and the clip planes follow from that. The result passes the same checks as a camera that is
 * stated directly.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import { createCameraView, type CameraView } from './camera-view.ts';
import {
  assertFieldOfView,
  assertPositive,
  assertVector,
  cameraBasis,
  unitVector,
} from './checks.ts';
import { boundsDiagonal, cornerExtents, type SceneBounds } from './scene-bounds.ts';

/** What a camera sees. `zoom` magnifies it: the tangent of half the field of view, or the span, is divided by it. */
export type CameraProjection = PerspectiveProjection | OrthographicProjection;

export interface PerspectiveProjection {
  readonly kind: 'perspective';
  /**
   * Degrees, above 0 and at most 179.
   */
  readonly verticalFieldOfView: number;
  readonly zoom: number;
}

export interface OrthographicProjection {
  readonly kind: 'orthographic';
  readonly verticalSpan: number;
  readonly zoom: number;
}

/**
 * Distances from the eye along the line of sight, with 0 < near < far.
 */
export interface ClipPlanes {
  readonly near: number;
  readonly far: number;
}

/** A complete camera. */
export interface CameraState {
  readonly frameId: string;
  readonly position: Vector;
  readonly target: Vector;
  /**
   * Need not be at right angles to the line of sight, just not parallel to it.
   */
  readonly up: Vector;
  readonly projection: CameraProjection;
  readonly clipping: ClipPlanes;
  /** Width over height. */
  readonly aspect: number;
}

export function createCameraState(options: CameraState): CameraState {
  const { frameId, position, target, projection, clipping, aspect } = options;
  if (frameId === '') throw new RangeError('frameId must not be empty.');
  assertVector(position, 'position');
  assertVector(target, 'target');
  const up = unitVector(options.up, 'up');
  // Called for its checks alone: an eye at its target and an `up` along the line of sight are
  // refused.
  cameraBasis(unitVector(difference(position, target), 'position - target'), up);
  assertPositive(projection.zoom, 'projection.zoom');
  if (projection.kind === 'perspective') {
    assertFieldOfView(projection.verticalFieldOfView, 'projection.verticalFieldOfView');
    // The check before lets 0 through, which stands for an orthographic projection.
    assertPositive(projection.verticalFieldOfView, 'projection.verticalFieldOfView');
  } else {
    assertPositive(projection.verticalSpan, 'projection.verticalSpan');
  }
  assertPositive(clipping.near, 'clipping.near');
  assertPositive(clipping.far, 'clipping.far');
  if (clipping.far <= clipping.near) {
    throw new RangeError('clipping.far must be greater than clipping.near.');
  }
  assertPositive(aspect, 'aspect');
  return { ...options, up };
}

export function resolveCameraState(request: CameraView): CameraState {
  const view = createCameraView(request);
  const { frameId, target, up, direction, bounds, viewport, verticalSpan } = view;
  const { requestedVerticalFieldOfView: verticalFieldOfView, perspectiveZoom: zoom } = view;
  // An orthographic camera takes no account of `perspectiveZoom`; its own zoom is 1.
  const isPerspective = verticalFieldOfView !== 0;
  const distance = isPerspective
    ? perspectiveDistanceForVerticalSpan({ verticalSpan, verticalFieldOfView, zoom })
    : orthographicCameraDistance(view);
  return createCameraState({
    frameId,
    position: target.map((value, axis) => value + direction[axis]! * distance) as unknown as Vector,
    target,
    up,
    projection: isPerspective
      ? { kind: 'perspective', verticalFieldOfView, zoom }
      : { kind: 'orthographic', verticalSpan, zoom: 1 },
    clipping: clipPlanesForCameraBounds({ bounds, target, direction, distance }),
    aspect: viewport.width / viewport.height,
  });
}

/** How far the eye has to be away to see just the span at its target. */
export function perspectiveDistanceForVerticalSpan({
  verticalSpan,
  verticalFieldOfView,
  zoom = 1,
}: {
  readonly verticalSpan: number;
  readonly verticalFieldOfView: number;
  readonly zoom?: number;
}): number {
  assertPositive(verticalSpan, 'verticalSpan');
  assertFieldOfView(verticalFieldOfView, 'verticalFieldOfView');
  assertPositive(verticalFieldOfView, 'verticalFieldOfView');
  assertPositive(zoom, 'zoom');
  // Dividing by 360 halves the angle as well. A span of 10 at 45° gives 10 / (2 × 0.4142) ≈ 12.07,
  // and a zoom of 3 trebles that.
  return (verticalSpan * zoom) / (2 * Math.tan((verticalFieldOfView * Math.PI) / 360));
}

/** Puts the eye well outside the bounds. */
export function orthographicCameraDistance({
  bounds,
  target,
  direction,
  verticalSpan,
}: Pick<CameraView, 'bounds' | 'target' | 'direction' | 'verticalSpan'>): number {
  const forwardExtent = Math.max(...cornerExtents(bounds, target, direction));
  // With corners up to 2 nearer than the target, a diagonal of 7.48 and a span of 10, the eye is 2
  // + 10 = 12 away. Bounds wholly behind the target add nothing.
  return Math.max(forwardExtent, 0) + Math.max(boundsDiagonal(bounds), verticalSpan);
}

/** The planes lie close around the bounds, since depths in between are told apart the better. */
export function clipPlanesForCameraBounds({
  bounds,
  target,
  direction,
  distance,
}: {
  readonly bounds: SceneBounds;
  readonly target: Vector;
  readonly direction: Vector;
  readonly distance: number;
}): ClipPlanes {
  // What reaches towards the eye is less deep: at distance 12, extents from −2 to 2 give depths
  // from 14 to 10.
  const depths = cornerExtents(bounds, target, direction).map((extent) => distance - extent);
  const diagonal = boundsDiagonal(bounds);
  // A point has no diagonal, so a share of the distance keeps the margin above 0.
  const margin = Math.max(0.05 * diagonal, 1e-6 * distance);
  // Corners may lie behind the eye; the plane then stays just in front of it. MIN_VALUE steps in
  // if the product underflows to 0.
  const near = Math.max(Math.min(...depths) - margin, Math.max(1e-9 * distance, Number.MIN_VALUE));
  // Built on `near`, so that it lies beyond it even when all depths are negative.
  const far = Math.max(Math.max(...depths) + margin, near + 1e-9 * Math.max(diagonal, distance));
  return { near, far };
}

export function difference(a: Vector, b: Vector): Vector {
  return [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
}
