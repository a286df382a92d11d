import { _marker } from './annotate.ts';
import type { CircleAxis } from './axes.ts';
import type { Color } from './bitmap-text.ts';
import { type _Camera, _dot } from './camera.ts';
import { _Canvas, _screenLines } from './canvas.ts';
import { _legend } from './curvature-colors.ts';
import { _capFill, _depthFill } from './depth.ts';
import { type Line, _dashed, _sortBySight } from './lines.ts';
import { type _Cut, _clipSegments, _crossings } from './mesh-cuts.ts';
import {
  CENTER_LINE,
  EDGE,
  HIDDEN_EDGE,
  HIGHLIGHT,
  HIGHLIGHT_LINE,
  SMOOTH_EDGE,
} from './palette.ts';
import type { Frame } from './picture.ts';
import type { FloatImage } from './png.ts';
import { type SceneBody, _silhouettes } from './scene-body.ts';
import type { _Scene } from './scene.ts';
import { type ShadeOptions, _shade } from './shade.ts';
import { type TriangleSet, _Triangles, _cutTriangles, _facing, _select } from './triangles.ts';
import type { Marker } from './options.ts';

export interface ViewOptions extends ShadeOptions {
  /** Canvas pixels for a pixel of the picture, along each side. */
  readonly samples: number;
  readonly edges: boolean;
  /** Whether hidden edges are drawn too. */
  readonly xray: boolean;
  readonly section: _Cut | null;
  /** Whether the colours of curvatures are explained. */
  readonly legend: boolean;
  readonly markers: readonly Marker[];
}

/** Paints a scene as a camera sees it. `annotate` may draw on top. */
export function _paintView(
  scene: _Scene,
  camera: _Camera,
  width: number,
  height: number,
  options: ViewOptions,
  frame: Frame,
  annotate?: (canvas: _Canvas) => void,
): FloatImage {
  const canvas = new _Canvas(width, height, options.samples, camera, frame, options.bg);
  paintFaces(canvas, scene, options);
  paintLines(canvas, scene, options);
  if (options.curvature && options.legend) _legend(canvas, ...options.curvature);
  annotate?.(canvas);
  for (const marker of options.markers) _marker(canvas, ...marker);
  return canvas.finish();
}

function paintFaces(canvas: _Canvas, scene: _Scene, options: ViewOptions): void {
  const section = beyondFaces(options.section, scene, 1);
  const opened = beyondFaces(options.section, scene, -1);
  const triangles = new _Triangles(
    canvas,
    scene.bodies.map((body) => seenTriangles(body, canvas.cam, { ...options, section })),
    scene.hlTris.map(([tris, norms]) => {
      const set = { tris, norms, rgb: HIGHLIGHT };
      return section ? _cutTriangles(set, section) : set;
    }),
    slackOf(scene),
  );
  const tbuf = _depthFill(canvas, triangles);
  const caps = section?.cap
    ? scene.bodies.flatMap((body, at) => (body.closed ? [{ body, at }] : []))
    : [];
  for (const [at, { body }] of caps.entries()) {
    _capFill(canvas, tbuf, _crossings(body.tris, opened!), opened!, triangles.n + at);
  }
  _shade(
    canvas,
    tbuf,
    triangles,
    options,
    caps.map(({ body, at }) => [body.rgb, at]),
  );
}

/**
 * A section often runs along faces: the top of one part, and the bottom of another that stands on it. The former is to be
 * seen as it is, and nothing of the latter. So faces are cut a hair beyond the plane, and opened ones lie as far below it.
 */
function beyondFaces(section: _Cut | null, { diagonal }: _Scene, side: 1 | -1): _Cut | null {
  return section && section.moved(side * 1e-6 * diagonal);
}

const INSIDE = 0.7; // how bright the back of a face is

function seenTriangles(body: SceneBody, { back }: _Camera, options: ViewOptions): TriangleSet {
  const { section, curvature, lines } = options;
  const whole: TriangleSet = {
    tris: body.tris,
    norms: body.norms,
    values: curvature && !lines ? body.curvature(curvature[0]) : undefined,
    rgb: body.rgb,
    colors: body.faceRgb ?? undefined,
  };
  const set = section ? _cutTriangles(whole, section) : whole;
  const facing = _facing(set.tris, back);
  const isOpen = !body.closed || (section && !section.cap);
  return isOpen
    ? { ...set, factor: facing.map((towards) => (towards < 0 ? INSIDE : 1)) }
    : _select(set, facing, (towards) => towards > 0);
}

/** How far a line may lie behind the face that it belongs to. */
const slackOf = (scene: _Scene) => 2 * scene.tolerance + 1e-4 * scene.diagonal;

function paintLines(canvas: _Canvas, scene: _Scene, options: ViewOptions): void {
  const { k, u, cam } = canvas;
  const { xray, lines, edges, zebra } = options;
  const section = beyondFaces(options.section, scene, -1);
  const thin = Math.max(0.3 * u, 0.5) * (lines ? 1.4 : 1) * k;
  const clipped = (segments: Float64Array) =>
    section ? _clipSegments(segments, section) : segments;
  if (edges || lines) {
    const slack = slackOf(scene);
    const sorted = scene.bodies.flatMap((body) =>
      [
        clipped(body.segs),
        clipped(_silhouettes(body, cam)),
        ...(section ? [_crossings(body.tris, section)] : []),
      ].map((segments) => _sortBySight(canvas, segments, slack)),
    );
    if (xray) {
      const dashes = sorted.flatMap(({ hidden }) => _dashed(hidden, [4 * u * k, 3 * u * k]));
      _screenLines(canvas, dashes, HIDDEN_EDGE, 0.7 * thin);
    }
    if (!lines && !zebra) {
      for (const { smoothSegs } of scene.bodies) {
        const { seen } = _sortBySight(canvas, clipped(smoothSegs), slack);
        _screenLines(canvas, seen, SMOOTH_EDGE, 0.6 * thin);
      }
    }
    for (const { seen } of sorted) _screenLines(canvas, seen, EDGE, thin);
  }
  if (lines) {
    const axes = scene.axes().flatMap((axis) => centerLines(canvas, axis));
    const pattern = [10, 3, 2, 3].map((length) => length * u * k);
    _screenLines(canvas, _dashed(axes, pattern), CENTER_LINE, 0.6 * thin);
  }
  const onTop = (segments: Float64Array, color: Color, radius: number): void =>
    _screenLines(canvas, onCanvas(canvas, clipped(segments)), color, radius);
  for (const { segments, color } of scene.overlays) onTop(segments, color, 1.5 * thin);
  for (const segments of scene.hlSegs) onTop(segments, HIGHLIGHT_LINE, 3 * thin);
  for (const point of scene.hlPoints) {
    const [x, y] = canvas.screenPoint(point);
    _screenLines(canvas, [[x, y, x, y]], HIGHLIGHT_LINE, 4 * u * k);
  }
}

function onCanvas(canvas: _Canvas, segments: Float64Array): Line[] {
  const [xs, ys] = canvas.screen(segments);
  return Array.from({ length: xs.length / 2 }, (_, at) => [
    xs[2 * at]!,
    ys[2 * at]!,
    xs[2 * at + 1]!,
    ys[2 * at + 1]!,
  ]);
}

/** Along the axis from the side, and a cross from above. */
function centerLines(canvas: _Canvas, { foot, direction, t0, t1, radius }: CircleAxis): Line[] {
  const { s, u, k, cam } = canvas;
  const beyond = 5 * u * k;
  const [x, y] = canvas.screenPoint(foot.add(direction.mul(t0)).toArray());
  if (Math.abs(_dot(direction.toArray(), cam.back)) > 0.9999) {
    const arm = radius * s + beyond;
    return [
      [x - arm, y, x + arm, y],
      [x, y - arm, x, y + arm],
    ];
  }
  const [endX, endY] = canvas.screenPoint(foot.add(direction.mul(t1)).toArray());
  const way = [_dot(direction.toArray(), cam.right), -_dot(direction.toArray(), cam.up)] as const;
  const length = Math.hypot(...way);
  const [dx, dy] = [(beyond * way[0]) / length, (beyond * way[1]) / length];
  return [[x - dx, y - dy, endX + dx, endY + dy]];
}
