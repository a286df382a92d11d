import { Raycaster, Vector2, type Intersection, type Object3D } from 'three';
import { JOINED_LAYER } from './join-shapes.ts';
import type { OrbitCamera } from './orbit-camera.ts';

/** Finds what is under the pointer. */
export type HitTest = (event: MouseEvent) => Intersection | undefined;

export function createHitTest(
  canvas: HTMLCanvasElement,
  orbit: OrbitCamera,
  model: () => Object3D | undefined,
): HitTest {
  const raycaster = new Raycaster();
  raycaster.layers.enable(JOINED_LAYER);
  return ({ offsetX, offsetY }) => {
    const shown = model();
    if (!shown) return undefined;
    const { clientWidth, clientHeight } = canvas;
    const place = new Vector2((offsetX / clientWidth) * 2 - 1, 1 - (offsetY / clientHeight) * 2);
    raycaster.setFromCamera(place, orbit.camera);
    raycaster.params.Line.threshold = orbit.distance / 400; // outlines have no surface to point at
    return raycaster.intersectObject(shown)[0];
  };
}
