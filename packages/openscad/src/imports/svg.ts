import { unescapeXml } from '@zorlen/core';
import type { XMLParser } from 'fast-xml-parser';
import { curvePoints } from '../geometry/curves.ts';
import type { Point2 } from '../geometry/kernel.ts';
import type { DrawingOptions } from './drawings.ts';
import { strokesOf } from './strokes.ts';
import { fitBox, placeWithin, readViewBox, type Size } from './svg-places.ts';

interface Libraries {
  readonly parser: XMLParser;
  readonly svgpath: typeof import('svgpath');
}

let libraries: Libraries | undefined;

export async function loadSvgLibraries(): Promise<void> {
  if (libraries) return;
  const [{ XMLParser }, { default: svgpath }] = await Promise.all([
    import('fast-xml-parser'),
    import('svgpath'),
  ]);
  const parser = new XMLParser({
    preserveOrder: true,
    ignoreAttributes: false,
    attributeNamePrefix: '',
    processEntities: false, // the parser's limits would refuse Illustrator's large drawings, whose styles are entities
    attributeValueProcessor: (_name, text) => unescapeXml(text),
  });
  libraries = { parser, svgpath };
}

type Attributes = Readonly<Record<string, string>>;

interface XmlElement {
  readonly name: string;
  readonly attributes: Attributes;
  readonly children: readonly XmlElement[];
  readonly hasText: boolean;
}

/**
 * Reads areas and lines as OpenSCAD does: not by what is filled, since drawings for laser cutters have outlines only, but
 * by what is closed.
 */
export function readSvg(bytes: Uint8Array, options: DrawingOptions): Point2[][][] {
  const nodes = libraries!.parser.parse(new TextDecoder().decode(bytes)) as XmlNode[];
  const root = elementsOf(nodes).find(({ name }) => name === 'svg');
  if (root === undefined) throw new TypeError('it is no SVG drawing.');
  const areas: Point2[][][] = [];
  const whole: Context = {
    transform: '',
    isOnLayer: options.layer === undefined,
    isInElement: options.id === undefined,
    room: placeWithin(root.attributes, [0, 0], UNITS_PER_INCH).size,
    originals: originalsIn(root),
    clones: [],
  };
  collectShapes({ ...root, name: 'g' }, whole, options, areas);
  const place = placementOf(root.attributes, options.dpi);
  return areas.map((area) => area.map((path) => path.map(place)));
}

type XmlNode = Readonly<Record<string, unknown>>;

function elementsOf(nodes: readonly XmlNode[]): XmlElement[] {
  return nodes.flatMap((node) => {
    const name = Object.keys(node).find((key) => key !== ':@' && !key.startsWith('#'));
    if (name === undefined || name.startsWith('?')) return [];
    const content = node[name] as XmlNode[];
    const children = elementsOf(content);
    const hasText = content.some((part) => '#text' in part) || children.some((one) => one.hasText);
    return [{ name, attributes: (node[':@'] ?? {}) as Attributes, children, hasText }];
  });
}

const UNITS_PER_INCH = 25.4; // without a `viewBox` they are millimetres, and shapes have their lengths in them

interface Context {
  readonly transform: string;
  /** It is on the layer that the model names, or in the element with the id. */
  readonly isOnLayer: boolean;
  readonly isInElement: boolean;
  /** The size of the drawing or symbol around it, in its own units. */
  readonly room: Size;
  readonly originals: ReadonlyMap<string, Original>;
  /** The originals whose clones it is in, so that none draws itself. */
  readonly clones: readonly XmlElement[];
}

/** What clones can draw. */
interface Original {
  readonly element: XmlElement;
  /** Only its clones are seen, so what a model asks for by a name is looked for in them. */
  readonly isDefinition: boolean;
}

/** Of several with one id the first counts, as in browsers. */
function originalsIn(
  { name, children }: XmlElement,
  isInner = false,
  found = new Map<string, Original>(),
): Map<string, Original> {
  const isDefinition = isInner || name === 'defs' || name === 'symbol';
  for (const element of children) {
    const { id } = element.attributes;
    if (id !== undefined && !found.has(id)) {
      found.set(id, { element, isDefinition: isDefinition || element.name === 'symbol' });
    }
    originalsIn(element, isDefinition, found);
  }
  return found;
}

/** Those of Inkscape that flow have their frame as a shape within them. */
const texts = /^(?:text|flowRoot)$/;

function collectShapes(
  { name, attributes, children, hasText }: XmlElement,
  outer: Context,
  options: DrawingOptions,
  into: Point2[][][],
): void {
  if (/^(?:defs|symbol|clipPath|mask|pattern|marker)$/.test(name)) return;
  // What is asked for by its name is drawn even where it is hidden: parts of a model often lie on layers of one drawing.
  if (outer.isOnLayer && outer.isInElement && isHidden(attributes)) return;
  const { size, transform } =
    name === 'svg'
      ? placeWithin(attributes, outer.room, UNITS_PER_INCH)
      : { size: outer.room, transform: attributes['transform'] ?? '' };
  const context: Context = {
    ...outer,
    room: size,
    transform: `${outer.transform} ${transform}`,
    isOnLayer: outer.isOnLayer || layerNameOf(attributes) === options.layer,
    isInElement: outer.isInElement || attributes['id'] === options.id,
  };
  const isWanted = context.isOnLayer && context.isInElement;
  if (texts.test(name)) {
    if (isWanted && hasText) options.onText?.();
    return;
  }
  const data = isWanted ? pathData(name, attributes, options) : undefined;
  if (data !== undefined) {
    const map = mapOf(context.transform);
    const lines = flatten(data, options).map((line) => line.map((point) => mapped(point, map)));
    const areas = name === 'polyline' ? [] : lines.filter(isClosed);
    if (areas.length > 0) into.push(areas);
    const stroke = {
      width: strokeWidthOf(attributes) * scaleOf(map),
      cap: styleOf(attributes, 'stroke-linecap'),
      join: styleOf(attributes, 'stroke-linejoin'),
    };
    const open = lines.filter((line) => !areas.includes(line));
    for (const line of open) {
      into.push(...strokesOf(line, stroke, FEWEST_SIDES).map((part) => [part]));
    }
  }
  for (const child of children) collectShapes(child, context, options, into);
  if (name === 'use') collectClone(attributes, context, options, into);
}

function collectClone(
  attributes: Attributes,
  context: Context,
  options: DrawingOptions,
  into: Point2[][][],
): void {
  const { href = attributes['xlink:href'] ?? '', x = '0', y = '0', width, height } = attributes;
  const original = context.originals.get(href.trim().replace(/^#/, ''));
  if (!original || context.clones.includes(original.element)) return;
  if (!original.isDefinition && !(context.isOnLayer && context.isInElement)) return;
  const place = placeWithin({ x, y }, context.room, UNITS_PER_INCH);
  const inner: Context = {
    ...context,
    transform: `${context.transform} ${place.transform}`,
    clones: [...context.clones, original.element],
  };
  const { element } = original;
  const hasSize = element.name === 'symbol' || element.name === 'svg';
  const size = { ...(width && { width }), ...(height && { height }) };
  const drawn = { ...element, name: 'svg', attributes: { ...element.attributes, ...size } };
  collectShapes(hasSize ? drawn : element, inner, options, into);
}

function isHidden(attributes: Attributes): boolean {
  return styleOf(attributes, 'display') === 'none';
}

/** As Inkscape writes it. */
function layerNameOf(attributes: Attributes): string | undefined {
  return attributes['inkscape:groupmode'] === 'layer' ? attributes['inkscape:label'] : undefined;
}

/** Why the drawing gave nothing. */
export function findEmptinessOfSvg(bytes: Uint8Array, { layer, id }: DrawingOptions): string {
  const nodes = libraries!.parser.parse(new TextDecoder().decode(bytes)) as XmlNode[];
  const elements = elementsOf(nodes).flatMap(withDescendants);
  const has = (test: (element: XmlElement) => boolean) => elements.some(test);
  if (layer !== undefined && !has(({ attributes }) => layerNameOf(attributes) === layer)) {
    return `it has no layer "${layer}"`;
  }
  if (id !== undefined && !has(({ attributes }) => attributes['id'] === id)) {
    return `nothing in it has the id "${id}"`;
  }
  if (has(({ attributes }) => isHidden(attributes))) return 'all of its shapes are hidden';
  return has(({ name }) => texts.test(name))
    ? 'it has texts alone. Turn them into paths'
    : 'it has no shapes';
}

function withDescendants(element: XmlElement): XmlElement[] {
  return [element, ...element.children.flatMap(withDescendants)];
}

function styleOf(attributes: Attributes, name: string): string | undefined {
  const declared = (attributes['style'] ?? '')
    .split(';')
    .map((part) => part.split(':').map((side) => side.trim()));
  return declared.findLast(([key]) => key === name)?.[1] ?? attributes[name];
}

/** Only the element's own width counts, and only without a unit. */
function strokeWidthOf(attributes: Attributes): number {
  const width = Number(styleOf(attributes, 'stroke-width') || Number.NaN);
  return Number.isFinite(width) ? width : 1;
}

const SAME_POINT = 0.1;

function isClosed(line: readonly Point2[]): boolean {
  const [[x, y], [u, v]] = [line[0]!, line.at(-1)!];
  return line.length > 2 && Math.hypot(u - x, v - y) < SAME_POINT;
}

/** Any shape as the data of a path. */
function pathData(
  name: string,
  attributes: Attributes,
  { sidesOf }: DrawingOptions,
): string | undefined {
  const at = (key: string) => Number.parseFloat(attributes[key] ?? '0') || 0;
  switch (name) {
    case 'path':
      return attributes['d'];
    case 'line':
      return `M ${at('x1')} ${at('y1')} L ${at('x2')} ${at('y2')}`;
    case 'polyline':
      return `M ${attributes['points'] ?? ''}`;
    case 'polygon':
      return `M ${attributes['points'] ?? ''} Z`;
    case 'circle':
      return ellipseData([at('cx'), at('cy')], at('r'), at('r'), sidesOf);
    case 'ellipse':
      return ellipseData([at('cx'), at('cy')], at('rx'), at('ry'), sidesOf);
    case 'rect': {
      const [width, height] = [at('width'), at('height')];
      const rx = Math.min(at('rx') || at('ry'), width / 2);
      const ry = Math.min(at('ry') || at('rx'), height / 2);
      const corner = (x: number, y: number) => (rx > 0 ? `a ${rx} ${ry} 0 0 1 ${x} ${y}` : '');
      return [
        `M ${at('x') + rx} ${at('y')} h ${width - 2 * rx} ${corner(rx, ry)}`,
        `v ${height - 2 * ry} ${corner(-rx, ry)} h ${2 * rx - width} ${corner(-rx, -ry)}`,
        `v ${2 * ry - height} ${corner(rx, -ry)} Z`,
      ].join(' ');
    }
    default:
      return undefined;
  }
}

// OpenSCAD draws curves of drawings at least this finely, so that a screw hole is round in models with a low `$fn`.
const FEWEST_SIDES = 40;
const FEWEST_CURVE_STEPS = 20;
const FEWEST_ARC_STEPS = 4; // and one more for each 18 degrees

type SidesOf = DrawingOptions['sidesOf'];

function ellipseData([cx, cy]: Point2, rx: number, ry: number, sidesOf: SidesOf): string {
  const sides = Math.max(FEWEST_SIDES, sidesOf(Math.max(rx, ry)));
  const corners = Array.from({ length: sides }, (_, side) => {
    const angle = (2 * Math.PI * side) / sides;
    return `${cx + rx * Math.cos(angle)} ${cy + ry * Math.sin(angle)}`;
  });
  return `M ${corners.join(' ')} Z`;
}

function flatten(data: string, { sidesOf }: DrawingOptions): Point2[][] {
  const lines: Point2[][] = [];
  const add = (...points: Point2[]) => void lines.at(-1)?.push(...points);
  const curveSteps = Math.max(FEWEST_CURVE_STEPS, sidesOf(0)); // only `$fn` makes them finer
  const path = libraries!.svgpath(data).abs().unshort();
  if (path.err) throw new TypeError(path.err);
  path.iterate((segment, _index, x, y) => {
    const [command, ...numbers] = segment as [string, ...number[]];
    if (command === 'M') lines.push([[numbers[0]!, numbers[1]!]]);
    else if (command === 'H') add([numbers[0]!, y]);
    else if (command === 'V') add([x, numbers[0]!]);
    else if (command === 'Z' || command === 'z') add([...lines.at(-1)![0]!]);
    else if (command === 'A') add(...arcPoints([x, y], numbers as ArcNumbers, sidesOf));
    else if (command !== undefined) {
      const points = Array.from({ length: numbers.length / 2 }, (_, index): Point2 => [
        numbers[index * 2]!,
        numbers[index * 2 + 1]!,
      ]);
      add(...(command === 'L' ? points : curvePoints([[x, y], ...points], curveSteps)));
    }
  });
  return lines.filter((line) => line.length > 1);
}

type ArcNumbers = [
  rx: number,
  ry: number,
  turn: number,
  isLarge: number,
  isPositive: number,
  endX: number,
  endY: number,
];

/** The points of an elliptic arc behind its first one. */
function arcPoints(
  start: Point2,
  [rx, ry, turn, isLarge, isPositive, endX, endY]: ArcNumbers,
  sidesOf: SidesOf,
): Point2[] {
  const end: Point2 = [endX, endY];
  const [width, height] = [Math.abs(rx), Math.abs(ry)];
  const [sine, cosine] = [Math.sin((turn * Math.PI) / 180), Math.cos((turn * Math.PI) / 180)];
  const ellipse: AffineMap = [cosine * width, sine * width, -sine * height, cosine * height, 0, 0];
  // Where the ellipse is a circle of radius 1, or a larger one if it doesn't reach from end to end.
  const onCircle = ([x, y]: Point2): Point2 => [
    (x * cosine + y * sine) / width,
    (y * cosine - x * sine) / height,
  ];
  const [[x, y], [u, v]] = [onCircle(start), onCircle(end)];
  const half = Math.hypot(u - x, v - y) / 2;
  if (!(half > 0 && half < Infinity)) return [end];
  const smaller = 2 * Math.asin(Math.min(1, half));
  const angle = (isLarge ? 2 * Math.PI - smaller : smaller) * (isPositive ? 1 : -1);
  const rise = 1 / Math.tan(angle / 2) / 2; // of the centre above the chord, in its length
  const [cx, cy] = [(x + u) / 2 - (v - y) * rise, (y + v) / 2 + (u - x) * rise];
  const share = Math.abs(angle) / (2 * Math.PI);
  const steps = Math.max(
    FEWEST_ARC_STEPS + Math.floor(share * 20 + 1e-6),
    Math.ceil(sidesOf(Math.max(width, height)) * share - 1e-6),
  );
  const points = Array.from({ length: steps - 1 }, (_, step): Point2 => {
    const [s, c] = [Math.sin((angle * (step + 1)) / steps), Math.cos((angle * (step + 1)) / steps)];
    const [dx, dy] = [x - cx, y - cy];
    return mapped([cx + dx * c - dy * s, cy + dx * s + dy * c], ellipse);
  });
  return [...points, end];
}

/** What becomes of the two axes, and of the origin. */
type AffineMap = readonly [a: number, b: number, c: number, d: number, x: number, y: number];

function mapOf(transform: string): AffineMap {
  const ends: number[] = [];
  const axes = libraries!.svgpath('M0 0L1 0L0 1').transform(transform).abs();
  axes.iterate((segment) => void ends.push(...(segment.slice(1) as number[])));
  const [x, y, a, b, c, d] = ends as [number, number, number, number, number, number];
  return [a - x, b - y, c - x, d - y, x, y];
}

function mapped([x, y]: Point2, [a, b, c, d, u, v]: AffineMap): Point2 {
  return [a * x + c * y + u, b * x + d * y + v];
}

/** By how much a transformation makes lines wider, on the whole. */
function scaleOf([a, b, c, d]: AffineMap): number {
  return Math.sqrt(Math.abs(a * d - b * c));
}

const unitsInMillimetres: Readonly<Record<string, number>> = {
  px: 25.4 / 96,
  mm: 1,
  cm: 10,
  in: 25.4,
  pt: 25.4 / 72,
  pc: 25.4 / 6,
};

/** From the drawing's own units, y downwards, to millimetres above its lower edge. */
function placementOf(
  { width, height, viewBox, preserveAspectRatio }: Attributes,
  dpi: number,
): (point: Point2) => Point2 {
  const pixel = 25.4 / dpi;
  const box = readViewBox(viewBox);
  const lengthOf = (text: string | undefined, boxLength: number): number => {
    const length = /^\s*(\+?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)\s*([a-z%]*)\s*$/i;
    const [, number, unit = ''] = length.exec(text ?? '') ?? [];
    if (/^e[mx]$/.test(unit)) return boxLength; // there is no font: the drawing's own units are millimetres then
    const size = unit === '' ? pixel : unit === '%' ? (boxLength * pixel) / 100 : undefined;
    const millimetres = size ?? unitsInMillimetres[unit];
    const isKnown = number !== undefined && millimetres !== undefined;
    return isKnown ? Number(number) * millimetres : boxLength * pixel;
  };
  if (!box) {
    const bottom = lengthOf(height, 0);
    return ([x, y]) => [x, bottom - y];
  }
  const [left, top, boxWidth, boxHeight] = box;
  const wide = lengthOf(width, boxWidth);
  const high = lengthOf(height, boxHeight);
  const { scales, margins } = fitBox([boxWidth, boxHeight], [wide, high], preserveAspectRatio);
  // The upper end counts the other way than the left one: that is odd, but published models are placed by it.
  return ([x, y]) => [
    margins[0] + (x - left) * scales[0],
    high - margins[1] - (y + top) * scales[1],
  ];
}
