/*
 * Turns drawings into one SVG document. Those without any path are dropped first, and the view box
 * spans the boxes of the rest, so that all share one picture. Each drawing is then reduced to its
 * outlines: dashed ones lose what solid lines of the same colour cover, and what is left is joined
 * and written as path elements.
 */
import { escapeSvgAttribute, formatSvgNumber, strokeDashArray } from '@zorlen/gltf';
import type { Blueprint } from 'replicad';
import { outlinesOf } from '../library/drawing-state.ts';
import { areasOf } from '../library/drawings/areas.ts';
import { drawUncovered } from '../library/drawings/repeated-lines.ts';
import type { ReplicadLibrary } from '../library/replicad-library.ts';
import type { DrawingConfig } from '../shapes.ts';
import { joinLines } from './joined-lines.ts';

/** Lines are as wide on the screen however far a drawing is zoomed. */
const STROKE_WIDTH = '1.5';
const VECTOR_EFFECT = 'non-scaling-stroke';

/** Shows drawings in one picture, in millimetres. */
export function renderSvgDocument(
  configs: readonly DrawingConfig[],
  library: ReplicadLibrary,
): string {
  if (configs.length === 0) {
    throw new TypeError('Replicad SVG render requires at least one SVG shape.');
  }
  const drawn = configs.filter(({ shape }) => shape.toSVGPaths().flat().length > 0); // a hole may have no size
  if (drawn.length === 0) throw new TypeError('The drawing is empty: no shape in it has a size.');
  // Only drawn shapes count here, and there is at least one, without which the smallest and
  // largest values would be infinite.
  const viewBox = formatSvgViewBox(drawn.map(({ shape }) => parseSvgViewBox(shape.toSVGViewBox())));
  const outlinesIn = ({ shape }: DrawingConfig) => areasOf(library, outlinesOf(shape)).flat();
  const isDashed = ({ strokeType }: DrawingConfig) => strokeDashArray(strokeType) !== undefined;
  const paths = drawn
    .map((config) => {
      const outlines = outlinesIn(config);
      // A laser would cut along a hidden edge once more if it lies behind a visible one. Lines in a colour of their own
      // mark something, such as the edges of a board that get a veneer.
      const solid = drawn.filter((other) => !isDashed(other) && other.color === config.color);
      // Covered pieces have to go before lines are joined, or one path could hold both covered and
      // uncovered ones.
      const left = isDashed(config)
        ? drawUncovered(library, outlines, solid.flatMap(outlinesIn))
        : outlines;
      return renderSvgPathElements(joinLines(library, left), config);
    })
    .join('');
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${escapeSvgAttribute(viewBox)}">${paths}</svg>`;
}

function renderSvgPathElements(
  outlines: readonly Blueprint[],
  { color, opacity, strokeType }: DrawingConfig,
): string {
  const attributes = {
    fill: 'none',
    stroke: color ?? 'currentColor',
    'stroke-width': STROKE_WIDTH,
    'vector-effect': VECTOR_EFFECT,
    opacity,
    'stroke-dasharray': strokeDashArray(strokeType),
  };
  // Each outline gets its own element, with the attributes of its drawing repeated.
  return outlines
    .map((outline) => `<path${formatAttributes({ d: outline.toSVGPathD(), ...attributes })}/>`)
    .join('');
}

function formatAttributes(
  attributes: Readonly<Record<string, string | number | undefined>>,
): string {
  // Attributes without a value are left out, so solid lines get no dash pattern.
  return Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => ` ${name}="${escapeSvgAttribute(String(value))}"`)
    .join('');
}

interface Box {
  readonly minX: number;
  readonly minY: number;
  readonly maxX: number;
  readonly maxY: number;
}

function parseSvgViewBox(viewBox: string): Box {
  const numbers = viewBox
    .split(/[\s,]+/)
    .filter((piece) => piece !== '')
    .map(Number);
  // An empty text leaves no pieces and fails by their count, a word becomes NaN and fails as not
  // finite.
  if (numbers.length !== 4 || !numbers.every(Number.isFinite)) {
    throw new TypeError(`Replicad SVG viewBox must contain four finite numbers: ${viewBox}`);
  }
  const [minX, minY, width, height] = numbers as [number, number, number, number];
  return { minX, minY, maxX: minX + width, maxY: minY + height };
}

/**
 * Far sides are compared instead of widths, since boxes begin at different places: one from 0 to
 * 10 and one from 5 to 30 give a width of 30.
 */
function formatSvgViewBox(boxes: readonly Box[]): string {
  const minX = Math.min(...boxes.map((box) => box.minX));
  const minY = Math.min(...boxes.map((box) => box.minY));
  const width = Math.max(...boxes.map((box) => box.maxX)) - minX;
  const height = Math.max(...boxes.map((box) => box.maxY)) - minY;
  return [minX, minY, width, height].map(formatSvgNumber).join(' ');
}
