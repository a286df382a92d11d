import {
  Line,
  Raycaster,
  Vector2,
  type Intersection,
  type Material,
  type Mesh,
  type Object3D,
  type Plane,
} from 'three';
import { JOINED_LAYER } from './join-shapes.ts';
import type { OrbitCamera } from './orbit-camera.ts';

const LINE_PIXELS = 4; // lines have no surface to point at

export interface HitTestOptions {
  readonly canvas: HTMLCanvasElement;
  readonly orbit: OrbitCamera;
  readonly model: Object3D;
  /** What lies on their outer side is cut away. */
  readonly planes: readonly Plane[];
}

/** Gives what is under the pointer, the nearest first, but nothing that can't be seen. */
export function hitTest(
  { offsetX, offsetY }: MouseEvent,
  { canvas, orbit, model, planes }: HitTestOptions,
): Intersection[] {
  const { clientWidth, clientHeight } = canvas;
  const place = new Vector2((offsetX / clientWidth) * 2 - 1, 1 - (offsetY / clientHeight) * 2);
  const raycaster = new Raycaster();
  raycaster.layers.enable(JOINED_LAYER);
  raycaster.setFromCamera(place, orbit.camera);
  raycaster.params.Line.threshold = (orbit.pose.verticalSpan / clientHeight) * LINE_PIXELS;
  return raycaster
    .intersectObject(model)
    .filter(
      ({ object, point }) =>
        isSeen(object) && planes.every((plane) => plane.distanceToPoint(point) >= 0),
    );
}

function isSeen(object: Object3D): boolean {
  const { material } = object as Mesh | Line;
  if (!(material as Material).visible) return false;
  for (let node: Object3D | null = object; node; node = node.parent)
    if (!node.visible) return false;
  return true;
}
