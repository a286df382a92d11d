import { type _Camera, _dot } from './camera.ts';
import { _vec3 } from './options.ts';
import type { Frame } from './picture.ts';
import type { _Scene } from './scene.ts';

const FILLED = 0.86; // the share of a picture that the model fills

/** The frame in which the scene fills a picture of so many pixels. */
export function _fit(
  { points }: Pick<_Scene, 'points'>,
  { right, up }: _Camera,
  width: number,
  height: number,
  zoom = 1,
  lookAt: unknown = null,
): Frame {
  let [x0, x1, y0, y1] = [Infinity, -Infinity, Infinity, -Infinity];
  for (let at = 0; at < points.length; at += 3) {
    const x = points[at]! * right[0] + points[at + 1]! * right[1] + points[at + 2]! * right[2];
    const y = points[at]! * up[0] + points[at + 1]! * up[1] + points[at + 2]! * up[2];
    if (x < x0) x0 = x;
    if (x > x1) x1 = x;
    if (y < y0) y0 = y;
    if (y > y1) y1 = y;
  }
  const spanX = Math.max(x1 - x0, 1e-9);
  const spanY = Math.max(y1 - y0, 1e-9);
  const scale = Math.min((width * FILLED) / spanX, (height * FILLED) / spanY) * zoom;
  if (lookAt === null || lookAt === undefined) {
    return { scale, midX: (x0 + x1) / 2, midY: (y0 + y1) / 2 };
  }
  const target = _vec3(lookAt);
  return { scale, midX: _dot(target, right), midY: _dot(target, up) };
}

interface Margins {
  /** Room beside the model, in pixels of the picture. */
  readonly right: number;
  readonly bottom: number;
}

/** How the model fits into a picture with room for texts at the right and at the bottom, which take up to a third. */
export function _fitBeside(
  scene: Pick<_Scene, 'points'>,
  camera: _Camera,
  width: number,
  height: number,
  margins: Margins,
  zoom?: number,
): Frame {
  const right = Math.min(margins.right, Math.floor(width / 3));
  const bottom = Math.min(margins.bottom, Math.floor(height / 3));
  const { scale, midX, midY } = _fit(scene, camera, width - right, height - bottom, zoom);
  return { scale, midX: midX + right / 2 / scale, midY: midY - bottom / 2 / scale };
}
