import {
  Line,
  Raycaster,
  Vector2,
  type Intersection,
  type Material,
  type Mesh,
  type Object3D,
} from 'three';
import { isCutAway, type Cut } from './cuts.ts';
import { JOINED_LAYER } from './join-shapes.ts';
import type { OrbitCamera } from './orbit-camera.ts';

const LINE_PIXELS = 4; // lines have no surface to point at

export interface HitTestOptions {
  readonly canvas: HTMLCanvasElement;
  readonly orbit: OrbitCamera;
  readonly model: Object3D;
  readonly cuts: readonly Cut[];
}

/** Gives what is under the pointer, the nearest first, but nothing that can't be seen. */
export function hitTest(
  { offsetX, offsetY }: MouseEvent,
  { canvas, orbit, model, cuts }: HitTestOptions,
): Intersection[] {
  const { clientWidth, clientHeight } = canvas;
  const place = new Vector2((offsetX / clientWidth) * 2 - 1, 1 - (offsetY / clientHeight) * 2);
  const raycaster = new Raycaster();
  raycaster.layers.enable(JOINED_LAYER);
  raycaster.setFromCamera(place, orbit.camera);
  raycaster.params.Line.threshold = (orbit.pose.verticalSpan / clientHeight) * LINE_PIXELS;
  return raycaster
    .intersectObject(model)
    .filter(({ object, point }) => isSeen(object) && !isCutAway(point, cuts));
}

function isSeen(object: Object3D): boolean {
  const { material } = object as Mesh | Line;
  if (!(material as Material).visible) return false;
  for (let node: Object3D | null = object; node; node = node.parent)
    if (!node.visible) return false;
  return true;
}
