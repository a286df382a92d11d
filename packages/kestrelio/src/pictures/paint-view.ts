import { Vector } from '../values/vector.ts';
import { _marker } from './annotate.ts';
import type { CircleAxis } from './axes.ts';
import type { Color } from './bitmap-text.ts';
import type { _Camera } from './camera.ts';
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
  _inkOn,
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
  const drawFaces = facesOf(canvas, scene, options);
  const drawLines = linesOf(canvas, scene, options);
  return canvas.paint(() => {
    drawFaces();
    drawLines();
    if (options.curvature && options.legend) _legend(canvas, ...options.curvature);
    annotate?.(canvas);
    for (const marker of options.markers) _marker(canvas, ...marker);
  });
}

/** Works out what is the same for each band, and returns what draws them. */
function facesOf(canvas: _Canvas, scene: _Scene, options: ViewOptions): () => void {
  const section = beyondFaces(options.section, scene, 1);
  const opened = beyondFaces(options.section, scene, -1);
  const triangles = new _Triangles(
    canvas,
    scene.bodies.flatMap((body) =>
      seenTriangles(body, canvas.cam, scene.slack, { ...options, section }),
    ),
    scene.hlTris.map(([tris, norms]) => {
      const set = { tris, norms, rgb: HIGHLIGHT, lift: scene.slack };
      return section ? _cutTriangles(set, section) : set;
    }),
  );
  const caps = section?.cap
    ? scene.bodies.flatMap((body, at) => (body.closed ? [{ body, at }] : []))
    : [];
  const outlines = caps.map(({ body }) => _crossings(body.tris, opened!));
  const colors = caps.map(({ body, at }) => [body.rgb, at] as const);
  return () => {
    _depthFill(canvas, triangles);
    for (const [at, outline] of outlines.entries()) {
      _capFill(canvas, outline, opened!, triangles.n + at);
    }
    _shade(canvas, triangles, options, colors);
  };
}

/**
 * A section often runs along faces: the top of one part, and the bottom of another that stands on it. The former is to be
 * seen as it is, and nothing of the latter. So faces are cut a hair beyond the plane, and opened ones lie as far below it.
 */
function beyondFaces(section: _Cut | null, { diagonal }: _Scene, side: 1 | -1): _Cut | null {
  return section && section.moved(side * 1e-6 * diagonal);
}

const INSIDE = 0.7; // how bright the back of a face is

function seenTriangles(
  body: SceneBody,
  { back }: _Camera,
  slack: number,
  options: ViewOptions,
): TriangleSet[] {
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
  const fronts = _select(set, facing, (towards) => towards > 0);
  if (body.closed && (!section || section.cap)) return [fronts];
  const backs = _select(set, facing, (towards) => towards < 0);
  const factor = new Float64Array(backs.tris.length / 9).fill(INSIDE);
  // Who looks into an opened body sees its walls, and not what touches them from outside.
  return [fronts, { ...backs, factor, lift: body.closed ? slack / 2 : 0 }];
}

function linesOf(canvas: _Canvas, scene: _Scene, options: ViewOptions): () => void {
  const { k, u, cam } = canvas;
  const { xray, lines, edges, zebra } = options;
  const section = beyondFaces(options.section, scene, -1);
  const edgeColor = lines ? _inkOn(canvas.background, EDGE) : EDGE;
  const thin = Math.max(0.3 * u, 0.5) * (lines ? 1.4 : 1) * k;
  const clippedBy = (cut: _Cut | null) => (segments: Float64Array) =>
    cut ? _clipSegments(segments, cut) : segments;
  const clipped = clippedBy(section);
  // Lines that aren't drawn as borders of faces are seen also where they run along the section.
  const kept = clippedBy(beyondFaces(options.section, scene, 1));
  const sharp =
    edges || lines
      ? scene.bodies.flatMap((body) => [
          clipped(body.segs),
          clipped(_silhouettes(body, cam)),
          ...(section ? [_crossings(body.tris, section)] : []),
        ])
      : [];
  const smooth =
    edges && !lines && !zebra ? scene.bodies.map(({ smoothSegs }) => clipped(smoothSegs)) : [];
  const dashes = xray
    ? sharp.map((segments) => _dashed(canvas, segments, [4 * u * k, 3 * u * k]))
    : [];
  const axes = lines ? scene.axes().map((axis) => kept(centerLines(canvas, axis))) : [];
  const pattern = [10, 3, 2, 3].map((length) => length * u * k);
  const dottedAxes = axes.map((segments) => _dashed(canvas, segments, pattern));
  const overlays = scene.overlays.map(({ segments, color }) => [kept(segments), color] as const);
  const marked = scene.hlSegs.map(kept);

  const sorted = (segments: Float64Array) => _sortBySight(canvas, segments, scene.slack);
  const draw = (segments: Float64Array, color: Color, radius: number) =>
    _screenLines(canvas, onCanvas(canvas, segments), color, radius);
  return () => {
    for (const one of dashes) _screenLines(canvas, sorted(one).hidden, HIDDEN_EDGE, 0.7 * thin);
    for (const one of smooth) _screenLines(canvas, sorted(one).seen, SMOOTH_EDGE, 0.6 * thin);
    for (const one of sharp) _screenLines(canvas, sorted(one).seen, edgeColor, thin);
    for (const axis of dottedAxes) draw(axis, CENTER_LINE, 0.6 * thin);
    for (const [segments, color] of overlays) draw(segments, color, 1.5 * thin);
    for (const segments of marked) draw(segments, HIGHLIGHT_LINE, 3 * thin);
    for (const point of scene.hlPoints) {
      draw(Float64Array.of(...point, ...point), HIGHLIGHT_LINE, 4 * u * k);
    }
  };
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

/** The lines that mark a round face's centre: along the axis from the side, and a cross from above. */
function centerLines(
  { s, u, k, cam }: _Canvas,
  { foot, direction, t0, t1, radius }: CircleAxis,
): Float64Array {
  const beyond = (5 * u * k) / s;
  const start = foot.add(direction.mul(t0));
  const across = Math.hypot(direction.dot(cam.right), direction.dot(cam.up));
  const ends =
    across < 0.01
      ? [cam.right, cam.up].flatMap((side) => {
          const arm = new Vector(side).mul(radius + beyond);
          return [start.sub(arm), start.add(arm)];
        })
      : [start.sub(direction.mul(beyond / across)), foot.add(direction.mul(t1 + beyond / across))];
  return Float64Array.from(ends.flatMap((end) => end.toArray()));
}
