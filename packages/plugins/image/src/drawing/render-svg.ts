/*
 * Places a drawing and its annotations on a white page, rasterises the page and hands the image to
 * the caller's read function. The drawing is parsed first for its size, from which the layout and
 * then the scale follow. Only with that scale known can the strokes that keep their width be
 * rewritten, which takes a second parse if it changed the text.
 */
import type { DrawingImageSettings } from '@zorlen/runtime';
import { axesMarkup } from '../annotations/drawing-axes.ts';
import { labelMarkup } from '../annotations/label.ts';
import { scaleMarkup } from '../annotations/scale-bar.ts';
import { loadRasterizer, type RasterizedSvg, type Rasterizer } from '../rasterizer.ts';
import { RenderError } from '../render-error.ts';
import { createLayout, type SvgLayout } from './layout.ts';
import { keepStrokeWidths } from './non-scaling-strokes.ts';

/** Draws the drawing and its annotations, and reads the picture while it is there. */
export async function renderSvg<Result>(
  svg: string,
  settings: DrawingImageSettings,
  read: (image: RasterizedSvg) => Result,
): Promise<Result> {
  const rasterizer = await loadRasterizer();
  const { width, height, label, axes, scaleBar, lengthSymbol } = settings;
  let drawing = parseDrawing(rasterizer, svg);
  const layout = createLayout(settings, drawing.width / drawing.height);
  // A drawing 100 units wide on 400 pixels has 0.25 units to the pixel. It is scaled by 4, so a
  // non-scaling stroke of 4 has to be written as 1.
  const unitsPerPixel = drawing.width / layout.contentWidth;
  const scaled = keepStrokeWidths(svg, 1 / unitsPerPixel);
  if (scaled !== svg) drawing = parseDrawing(rasterizer, scaled);
  // Later parts are painted over earlier ones, so the background comes first and the annotations
  // last.
  const picture = [
    `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="${width}" height="${height}">`,
    `<rect width="${width}" height="${height}" fill="#FFFFFF"/>`,
    placeDrawing(drawing, layout),
    labelMarkup(label, layout),
    scaleBar ? scaleMarkup({ unitsPerPixel, lengthSymbol }, layout) : '',
    axes ? axesMarkup(layout) : '',
    '</svg>',
  ];
  return rasterizer.render(picture.join(''), read);
}

interface Drawing {
  /** The size in the drawing's own units. */
  readonly width: number;
  readonly height: number;
  readonly viewBox: string;
  readonly content: string;
}

function parseDrawing(rasterizer: Rasterizer, svg: string): Drawing {
  const simple = rasterizer.simplify(svg);
  // Without a match both strings are empty, the size falls back to 0 and the drawing is refused
  // below.
  const [root, viewBox = ''] = /^<svg[^>]* viewBox="([^"]*)"[^>]*>/.exec(simple) ?? [''];
  const [, , width = 0, height = 0] = viewBox.split(' ').map(Number);
  if (!(width > 0 && height > 0)) throw new RenderError('parse', 'The drawing has no size');
  // The outer svg tags are cut off, because placeDrawing wraps the content in its own with the
  // same viewBox.
  return {
    width,
    height,
    viewBox,
    content: simple.slice(root.length, simple.lastIndexOf('</svg>')),
  };
}

function placeDrawing({ viewBox, content }: Drawing, layout: SvgLayout): string {
  const { contentX, contentY, contentWidth, contentHeight } = layout;
  return `<svg x="${contentX}" y="${contentY}" width="${contentWidth}" height="${contentHeight}" viewBox="${viewBox}">${content}</svg>`;
}
