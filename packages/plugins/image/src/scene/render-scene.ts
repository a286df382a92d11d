/*
 * Turns a scene into a picture of red, green, blue and alpha bytes, by way of a grid with two
 * samples to a pixel each way. `renderScene` prepares one painter for the whole picture and one
 * strip of samples, then moves the strip down by raising its `top`. At each position the painter
 * empties the strip, draws and colours the solid triangles, and adds lines and then clear
 * surfaces. The strip is averaged into its rows of the output before the next round overwrites it.
 */
import type { RenderImageSettings } from '@zorlen/runtime';
import type { PixelwrightCamera } from '../camera/pixelwright-camera.ts';
import type { RasterImage } from '../raster/raster-image.ts';
import { keepBeforeEye } from './before-eye.ts';
import { createSlopeOf, drawLines } from './draw-lines.ts';
import {
  createSampleBuffer,
  drawTriangles,
  sides,
  type SampleBuffer,
  type SeenSurfaces,
} from './draw-triangles.ts';
import { createOpenness, type Openness } from './occlusion.ts';
import type { Scene, SurfaceMaterial } from './scene.ts';
import { createShade, type Shade } from './shade.ts';
import { createSight, scaleArea, type PictureArea, type Sight } from './sight.ts';
import { encodeSrgb, mix } from './tones.ts';

/** Each pixel is the mean of a square of samples, which smooths edges. */
const SAMPLES_PER_SIDE = 2;

/** Lines that would lie closer together grow paler, as in the window (`client/src/geometry/edge-lines.ts`). */
const CLOSEST_PIXELS = 8;

/** A picture is drawn in strips, whose samples stay close to the processor. */
const SAMPLES_PER_STRIP = 1024 * 1024;

/** The most surfaces that can be seen through, one behind the other. */
const MAX_LAYERS = 8;

type Look = Pick<
  RenderImageSettings,
  'background' | 'lineWidth' | 'lineColor' | 'lighting' | 'toneMapping' | 'ao'
>;

/** Draws what the camera sees of the scene. */
export function renderScene(
  scene: Scene,
  camera: PixelwrightCamera,
  area: PictureArea,
  look: Look,
): RasterImage {
  const { width, height } = area;
  const sight = createSight(camera, scaleArea(area, SAMPLES_PER_SIDE));
  const visible = keepBeforeEye(scene, sight);
  const openness = look.ao ? createOpenness(visible, camera, area, look.ao) : () => 1;
  const paint = createPainter(visible, sight, openness, look);
  const data = new Uint8ClampedArray(width * height * 4);
  // Counting in pairs of rows keeps both sample rows of a pixel in one strip. With 2000 samples to
  // a row, 1048576 / 2000 / 2 is 262.1, which gives 263 pairs or 526 rows.
  const rows = Math.ceil(SAMPLES_PER_STRIP / sight.width / SAMPLES_PER_SIDE) * SAMPLES_PER_SIDE;
  const strip = createStrip(sight.width, Math.min(rows, sight.height));
  for (; strip.top < sight.height; strip.top += strip.height) {
    paint(strip);
    // The output runs on to the end of the picture, and the last strip may reach below it, so
    // `averageSamples` stops at whichever ends first.
    averageSamples(strip, data.subarray((strip.top / SAMPLES_PER_SIDE) * width * 4));
  }
  return { data, width, height };
}

interface Strip extends SampleBuffer {
  /** Colours as 0xBBGGRR. */
  readonly colors: Uint32Array;
}

function createStrip(width: number, height: number): Strip {
  return { ...createSampleBuffer(width, height), colors: new Uint32Array(width * height) };
}

/** Prepares all that the strips of a picture have in common. */
function createPainter(
  scene: Scene,
  sight: Sight,
  openness: Openness,
  look: Look,
): (strip: Strip) => void {
  const { surfaces, materials } = scene;
  const points = sight.see(surfaces.positions);
  const shade = createShade(scene, points, sight, look);
  const slopeOf = createSlopeOf(surfaces, points);
  const sidesWhere = (isDrawn: (material: SurfaceMaterial) => boolean) =>
    Uint8Array.from(materials, (material) =>
      isDrawn(material) ? (material.isDoubleSided ? sides.both : sides.front) : sides.none,
    );
  // Both passes share the triangles and points, and differ just in the sides that a material
  // shows. Triangle numbers mean the same in both, so one `shade` serves them.
  const solid = { ...surfaces, points, sidesOf: sidesWhere(({ alpha }) => alpha === 1) };
  const clear = { ...surfaces, points, sidesOf: sidesWhere(({ alpha }) => alpha < 1) };
  const hasClear = clear.sidesOf.some((side) => side !== sides.none);
  const background = packHex(look.background);
  const lineColor = packHex(look.lineColor);
  const closest = CLOSEST_PIXELS * SAMPLES_PER_SIDE * sight.unitsPerSample;
  const lines = scene.lines.map(({ positions, color, density = 0 }) => ({
    points: sight.see(positions),
    pen: {
      width: look.lineWidth * SAMPLES_PER_SIDE,
      color: color ? pack(color.map(encodeSrgb)) : lineColor,
      opacity: 1 / Math.max(1, density * closest),
    },
  }));

  return (strip) => {
    // The strip still holds the samples of its last position. In `triangles`, 0 means that nothing
    // is there, and other numbers are one above the triangle's own. A nearness of 0 lies behind
    // the far plane.
    strip.nearness.fill(0);
    strip.triangles.fill(0);
    strip.colors.fill(background);
    drawTriangles(strip, solid);
    paintSurfaces(strip, shade, openness);
    for (const { points, pen } of lines) drawLines(strip, points, pen, slopeOf);
    // Clear surfaces come last, because they mix with the colours already there, lines included.
    if (hasClear) paintClearSurfaces(strip, clear, shade, materials);
  };
}

function paintSurfaces(
  { width, height, top, triangles, colors }: Strip,
  shade: Shade,
  openness: Openness,
): void {
  for (let row = 0; row < height; row += 1) {
    // Two samples of one triangle that lie side by side look the same.
    let latest = 0;
    for (let column = 0; column < width; column += 1) {
      const at = row * width + column;
      const triangle = triangles[at]!;
      if (triangle === 0) continue;
      // Odd columns hold the right sample of a pixel, so a copied colour never leaves its pixel.
      const isKnown = triangle === latest && column % SAMPLES_PER_SIDE === 1;
      colors[at] = isKnown
        ? colors[at - 1]!
        : shade(
            triangle - 1,
            column + 0.5,
            row + top + 0.5,
            openness(column / SAMPLES_PER_SIDE, (row + top) / SAMPLES_PER_SIDE),
          );
      latest = triangle;
    }
  }
}

/** Lays surfaces that can be seen through over what is behind them, from the back to the front. */
function paintClearSurfaces(
  strip: Strip,
  surfaces: SeenSurfaces,
  shade: Shade,
  materials: readonly SurfaceMaterial[],
): void {
  const { width, height, top, nearness, colors } = strip;
  const layer = { ...createSampleBuffer(width, height), top };
  for (let count = 0; count < MAX_LAYERS; count += 1) {
    drawTriangles(layer, surfaces, strip);
    let isEmpty = true;
    for (let at = 0; at < colors.length; at += 1) {
      const triangle = layer.triangles[at]! - 1;
      if (triangle < 0) continue;
      isEmpty = false;
      // `at` counts within the strip, so `top` is needed to get a row of the picture. The last 1
      // gives clear surfaces the full ambient light.
      const color = shade(triangle, (at % width) + 0.5, Math.floor(at / width) + top + 0.5, 1);
      const { alpha } = materials[surfaces.materials[triangle]!]!;
      colors[at] = mix(colors[at]!, color, alpha);
      nearness[at] = layer.nearness[at]!;
    }
    if (isEmpty) return;
    // Otherwise this layer would be mixed in again wherever the next pass finds nothing.
    layer.triangles.fill(0);
  }
}

function averageSamples({ width, colors }: Strip, output: Uint8ClampedArray): void {
  let upper = 0;
  for (let at = 0; at < output.length && upper < colors.length; at += 4) {
    const a = colors[upper]!;
    const b = colors[upper + 1]!;
    const c = colors[upper + width]!;
    const d = colors[upper + width + 1]!;
    // Red and blue are summed in one number: their sums don't reach each other.
    const redAndBlue =
      (a & RED_AND_BLUE) + (b & RED_AND_BLUE) + (c & RED_AND_BLUE) + (d & RED_AND_BLUE);
    const green = (a & GREEN) + (b & GREEN) + (c & GREEN) + (d & GREEN);
    // Four samples of 255 make 1020, which fits in the 10 bits of 0x3ff, while blue starts at bit
    // 16.
    output[at] = (redAndBlue & 0x3ff) / 4;
    output[at + 1] = green / 0x400;
    output[at + 2] = (redAndBlue >> 16) / 4;
    output[at + 3] = 255;
    upper += SAMPLES_PER_SIDE;
    // At the end of a row of pixels, skips the lower sample row, already read as `c` and `d`. With
    // a width of 6, `upper` goes 0, 2, 4 and then from 6 to 12.
    if (upper % width === 0) upper += width;
  }
}

const RED_AND_BLUE = 0xff00ff;
const GREEN = 0x00ff00;

function pack([red = 0, green = 0, blue = 0]: readonly number[]): number {
  return red | (green << 8) | (blue << 16);
}

/**
 * Takes one character and six digits: '#ff8000' gives 255, 128 and 0, packed as 0x0080ff.
 */
function packHex(color: string): number {
  return pack([1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16)));
}
