import type { XMLParser } from 'fast-xml-parser';
import { curvePoints } from '../geometry/curves.ts';
import type { Point2 } from '../geometry/kernel.ts';
import type { DrawingOptions } from './drawings.ts';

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
    processEntities: false,
  });
  libraries = { parser, svgpath };
}

type Attributes = Readonly<Record<string, string>>;

interface XmlElement {
  readonly name: string;
  readonly attributes: Attributes;
  readonly children: readonly XmlElement[];
}

/** Reads the filled shapes, and lines by their width where nothing is filled. */
export function readSvg(bytes: Uint8Array, options: DrawingOptions): Point2[][] {
  const nodes = libraries!.parser.parse(new TextDecoder().decode(bytes)) as XmlNode[];
  const root = elementsOf(nodes).find(({ name }) => name === 'svg');
  if (root === undefined) throw new TypeError('it is no SVG drawing.');
  const paths: Point2[][] = [];
  collectShapes(
    root,
    { transform: '', isWanted: options.id === undefined, style: {} },
    options,
    paths,
  );
  const place = placementOf(root.attributes, options.dpi);
  return paths.map((path) => path.map(place));
}

type XmlNode = Readonly<Record<string, unknown>>;

function elementsOf(nodes: readonly XmlNode[]): XmlElement[] {
  return nodes.flatMap((node) => {
    const name = Object.keys(node).find((key) => key !== ':@' && !key.startsWith('#'));
    if (name === undefined || name.startsWith('?')) return [];
    const children = elementsOf(node[name] as XmlNode[]);
    return [{ name, attributes: (node[':@'] ?? {}) as Attributes, children }];
  });
}

interface Context {
  readonly transform: string;
  readonly isWanted: boolean;
  readonly style: Attributes;
}

function collectShapes(
  { name, attributes, children }: XmlElement,
  outer: Context,
  options: DrawingOptions,
  into: Point2[][],
): void {
  const style = { ...outer.style, ...styleOf(attributes) };
  if (/^(?:defs|symbol|clipPath|mask|pattern|marker)$/.test(name)) return;
  if (style['display'] === 'none') return;
  const context: Context = {
    transform: `${outer.transform} ${attributes['transform'] ?? ''}`,
    isWanted: outer.isWanted || attributes['id'] === options.id,
    style,
  };
  const data = context.isWanted ? pathData(name, attributes) : undefined;
  if (data !== undefined) into.push(...drawPath(data, context, options));
  for (const child of children) collectShapes(child, context, options, into);
}

const inheritedStyles = ['fill', 'stroke', 'stroke-width', 'display'];

function styleOf(attributes: Attributes): Attributes {
  const declared = (attributes['style'] ?? '')
    .split(';')
    .map((part) => part.split(':').map((side) => side.trim()) as [string, string]);
  const own = Object.fromEntries(declared) as Attributes;
  return Object.fromEntries(
    inheritedStyles.flatMap((name) => {
      const value = own[name] ?? attributes[name];
      return value === undefined ? [] : [[name, value]];
    }),
  );
}

/** Any shape as the data of a path. */
function pathData(name: string, attributes: Attributes): string | undefined {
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
      return ellipseData(at('cx'), at('cy'), at('r'), at('r'));
    case 'ellipse':
      return ellipseData(at('cx'), at('cy'), at('rx'), at('ry'));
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

function ellipseData(cx: number, cy: number, rx: number, ry: number): string {
  const half = (sign: number) => `a ${rx} ${ry} 0 0 1 ${sign * 2 * rx} 0`;
  return `M ${cx - rx} ${cy} ${half(1)} ${half(-1)} Z`;
}

function drawPath(
  data: string,
  { transform, style }: Context,
  { sidesOf }: DrawingOptions,
): Point2[][] {
  const lines: Point2[][] = [];
  const add = (...points: Point2[]) => void lines.at(-1)?.push(...points);
  const path = libraries!.svgpath(data).transform(transform).abs().unshort().unarc();
  if (path.err) throw new TypeError(path.err);
  path.iterate((segment, _index, x, y) => {
    const [command, ...numbers] = segment as [string, ...number[]];
    if (command === 'M') lines.push([[numbers[0]!, numbers[1]!]]);
    else if (command === 'H') add([numbers[0]!, y]);
    else if (command === 'V') add([x, numbers[0]!]);
    else if (command === 'Z' || command === 'z') add([...lines.at(-1)![0]!]);
    else if (command !== undefined) {
      const points = Array.from({ length: numbers.length / 2 }, (_, index): Point2 => [
        numbers[index * 2]!,
        numbers[index * 2 + 1]!,
      ]);
      const [endX, endY] = points.at(-1)!;
      const steps = Math.max(2, Math.ceil(sidesOf(Math.hypot(endX - x, endY - y)) / 4));
      add(...(command === 'L' ? points : curvePoints([[x, y], ...points], steps)));
    }
  });
  if (style['fill'] !== 'none') return lines.filter((line) => line.length > 2);
  const width = Number.parseFloat(style['stroke-width'] ?? '1');
  return style['stroke'] === undefined || style['stroke'] === 'none'
    ? []
    : lines.flatMap((line) => strokesOf(line, width));
}

/** Each straight part as a rectangle, all of them turned the same way so that none cancels another one. */
function strokesOf(line: readonly Point2[], width: number): Point2[][] {
  return line.slice(1).flatMap(([u, v], index): Point2[][] => {
    const [x, y] = line[index]!;
    const length = Math.hypot(u - x, v - y);
    if (length === 0) return [];
    const [across, along] = [((v - y) * width) / 2 / length, ((u - x) * width) / 2 / length];
    return [
      [
        [x + across, y - along],
        [u + across, v - along],
        [u - across, v + along],
        [x - across, y + along],
      ],
    ];
  });
}

const unitsInMillimetres: Readonly<Record<string, number>> = {
  mm: 1,
  cm: 10,
  in: 25.4,
  pt: 25.4 / 72,
  pc: 25.4 / 6,
};

/** From the drawing's own units, y downwards, to millimetres above its lower edge. */
function placementOf(
  { width, height, viewBox }: Attributes,
  dpi: number,
): (point: Point2) => Point2 {
  const pixel = 25.4 / dpi;
  const box = (viewBox ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const hasBox = box.length === 4 && box.every(Number.isFinite) && box[2]! > 0 && box[3]! > 0;
  const lengthOf = (text: string | undefined): number | undefined => {
    const [, number, unit = ''] = /^\s*([\d.]+)\s*([a-z%]*)\s*$/.exec(text ?? '') ?? [];
    if (number === undefined || unit === '%') return undefined;
    return Number(number) * (unitsInMillimetres[unit] ?? pixel);
  };
  if (!hasBox) {
    const bottom = lengthOf(height) ?? 0;
    return ([x, y]) => [x, bottom - y];
  }
  const [left, top, boxWidth, boxHeight] = box as [number, number, number, number];
  const wide = lengthOf(width) ?? boxWidth * pixel;
  const high = lengthOf(height) ?? boxHeight * pixel;
  const scale = Math.min(wide / boxWidth, high / boxHeight);
  const marginX = (wide - boxWidth * scale) / 2;
  const marginY = (high - boxHeight * scale) / 2;
  return ([x, y]) => [marginX + (x - left) * scale, high - marginY - (y - top) * scale];
}
