import { shapeLine, type ShapedLetter } from '@zorlen/core/fonts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _warn } from '../kernel/warnings.ts';
import { type AlignOptions, _align } from '../sketches/alignment.ts';
import { _unionDisjoint } from '../sketches/booleans.ts';
import { build } from '../sketches/loop-plan.ts';
import {
  overlappingBoxes,
  type Point2,
  pointInPolygon,
  polygonsCross,
} from '../sketches/polygons.ts';
import { Sketch } from '../bodies/sketch.ts';
import { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { _alignment, Align, type AlignSetting } from '../values/align.ts';
import { _finite, _isPositive } from '../values/checks.ts';
import { _linkedNumbers } from '../values/linked-numbers.ts';
import { Plane } from '../values/plane.ts';
import { _formatG, _repr, _reprValue, _typeName } from '../values/text.ts';
import { Font, type FontSource, loadFont } from './font.ts';
import { _curves, _glyph, type Glyph } from './glyphs.ts';

export interface TextOptions extends AlignOptions {
  /** A font that was loaded, or the file's bytes. Without it, Open Sans. */
  font?: Font | FontSource | null;
  /** Millimetres between letters, in addition to what the font tells. */
  letterSpacing?: number;
  /** The way from one line to the next, as a multiple of the size. */
  lineSpacing?: number;
  /** Whether pairs such as "AV" move together as the font tells. */
  kerning?: boolean;
  /** What a single line of text runs along, in the XY plane: from its start, or aligned on it. */
  path?: Edge | Wire | null;
}

declareOptions<TextOptions>('Text', 2, [
  'font',
  'align',
  'letterSpacing',
  'lineSpacing',
  'kerning',
  'path',
]);

/**
 * Writing as a region of the XY plane, to be extruded or cut. `size` is the height of capital letters. It is aligned by
 * the font's measures, so that the letters of several texts stand in line.
 */
export function Text(text: string, size = 10, options?: TextOptions | null): Sketch {
  _opts('Text', options, arguments.length);
  if (typeof text !== 'string') {
    throw new TypeError(`Text: the text must be a string, not a ${_typeName(text)}`);
  }
  if (!_isPositive(size)) {
    throw new RangeError(`Text: the size must be positive, got ${_reprValue(size)}`);
  }
  const {
    font: source,
    letterSpacing = 0,
    lineSpacing = 1.75,
    kerning = true,
    path,
  } = options ?? {};
  _finite('Text', { letterSpacing, lineSpacing });
  const [ax, ay] = _alignments(_align(options));
  const font = source instanceof Font ? source : loadFont(source);
  // Accents that are letters of their own would stand beside theirs. The variation selector of an emoji would be a box.
  const composed = text.normalize('NFC').replaceAll(/\p{Variation_Selector}/gu, '');
  warnOfMissing(font, composed);

  return scope(() => {
    const scale = size / font.capHeight;
    const lines = composed.split(/\r\n|\r|\n/);
    const laidLines = lines.map((line) => _layout(font, line, scale, letterSpacing, kerning));
    const placed =
      path === undefined || path === null
        ? _straight(font, laidLines, size, lineSpacing, ax, ay)
        : _alongPath(font, laidLines, path, size, ax, ay);
    return _sketch(font, placed, scale);
  });
}

/** The alignment of each axis. */
type Alignments = readonly [x: Align | null, y: Align | null];

function _alignments(align: AlignSetting | undefined): Alignments {
  const isShared = align === null || align === undefined || typeof align === 'string';
  const values = isShared ? [align, align] : [...align];
  if (values.length === 0 || values.length > 3) {
    throw new RangeError('Text: align takes one value or one per axis (x, y)');
  }
  const [x, y = isShared ? null : Align.CENTER] = values;
  const known = (value: Align | null | undefined) => (value ? _alignment(value) : null);
  return [known(x), known(y)];
}

const USE_ANOTHER = "put a font that has them into the project, and pass { font: 'file.ttf' }";

/** They choose how letters stand, and have no looks. */
const controls = /[\p{Bidi_Control}\p{Join_Control}]/gu;

function warnOfMissing(font: Font, text: string): void {
  const missing = [...new Set(text.replaceAll(controls, ''))].filter(
    (character) => !/\s/u.test(character) && font.glyphIndex(character) === 0,
  );
  if (missing.length === 0) return;
  const name = font.name ?? 'the font';
  _warn(`Text: ${name} lacks ${missing.map(_repr).join(', ')}; ${USE_ANOTHER}`);
}

/** A letter with its marks, in units of the font. */
interface Letter extends ShapedLetter {
  /** Without the kerning that `advance` has. */
  readonly width: number;
  /** How far kerning moves the letter itself. */
  shift: number;
}

export interface LaidLine {
  /** With their places in millimetres from the start of the line. */
  readonly letters: readonly (readonly [letter: Letter, x: number])[];
  readonly width: number;
}

export function _layout(
  font: Font,
  line: string,
  scale: number,
  letterSpacing: number,
  kerning: boolean,
): LaidLine {
  const shaped = shapeLine(line, font, { kerning });
  const letters =
    shaped?.map((letter) => ({ ...letter, width: letter.advance, shift: 0 })) ??
    lettersSideBySide(font, line.replaceAll(controls, ''), kerning);
  let width = 0;
  const laid = letters.map((letter, at) => {
    const x = width + letter.shift * scale;
    width += letter.advance * scale + (at + 1 < letters.length ? letterSpacing : 0);
    return [letter, x] as const;
  });
  return { letters: laid, width };
}

function lettersSideBySide(font: Font, line: string, kerning: boolean): Letter[] {
  const letters = Array.from(line, (character) => {
    const index = glyphOf(font, character);
    const width = font.advance(index);
    return { glyphs: [{ index, x: 0, y: 0 }], width, advance: width, shift: 0 };
  });
  const pairs = kerning ? letters.length - 1 : 0;
  for (let at = 0; at < pairs; at += 1) {
    const [left, right] = [letters[at]!, letters[at + 1]!];
    const pair = font.kerning(left.glyphs[0]!.index, right.glyphs[0]!.index);
    left.advance += pair.advance1;
    left.shift += pair.placement1;
    right.advance += pair.advance2;
    right.shift += pair.placement2;
  }
  return letters;
}

/** Tabs and rare spaces are as wide as a plain one in fonts that lack them. */
function glyphOf(font: Font, character: string): number {
  const glyph = font.glyphIndex(character);
  return glyph === 0 && /\s/u.test(character) ? font.glyphIndex(' ') : glyph;
}

/** The matrix, in rows, turns a glyph, and then the offset in millimetres moves it. */
export interface PlacedGlyph {
  readonly glyph: number;
  readonly matrix: readonly [number, number, number, number];
  readonly offset: Point2;
}

export function _straight(
  font: Font,
  laidLines: readonly LaidLine[],
  size: number,
  lineSpacing: number,
  ax: Align | null,
  ay: Align | null,
): PlacedGlyph[] {
  const bottom = -(laidLines.length - 1) * lineSpacing * size;
  const dy = { min: -bottom, center: -(size + bottom) / 2, max: -size, none: 0 }[ay ?? 'none'];
  const scale = size / font.capHeight;
  return laidLines.flatMap(({ letters, width }, row) => {
    const dx = ax === Align.CENTER ? -width / 2 : ax === Align.MAX ? -width : 0;
    const y = -row * lineSpacing * size + dy;
    return letters.flatMap(([{ glyphs }, start]) =>
      glyphs.map(({ index, x, y: up }) => ({
        glyph: index,
        matrix: [1, 0, 0, 1],
        offset: [start + dx + x * scale, y + up * scale],
      })),
    );
  });
}

/** Each letter stands on the path at its middle, turned as the path runs there. */
export function _alongPath(
  font: Font,
  laidLines: readonly LaidLine[],
  path: Edge | Wire,
  size: number,
  ax: Align | null,
  ay: Align | null,
): PlacedGlyph[] {
  if (laidLines.length !== 1) {
    throw new RangeError('Text: a text along a path has one line; leave out the line breaks');
  }
  if (!(path instanceof Edge || path instanceof Wire)) {
    throw new TypeError(`Text: path must be an Edge or a Wire, not ${_typeName(path)}`);
  }
  const { min, max, diagonal } = path.bbox();
  if (Math.max(Math.abs(min.z), Math.abs(max.z)) > 1e-9 * Math.max(1, diagonal)) {
    throw new RangeError(
      'Text: the path must lie in the XY plane; draw it there and place the text with .on()',
    );
  }
  const [{ letters, width }] = laidLines as [LaidLine];
  const { length } = path;
  if (width > length * 1.000000001) {
    throw new RangeError(
      `Text: the text is ${_formatG(width)} mm long but the path only ${_formatG(length)} mm; use a smaller size or a longer path`,
    );
  }
  const room = length - width;
  const start = ax === Align.CENTER ? room / 2 : ax === Align.MAX ? room : 0;
  const lift = ay === Align.CENTER ? -size / 2 : ay === Align.MAX ? -size : 0;
  const scale = size / font.capHeight;
  return letters.flatMap(([letter, x]) => {
    const half = (letter.width * size) / font.capHeight / 2;
    const fraction = Math.min(Math.max(start + x + half, 0), length) / length;
    const [point, tangent] = [path.pointAt(fraction), path.tangentAt(fraction)];
    const norm = Math.hypot(tangent.x, tangent.y);
    const [tx, ty] = [tangent.x / norm, tangent.y / norm];
    return letter.glyphs.map((glyph): PlacedGlyph => {
      const [back, up] = [half - glyph.x * scale, lift + glyph.y * scale];
      return {
        glyph: glyph.index,
        matrix: [tx, -ty, ty, tx],
        offset: [point.x - back * tx - up * ty, point.y - back * ty + up * tx],
      };
    });
  });
}

interface DrawnGlyph extends PlacedGlyph {
  readonly shape: Glyph;
  /** Points along the contours, in millimetres. */
  readonly polygons: readonly (readonly Point2[])[];
}

/** Glyphs that overlap, as joined letters do, become one region; the others need no Boolean. */
export function _sketch(font: Font, placed: readonly PlacedGlyph[], scale: number): Sketch {
  const drawn = placed.flatMap((placement): DrawnGlyph[] => {
    const shape = _glyph(font, placement.glyph);
    if (!shape) return [];
    const place = placer(placement, scale);
    const polygons = shape.loops.map((loop) => shape.polygons[loop]!.map(place));
    return [{ ...placement, shape, polygons }];
  });
  if (drawn.length === 0) {
    const lacks = placed.some(({ glyph }) => glyph === 0);
    const reason = lacks
      ? `${font.name ?? 'the font'} has none of these characters; ${USE_ANOTHER}`
      : 'the text has no visible characters';
    throw new ModelingError(`Text: nothing to draw (${reason})`);
  }
  // Each letter is built once, and its copies share the solid that is made of it.
  const built = new Map<number, Sketch>();
  const sketchOf = ({ glyph, shape, matrix: [x, , y], offset }: DrawnGlyph) => {
    const original = built.get(glyph) ?? buildGlyph(shape, scale);
    built.set(glyph, original);
    const copy = original.moved(new Plane([...offset, 0], [x, y, 0]).location);
    return Sketch._wrap(copy._h, { plane: Plane.XY });
  };
  const groups = overlappingGroups(drawn).map((group) => {
    const [first, ...others] = group.map(sketchOf);
    return others.length > 0 ? first!.fuse(others) : first!;
  });
  return _unionDisjoint(groups, Plane.XY, 'Text');
}

/** Leads points of a glyph from font units to their place in millimetres. */
const placer =
  ({ matrix: [xx, xy, yx, yy], offset: [dx, dy] }: PlacedGlyph, scale: number) =>
  ([x, y]: Point2): Point2 => [dx + scale * (xx * x + xy * y), dy + scale * (yx * x + yy * y)];

function buildGlyph({ plan, pieces }: Glyph, scale: number): Sketch {
  const hint = "the font's outlines for this glyph could not be built";
  return build(plan, (loop) => _curves(pieces[loop]!, scale), Plane.XY, 'Text', hint);
}

/** Each group holds glyphs that overlap others of it, in the order of the text. */
function overlappingGroups(drawn: readonly DrawnGlyph[]): DrawnGlyph[][] {
  const boxes = drawn.map(({ polygons }) => boxOf(polygons));
  const pairs = overlappingBoxes(
    boxes.map(([lo]) => lo),
    boxes.map(([, hi]) => hi),
  );
  const overlapping = pairs.filter(([a, b]) => _overlap(drawn[a]!.polygons, drawn[b]!.polygons));
  return _linkedNumbers(drawn.length, overlapping).map((group) => group.map((at) => drawn[at]!));
}

function boxOf(polygons: readonly (readonly Point2[])[]): readonly [lo: Point2, hi: Point2] {
  const points = polygons.flat();
  const extreme = (axis: 0 | 1, pick: typeof Math.min) =>
    points.reduce((value, point) => pick(value, point[axis]), points[0]![axis]);
  return [
    [extreme(0, Math.min), extreme(1, Math.min)],
    [extreme(0, Math.max), extreme(1, Math.max)],
  ];
}

/** Whether two glyphs cross or touch, or one lies within the other. */
function _overlap(a: readonly (readonly Point2[])[], b: readonly (readonly Point2[])[]): boolean {
  return a.some((one) =>
    b.some(
      (other) =>
        polygonsCross(one, other) ||
        pointInPolygon([one[0]!], other)[0] ||
        pointInPolygon([other[0]!], one)[0],
    ),
  );
}
