import type { Point2 } from '../../sketches/polygons.ts';
import { _turned } from '../../values/angles.ts';
import { _shortestText as _reprFloat } from '../../values/numbers.ts';
import {
  type Tag,
  _H,
  blocksSection,
  headerSection,
  objectsSection,
  tablesSection,
} from './document.ts';
import type { ArcData, DxfEntity } from './entities.ts';

/** Straight lines from point to point. */
interface Outline {
  readonly kind: 'LWPOLYLINE';
  readonly data: { readonly points: readonly Point2[]; readonly isClosed: boolean };
}

/** A drawing that is being written. It needs no kernel, so that others can write theirs with it. */
export class _Writer {
  /** The last handle that was given out. Lower ones belong to what every drawing has. */
  handle = 0xff;
  /** The names of the layers, with the linetype of each. */
  readonly layers = new Map<string, string>();
  dash: readonly [dash: number, gap: number] = [3, 1.5];
  /** The text of each. */
  readonly entities: string[] = [];
  lo: Point2 = [Infinity, Infinity];
  hi: Point2 = [-Infinity, -Infinity];

  /** Without a colour, which drawings have by number, the entity has that of its layer. */
  entity(
    layer: string,
    entity: DxfEntity | Outline,
    linetype = 'Continuous',
    color?: number,
  ): void {
    if (!this.layers.has(layer)) this.layers.set(layer, linetype);
    this.handle += 1;
    const head: Tag[] = [
      `0 ${entity.kind}`,
      `5 ${hex(this.handle)}`,
      `330 ${_H.MODEL}`,
      '100 AcDbEntity',
      `8 ${layer}`,
    ];
    // An arc that is shorter than a dash is all dash, but some programs leave it out unless it is told to be solid.
    if (
      linetype !== 'Continuous' &&
      entity.kind === 'ARC' &&
      lengthOf(entity.data) < this.dash[0]
    ) {
      head.push('6 Continuous');
    }
    if (color !== undefined) head.push(`62 ${color}`);
    this.entities.push(textOf([...head, ...tagsOf(entity)]));
    for (const [x, y] of boundsOf(entity)) {
      this.lo = [Math.min(this.lo[0], x), Math.min(this.lo[1], y)];
      this.hi = [Math.max(this.hi[0], x), Math.max(this.hi[1], y)];
    }
  }

  /** The text of the drawing. `unit` is the number that drawings have for theirs. */
  text(unit: number, metric: boolean): string {
    const names = new Map([['0', 'Continuous'], ...this.layers]); // every drawing has layer 0
    const layers = Array.from(names, ([name, linetype], at) => {
      return { name, linetype, handle: hex(this.handle + 1 + at) };
    });
    const unicode = layers.some(({ name }) => /[^ -~]/.test(name));
    const box = { lo: this.lo, hi: this.hi };
    const nextHandle = hex(this.handle + 1 + layers.length);
    const sections = [
      ['HEADER', textOf(headerSection({ unit, metric, unicode, box, nextHandle }))],
      ['TABLES', textOf(tablesSection({ layers, dash: this.dash, box }))],
      ['BLOCKS', textOf(blocksSection)],
      ['ENTITIES', this.entities.join('\n')],
      ['OBJECTS', textOf(objectsSection)],
    ];
    const all = sections.map(([name, text]) => `0\nSECTION\n2\n${name}\n${text}\n0\nENDSEC\n`);
    return `${all.join('')}0\nEOF\n`;
  }
}

const hex = (handle: number) => handle.toString(16).toUpperCase();

/** Code and value have a line each. */
const textOf = (tags: readonly Tag[]) => tags.map((tag) => tag.replace(' ', '\n')).join('\n');

function tagsOf(entity: DxfEntity | Outline): Tag[] {
  const number = (code: number, value: number): Tag => `${code} ${_reprFloat(value)}`;
  const point = (code: number, [x, y]: Point2) => [number(code, x), number(code + 10, y)];
  const up: Tag[] = ['210 0.0', '220 0.0', '230 1.0'];
  switch (entity.kind) {
    case 'LINE':
      return ['100 AcDbLine', ...point(10, entity.data.a), ...point(11, entity.data.b)];
    case 'LWPOLYLINE': {
      const { points, isClosed } = entity.data;
      const corners = points.flatMap((corner) => point(10, corner));
      return ['100 AcDbPolyline', `90 ${points.length}`, `70 ${Number(isClosed)}`, ...corners];
    }
    case 'CIRCLE':
    case 'ARC': {
      const { c, r } = entity.data;
      const circle: Tag[] = ['100 AcDbCircle', ...point(10, c), number(40, r)];
      if (entity.kind === 'CIRCLE') return circle;
      const { a0, a1 } = entity.data;
      return [...circle, '100 AcDbArc', number(50, a0), number(51, a1)];
    }
    case 'ELLIPSE': {
      const { c, major, ratio, t0, t1 } = entity.data;
      const range = [number(41, t0), number(42, t1)];
      return [
        '100 AcDbEllipse',
        ...point(10, c),
        ...point(11, major),
        ...up,
        number(40, ratio),
        ...range,
      ];
    }
    case 'SPLINE': {
      const { degree, knots, poles, weights } = entity.data;
      return [
        '100 AcDbSpline',
        ...up,
        `70 ${weights ? 12 : 8}`, // flat, and perhaps rational
        `71 ${degree}`,
        `72 ${knots.length}`,
        `73 ${poles.length}`,
        '74 0', // no points that it was drawn through
        '42 1e-10',
        '43 1e-10',
        ...knots.map((knot) => number(40, knot)),
        ...(weights ?? []).map((weight) => number(41, weight)),
        ...poles.flatMap((pole) => point(10, pole)),
      ];
    }
  }
}

/** Points whose box holds the entity. */
function boundsOf(entity: DxfEntity | Outline): readonly Point2[] {
  if (entity.kind === 'LINE') return [entity.data.a, entity.data.b];
  if (entity.kind === 'LWPOLYLINE') return entity.data.points;
  if (entity.kind === 'SPLINE') return entity.data.poles;
  if (entity.kind === 'ARC') return extremesOf(entity.data);
  const [x, y] = entity.data.c;
  const r = entity.kind === 'ELLIPSE' ? Math.hypot(...entity.data.major) : entity.data.r;
  return [
    [x - r, y - r],
    [x + r, y + r],
  ];
}

const lengthOf = ({ r, a0, a1 }: ArcData) => (r * _turned(a1 - a0, 360) * Math.PI) / 180;

/** The corners of the box around an arc alone: the circle of one that is nearly straight reaches metres beyond it. */
function extremesOf({ c: [x, y], r, a0, a1 }: ArcData): Point2[] {
  const sweep = _turned(a1 - a0, 360);
  const passed = [0, 90, 180, 270].filter((angle) => _turned(angle - a0, 360) < sweep);
  return [a0, a1, ...passed].map((degrees) => {
    const angle = (degrees * Math.PI) / 180;
    return [x + r * Math.cos(angle), y + r * Math.sin(angle)];
  });
}
