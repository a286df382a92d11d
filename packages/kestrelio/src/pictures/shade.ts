import { pymod } from '../planar/complex.ts';
import { Vector } from '../values/vector.ts';
import type { Color } from './bitmap-text.ts';
import type { _Camera } from './camera.ts';
import type { _Canvas } from './canvas.ts';
import { _curvatureMap } from './curvature-colors.ts';
import type { CurvatureKind, Zebra } from './options.ts';
import { HATCH, HIGHLIGHT, ZEBRA_DARK, ZEBRA_LIGHT, _inkOn } from './palette.ts';
import type { _Triangles } from './triangles.ts';

export interface ShadeOptions {
  readonly zebra: Zebra | null;
  readonly curvature: readonly [kind: CurvatureKind, low: number, high: number] | null;
  /** Whether only the lines of bodies are drawn. */
  readonly lines: boolean;
  readonly bg: Color;
}

// Directions towards the lights, and between the viewer and the main one: x runs right, y up, z to the viewer.
const _KEY = unit(-0.3, 0.4, 0.87);
const _FILL = unit(0.8, 0, 0.6);
const _HALF = unit(_KEY[0], _KEY[1], _KEY[2] + 1);

function unit(x: number, y: number, z: number): Color {
  return new Vector(x, y, z).normalized().toArray();
}

/** The lights whose reflections make the stripes, in the camera's directions. */
interface ZebraFrame {
  readonly d: Color;
  readonly e1: Color;
  readonly e2: Color;
  readonly stripes: number;
  readonly width: number;
}

/** A face that a section opens: the colour and the number of its body. */
export type Cap = readonly [color: Color, body: number];

/** Colours each pixel that shows a triangle or a cut face. */
export function _shade(
  canvas: _Canvas,
  triangles: _Triangles,
  options: ShadeOptions,
  caps: readonly Cap[],
): void {
  const { img, tbuf, top, bottom, W, k } = canvas;
  const { n, nBody } = triangles;
  const zebraFrame =
    options.zebra && !options.lines ? _zebraFrame(options.zebra, canvas.cam) : null;
  const hatches = caps.map(([color, body]) => hatchOf(color, body, options));
  for (let pixel = 0; pixel < (bottom - top) * W; pixel += 1) {
    const t = tbuf[pixel]!;
    if (t < 0 || (options.lines && t < nBody)) continue;
    const x = pixel % W;
    const y = (pixel - x) / W + top;
    if (t < n) {
      _shadePixel(triangles, t, x + 0.5, y + 0.5, options, zebraFrame, img, 3 * pixel);
      continue;
    }
    const { ink, fill, slant } = hatches[t - n]!;
    img.set(pymod(x + slant * y, HATCH_STEP * k) < k ? ink : fill, 3 * pixel);
  }
}

const HATCH_STEP = 7; // pixels of the picture from one line to the next

/** Neighbouring bodies are hatched across each other. */
function hatchOf([r, g, b]: Color, body: number, { lines, bg }: ShadeOptions) {
  const pale = (part: number) => 0.55 * 0.9 * part + 0.45;
  return {
    fill: lines ? bg : ([pale(r), pale(g), pale(b)] as const),
    ink: lines ? _inkOn(bg, HATCH) : ([0.27 * r, 0.27 * g, 0.27 * b] as const),
    slant: body % 2 === 0 ? 1 : -1,
  };
}

const clip = (value: number) => (value > 1 ? 1 : value > 0 ? value : 0);

/** The colour of a triangle at a point of the canvas. */
export function _shadePixel(
  triangles: _Triangles,
  t: number,
  x: number,
  y: number,
  options: ShadeOptions,
  zebraFrame: ZebraFrame | null,
  out: Float32Array,
  at: number,
): void {
  const { nx, ny, n0, rgb, nBody } = triangles;
  const c = 3 * t;
  let a = nx[c]! * x + ny[c]! * y + n0[c]!;
  let b = nx[c + 1]! * x + ny[c + 1]! * y + n0[c + 1]!;
  let z = nx[c + 2]! * x + ny[c + 2]! * y + n0[c + 2]!;
  const length = Math.max(Math.sqrt(a * a + b * b + z * z), 1e-12) * (z < 0 ? -1 : 1);
  a /= length;
  b /= length;
  z /= length;
  const factor = triangles.factor[t]!;
  if (zebraFrame) {
    _zebraPixel(a, b, z, t < nBody ? ZEBRA_LIGHT : HIGHLIGHT, factor, zebraFrame, out, at);
    return;
  }
  if (options.curvature && !options.lines && t < nBody) {
    const value = triangles.vx[t]! * x + triangles.vy[t]! * y + triangles.v0[t]!;
    const [, low, high] = options.curvature;
    _curvatureColor(a, b, z, value, low, high, factor, out, at);
    return;
  }
  const diffuse = clip(a * _KEY[0] + b * _KEY[1] + z * _KEY[2]);
  const fill = clip(a * _FILL[0] + b * _FILL[1] + z * _FILL[2]);
  const light = 0.3 + 0.62 * diffuse + 0.16 * fill;
  const gloss = 0.1 * clip(a * _HALF[0] + b * _HALF[1] + z * _HALF[2]) ** 40;
  out[at] = (rgb[c]! * light + gloss) * factor;
  out[at + 1] = (rgb[c + 1]! * light + gloss) * factor;
  out[at + 2] = (rgb[c + 2]! * light + gloss) * factor;
}

export function _zebraFrame(
  { direction, stripes, width }: Zebra,
  { right, up, back }: _Camera,
): ZebraFrame {
  const along = () => {
    if (direction === 'vertical') return new Vector(0, 1, 0);
    if (direction === 'horizontal') return new Vector(1, 0, 0);
    const light = new Vector(direction);
    return new Vector(light.dot(right), light.dot(up), light.dot(back)).normalized();
  };
  const d = along();
  let across = new Vector(-d.x * d.z, -d.y * d.z, 1 - d.z * d.z);
  // Lights that run along the view have no side that faces the viewer.
  if (across.length < 1e-6) across = d.cross(Math.abs(d.x) < 0.9 ? [1, 0, 0] : [0, 1, 0]);
  const e2 = across.normalized();
  return { d: d.toArray(), e1: d.cross(e2).toArray(), e2: e2.toArray(), stripes, width };
}

/** What a surface with this unit normal mirrors of parallel lights that are far away. */
export function _zebraPixel(
  x: number,
  y: number,
  z: number,
  light: Color,
  factor: number,
  { d, e1, e2, stripes, width }: ZebraFrame,
  out: Float32Array,
  at: number,
): void {
  const [rx, ry, rz] = [2 * z * x, 2 * z * y, 2 * z * z - 1];
  const turn = Math.atan2(
    rx * e1[0] + ry * e1[1] + rz * e1[2],
    rx * e2[0] + ry * e2[1] + rz * e2[2],
  );
  const place = (turn / (2 * Math.PI)) * stripes + width / 2;
  const color = place - Math.floor(place) < width ? ZEBRA_DARK : light;
  // Towards the ends of the lights the stripes would be narrower than a pixel.
  const pole = clip((Math.abs(rx * d[0] + ry * d[1] + rz * d[2]) - 0.95) / 0.04);
  for (let part = 0; part < 3; part += 1) {
    out[at + part] = (color[part]! * (1 - pole) + 0.5 * pole) * factor;
  }
}

const NO_SURFACE: Color = [0.6, 0.6, 0.6];

export function _curvatureColor(
  x: number,
  y: number,
  z: number,
  value: number,
  low: number,
  high: number,
  factor: number,
  out: Float32Array,
  at: number,
): void {
  const color = Number.isFinite(value) ? _curvatureMap(positionOf(value, low, high)) : NO_SURFACE;
  const light = (0.62 + 0.38 * clip(x * _KEY[0] + y * _KEY[1] + z * _KEY[2])) * factor;
  for (let part = 0; part < 3; part += 1) out[at + part] = color[part]! * light;
}

/** The place of a value on the scale of colours: from 0 for the low end over a half for 0 to 1 for the high end. */
function positionOf(value: number, low: number, high: number): number {
  const end = value < 0 ? low : high;
  if (end === 0) return 0.5;
  return 0.5 + 0.5 * Math.sign(value) * Math.min(value / end, 1);
}
