import { _repr } from '../../values/text.ts';
import type { Point } from '@zorlen/nurbs-kernel';

/*
 * A drawing is a row of pairs: a number that tells what is meant, and a value, each on a line of its own. An entity
 * begins with a pair of number 0, which names its kind.
 */

export type Pair = readonly [code: number, value: string];

/** Handles, owners and markers of classes: half of a drawing, and nobody here asks for them. */
const UNUSED_CODES: ReadonlySet<number> = new Set([5, 100, 330]);

/**
 * Large drawings have millions of lines, so only those that are needed become texts. Where `onWrongCode` doesn't throw, the
 * pair is left out.
 */
export function _pairs(given: string, onWrongCode = refuseCode): Pair[] {
  const text = /\r(?!\n)/.test(given) ? given.replaceAll(/\r\n?/g, '\n') : given;
  const pairs: Pair[] = [];
  let line = 1;
  for (let at = 0; ; line += 2) {
    const codeEnd = text.indexOf('\n', at);
    if (codeEnd < 0 || codeEnd + 1 === text.length) return pairs; // no value follows
    const next = text.indexOf('\n', codeEnd + 1);
    const valueEnd = next < 0 ? text.length : next;
    const code = codeIn(text, at, codeEnd);
    if (Number.isNaN(code)) onWrongCode(text.slice(at, codeEnd).trim(), line);
    else if (code !== null && !UNUSED_CODES.has(code)) {
      pairs.push([code, text.slice(...withoutBlanks(text, codeEnd + 1, valueEnd))]);
    }
    if (next < 0) return pairs;
    at = next + 1;
  }
}

const ZERO = 48;
const BLANK = 32;

/** The number on a line, or null on an empty one. */
function codeIn(text: string, start: number, end: number): number | null {
  const [from, to] = withoutBlanks(text, start, end);
  if (from === to) return null;
  let code = 0;
  for (let at = from; at < to; at += 1) {
    const digit = text.charCodeAt(at) - ZERO;
    if (!(digit >= 0 && digit <= 9)) return unusualCode(text.slice(from, to));
    code = code * 10 + digit;
  }
  return code;
}

function unusualCode(given: string): number {
  const word = given.trim(); // the file may begin with a mark of its encoding
  return /^[+-]?\d+$/.test(word) ? Number(word) : Number.NaN;
}

function refuseCode(word: string, line: number): void {
  const shown = _repr(word.slice(0, 40));
  throw new RangeError(`not a DXF file (line ${line}: ${shown} is not a group code)`);
}

function withoutBlanks(text: string, start: number, end: number): [from: number, to: number] {
  let [from, to] = [start, end];
  while (from < to && text.charCodeAt(from) <= BLANK) from += 1;
  while (to > from && text.charCodeAt(to - 1) <= BLANK) to -= 1;
  return [from, to];
}

/** The pairs of each section, by its name in upper case. */
export function _sections(pairs: readonly Pair[]): Map<string, readonly Pair[]> {
  const sections = new Map<string, readonly Pair[]>();
  const isAt = (at: number, word: string) => pairs[at]![0] === 0 && pairs[at]![1] === word;
  for (let at = 0; at < pairs.length; at += 1) {
    const name = pairs[at + 1];
    if (!isAt(at, 'SECTION') || name?.[0] !== 2) continue;
    const start = at + 2;
    for (at = start; at < pairs.length && !isAt(at, 'ENDSEC');) at += 1;
    sections.set(name[1].toUpperCase(), pairs.slice(start, at));
  }
  // Some programs write nothing but the entities.
  if (sections.size === 0 && pairs[0]?.[0] === 0) sections.set('ENTITIES', pairs);
  return sections;
}

export class _Entity {
  readonly kind: string;
  readonly tags: Pair[] = [];
  /** The corners of a polyline of the old kind. */
  readonly children: _Entity[] = [];

  constructor(kind: string) {
    this.kind = kind;
  }

  get(code: number): string | undefined {
    return this.tags.find(([own]) => own === code)?.[1];
  }

  num(code: number, fallback = 0): number {
    const value = this.get(code);
    return value === undefined ? fallback : _number(value);
  }

  integer(code: number, fallback = 0): number {
    return Math.trunc(this.num(code, fallback));
  }

  point(code: number, [x, y, z]: Point = [0, 0, 0]): Point {
    return [this.num(code, x), this.num(code + 10, y), this.num(code + 20, z)];
  }

  get layer(): string {
    return _unescapedName(this.get(8) ?? '0');
  }

  get extrusion(): Point {
    return this.point(210, [0, 0, 1]);
  }
}

/** What has no end is no place to draw to, so it is refused too. */
export function _number(value: string): number {
  const number = value === '' ? Number.NaN : Number(value);
  if (Number.isFinite(number)) return number;
  throw new RangeError(`not a DXF file (${_repr(value.slice(0, 40))} is not a number)`);
}

export function _entities(pairs: readonly Pair[]): _Entity[] {
  const entities: _Entity[] = [];
  let last: _Entity | null = null;
  let polyline: _Entity | null = null;
  for (const pair of pairs) {
    if (pair[0] !== 0) {
      last?.tags.push(pair);
      continue;
    }
    last = new _Entity(pair[1].toUpperCase());
    if (polyline && last.kind === 'VERTEX') {
      polyline.children.push(last);
    } else if (polyline && last.kind === 'SEQEND') {
      polyline = null;
    } else {
      entities.push(last);
      if (last.kind === 'POLYLINE') polyline = last;
    }
  }
  return entities;
}

/** Before 2007, drawings had codes for what isn't in their code page. */
export function _unescapedName(name: string): string {
  return name.replaceAll(/\\U\+([0-9a-f]{4})/gi, (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
}

export interface Block {
  readonly base: Point;
  readonly body: readonly _Entity[];
}

/** Drawings that others place, by their names in upper case. */
export function _blocks(entities: readonly _Entity[]): Map<string, Block> {
  const blocks = new Map<string, Block>();
  let start: number | null = null;
  for (const [at, { kind }] of entities.entries()) {
    if (kind === 'BLOCK') start = at;
    if (kind !== 'ENDBLK' || start === null) continue;
    const block = entities[start]!;
    const body = entities.slice(start + 1, at);
    blocks.set((block.get(2) ?? '').toUpperCase(), {
      body,
      get base() {
        return block.point(10); // a wrong number there matters only where the block is placed
      },
    });
    start = null;
  }
  return blocks;
}
