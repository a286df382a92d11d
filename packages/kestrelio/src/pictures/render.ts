import { scope } from '../kernel/handles.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import type { Mesh } from '../meshes/mesh.ts';
import type { StepModel } from '../exchange/step/model.ts';
import type { Shape } from '../topology/shape.ts';
import { toRgb } from '../values/colours.ts';
import { _formatG, _reprValue } from '../values/text.ts';
import { _annotate } from './annotate.ts';
import { _Camera, type PictureView } from './camera.ts';
import { type _Canvas, _unitOf } from './canvas.ts';
import { LEGEND_WIDTH } from './curvature-colors.ts';
import { _fit, _fitBeside } from './fit.ts';
import {
  type CurvatureKind,
  type CurvatureOptions,
  type FrameLike,
  type MarkerLike,
  type Place,
  type Section,
  type ZebraOptions,
  _curvatureSpec,
  _frame,
  _markers,
  _section,
  _zebraSpec,
  _zoom,
} from './options.ts';
import { type ViewOptions, _paintView } from './paint-view.ts';
import { WHITE } from './palette.ts';
import { type Frame, Picture } from './picture.ts';
import { type FloatImage, _png, _toBytes } from './png.ts';
import { _Scene } from './scene.ts';
import { type DrawingOptions, type Projection, _drawing, _sheet } from './sheets.ts';
import { _stepModelsDrawn } from './step-models.ts';

/** What pictures are taken of. */
export type Drawable = Shape | Mesh | StepModel | Iterable<Drawable>;

type Markable = Shape | Mesh | readonly Markable[];

export interface RenderOptions {
  /** The size in pixels: 1200 × 900, unless given. */
  width?: number;
  height?: number;
  /** Where the model is seen from: "iso", unless given. */
  view?: PictureView;
  /** Two to four views in one picture. `null` leaves a place empty. */
  views?: readonly (PictureView | null)[];
  /** A drawing with views from three sides, by its projection. */
  drawing?: boolean | Projection | DrawingOptions;
  /** Makes the model larger or smaller than the picture. */
  zoom?: number;
  /** What lies in the middle of the picture. */
  lookAt?: Place;
  /** Shows each point where another picture shows it, to compare the two. */
  frame?: FrameLike;
  background?: string | readonly number[];
  /** Whether edges are drawn. */
  edges?: boolean;
  /** Draws lines alone, as in a drawing. */
  lines?: boolean;
  /** Draws hidden edges too. */
  xray?: boolean;
  /** Cuts away what lies on the side of the plane's normal. */
  section?: Section;
  /** Whether the face that a section opens is filled. */
  cap?: boolean;
  /** Shows how smooth faces are by stripes that they mirror. */
  zebra?: boolean | ZebraOptions;
  /** Shows by colours how faces bend. */
  curvature?: CurvatureKind | CurvatureOptions;
  /** Shapes to mark: bodies, faces, edges or points. */
  highlight?: Markable;
  /** Marks the face nearest to each point. */
  highlightAt?: Place | readonly Place[];
  markers?: MarkerLike | readonly MarkerLike[];
  /** Adds the model's size, its axes and a scale. */
  annotate?: boolean;
  /** How far triangles may lie off the model. */
  tolerance?: number | null;
  /** Degrees between the normals of neighbouring triangles: 30, or 15 to show zebra stripes or curvatures. */
  angle?: number;
  /** How many pixels along each side are averaged into one: 3, or fewer in large pictures. */
  samples?: number;
}
declareOptions<RenderOptions>('render', Infinity, [
  'width',
  'height',
  'view',
  'views',
  'drawing',
  'zoom',
  'lookAt',
  'frame',
  'background',
  'edges',
  'lines',
  'xray',
  'section',
  'cap',
  'zebra',
  'curvature',
  'highlight',
  'highlightAt',
  'markers',
  'annotate',
  'tolerance',
  'angle',
  'samples',
]);

/** Takes a picture of shapes, without a screen. */
export function render(...shapesAndOptions: (Drawable | RenderOptions)[]): Picture {
  const [shapes, options] = _withOptions<Drawable, RenderOptions>(shapesAndOptions);
  _opts('render', options);
  const size = sizeOf(options);
  return scope(() => {
    // What is wrong with these is told before the work begins.
    const section = _section(options.section, options.cap ?? true);
    const zebra = _zebraSpec(options.zebra);
    const curvature = _curvatureSpec(options.curvature);
    const given = _markers(options.markers);
    const aim = aimOf(options);
    const [drawn, markers] = _stepModelsDrawn(shapes);
    const isSurfaceCheck = zebra !== null || curvature !== null;
    const { tolerance = null, angle = isSurfaceCheck ? 15 : 30 } = options;
    const scene = new _Scene(drawn, { tolerance, angle, isSurfaceCheck });
    scene.addHighlights(options.highlight, options.highlightAt);
    const { image, frame } = paint(scene, size, options, aim, {
      samples: size.samples,
      bg: options.background ? toRgb(options.background) : WHITE,
      edges: options.edges ?? true,
      lines: options.lines ?? false,
      xray: options.xray ?? false,
      section,
      zebra,
      curvature: curvature && [curvature[0], ...scene.curvatureRange(...curvature)],
      legend: true,
      markers: [...markers, ...given],
    });
    const { width, height } = image;
    const pixels = _toBytes(image);
    return new Picture(_png(pixels, width, height), { pixels, width, height }, frame);
  });
}

interface Size {
  readonly width: number;
  readonly height: number;
  readonly samples: number;
}

/** How a picture with one view looks at the model. */
interface Aim {
  readonly camera: _Camera;
  readonly frame: Frame | null;
  readonly zoom: number;
}

function aimOf({ view = 'iso', views, drawing, zoom, frame }: RenderOptions): Aim | null {
  if (drawing) return null;
  if (views) {
    if (views.length < 2 || views.length > 4) {
      throw new RangeError(`render: views takes two to four of them, got ${views.length}`);
    }
    for (const one of views) if (one !== null && one !== undefined) _Camera.of(one);
    return null;
  }
  const given = _frame(frame);
  // A frame leaves nothing to zoom.
  return { camera: _Camera.of(view), frame: given, zoom: given ? 1 : _zoom(zoom) };
}

function paint(
  scene: _Scene,
  { width, height }: Size,
  options: RenderOptions,
  aim: Aim | null,
  viewOptions: ViewOptions,
): { readonly image: FloatImage; readonly frame: Frame | null } {
  const { views = [], drawing, lookAt } = options;
  if (drawing) {
    return { image: _drawing(scene, width, height, viewOptions, drawing), frame: null };
  }
  if (!aim) return { image: _sheet(scene, views, width, height, viewOptions), frame: null };
  const { camera, zoom } = aim;
  const unit = _unitOf(width, height);
  const margins = {
    right: viewOptions.curvature ? LEGEND_WIDTH * unit : 0,
    bottom: options.annotate ? 30 * unit : 0,
  };
  const fitted = () =>
    lookAt === undefined
      ? _fitBeside(scene, camera, width, height, margins, zoom)
      : _fit(scene, camera, width, height, zoom, lookAt);
  const frame = aim.frame ?? fitted();
  const annotate = options.annotate ? (canvas: _Canvas) => _annotate(canvas, scene) : undefined;
  return { image: _paintView(scene, camera, width, height, viewOptions, frame, annotate), frame };
}

// A picture of 8K, painted with four pixels for each of its own.
const MOST_PIXELS = 2 ** 25;
const MOST_SAMPLES = 2 ** 27;

function sizeOf({ width = 1200, height = 900, samples }: RenderOptions): Size {
  for (const [name, value] of Object.entries({ width, height, samples: samples ?? 1 })) {
    if (Number.isInteger(value) && value > 0) continue;
    throw new RangeError(
      `render: ${name} must be a whole number above 0, got ${_reprValue(value)}`,
    );
  }
  const mostOf = (count: number) => Math.min(MOST_PIXELS, MOST_SAMPLES / count ** 2);
  const fits = (count: number) => width * height <= mostOf(count);
  const chosen = samples ?? [3, 2].find(fits) ?? 1;
  if (fits(chosen)) return { width, height, samples: chosen };
  const most = _formatG(mostOf(chosen) / 1e6, 2);
  throw new RangeError(
    `render: ${width} x ${height} pixels with samples: ${chosen} are too many; it paints up to ${most} million`,
  );
}
