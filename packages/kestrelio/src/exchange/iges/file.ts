import { _repr } from '../../values/text.ts';

/** What stands in a field: nothing, a number, or a text. */
export type Value = number | string | null;

/** An entry of the file's directory with its parameters. Entities are called by their DE number. */
export interface Entity {
  readonly type: number;
  readonly form: number;
  readonly de: number;
  /** The parameters after the type. */
  readonly params: readonly Value[];
  /** The DE number of its transformation matrix, or 0. */
  readonly transform: number;
  /** A number from the table of colours, minus the DE number of a definition, or 0. */
  readonly color: number;
  /** Four numbers of two digits: blanked, subordinate, use, hierarchy. */
  readonly status: string;
  readonly label: string;
}

export interface IgesFile {
  readonly start: string;
  /** The global parameters by the numbers that the standard gives them, from 1. */
  readonly globals: ReadonlyMap<number, Value>;
  readonly entities: ReadonlyMap<number, Entity>;
}

/** Whether others need it: 0 where it stands for itself. */
export const subordinateOf = ({ status }: Entity): number => Number(status.slice(2, 4));

/** What it is for: 0 for geometry, 1 for annotation, 2 for a definition. */
export const useOf = ({ status }: Entity): number => Number(status.slice(4, 6));

/** Takes the text of an IGES file apart. */
export function parse(text: string): IgesFile {
  const { S, G, D, P } = _lines(text);
  const globals = _globals(G.map((line) => line.slice(0, 72)).join(''));
  const [delimiter, end] = [String(globals.get(1)), String(globals.get(2))];
  const data = new Map<number, string[]>();
  for (const line of P) {
    data.getOrInsertComputed(integerAt(line, 65, 72), () => []).push(line.slice(0, 64));
  }
  const entities = new Map<number, Entity>();
  for (let at = 0; at + 1 < D.length; at += 2) {
    const [first, second] = [D[at]!, D[at + 1]!];
    const de = first.slice(73, 80).trim() === '' ? at + 1 : integerAt(first, 74, 80);
    const parameters = data.get(de);
    entities.set(de, {
      type: integerAt(first, 1, 8),
      form: integerAt(second, 33, 40),
      de,
      params: parameters ? _fields(parameters.join(''), delimiter, end).slice(1) : [],
      transform: integerAt(first, 49, 56),
      color: integerAt(second, 17, 24),
      status: first.slice(64, 72).replaceAll(' ', '0'),
      label: second.slice(56, 64).trim(),
    });
  }
  const start = S.map((line) => line.slice(0, 72))
    .join('')
    .trimEnd();
  return { start, globals, entities };
}

/** The whole number in the columns from one to another, counted from 1. What is no number counts as 0. */
function integerAt(line: string, from: number, to: number): number {
  const value = Number(line.slice(from - 1, to));
  return Number.isInteger(value) ? value : 0;
}

type Section = 'S' | 'G' | 'D' | 'P' | 'T';

const LETTER_COLUMN = 72; // from 0

/** The lines of each section, 80 characters each. */
export function _lines(text: string): Readonly<Record<Section, readonly string[]>> {
  const sections: Record<Section, string[]> = { S: [], G: [], D: [], P: [], T: [] };
  for (const [at, raw] of text.split(/\r\n|\r|\n/).entries()) {
    const line = raw.replace(/\u001A+$/, '');
    if (line.trim() === '') continue;
    const full = /^[SGDPTCB]$/i.test(line.charAt(LETTER_COLUMN)) ? line : withColumns(line);
    if (!full) {
      throw new RangeError(`not an IGES file (line ${at + 1} has no section letter in column 73)`);
    }
    const letter = full.charAt(LETTER_COLUMN).toUpperCase();
    if (letter === 'C' || letter === 'B') {
      throw new RangeError(
        'IGES: this is a binary or compressed IGES file, which is not read; save it as ASCII IGES',
      );
    }
    sections[letter as Section].push(full.padEnd(80));
  }
  if (sections.D.length === 0 || sections.G.length === 0) {
    throw new RangeError('not an IGES file (it has no global or directory section)');
  }
  return sections;
}

/** A line that lost blanks, with its letter and its numbers back in their columns. */
function withColumns(line: string): string | null {
  const [, before, letter, number] = /^(.*)([SGDPTCB])( *\d{1,7} *)$/i.exec(line) ?? [];
  if (before === undefined || before.length > LETTER_COLUMN) return null;
  const section = letter!.toUpperCase();
  return before72(before, section) + section + number!.trim().padStart(7);
}

function before72(before: string, section: string): string {
  // Parameter lines name their entity in the last columns.
  const [, data, entity] = (section === 'P' && /^(.*?) *(\d{1,7})$/.exec(before)) || [];
  const isMoved = data !== undefined && before.length < LETTER_COLUMN && data.length <= 64;
  return isMoved ? data.padEnd(64) + entity!.padStart(8) : before.padEnd(LETTER_COLUMN);
}

export function _globals(text: string): ReadonlyMap<number, Value> {
  const delimiters = [',', ';'];
  let at = 0;
  let isOver = false;
  for (const index of [0, 1]) {
    const [found, character] = /^ *1[Hh]([^])/.exec(text.slice(at, at + 80)) ?? [];
    if (found) {
      delimiters[index] = character!;
      at += found.length;
    }
    while (text[at] === ' ') at += 1;
    isOver = at >= text.length || text[at] === delimiters[1];
    if (isOver) break;
    at += 1;
  }
  const [delimiter, end] = delimiters as [string, string];
  const rest = isOver ? [] : _fields(text.slice(at), delimiter, end);
  return new Map([delimiter, end, ...rest].map((value, index) => [index + 1, value]));
}

/** The values up to the delimiter that ends the record. */
export function _fields(text: string, delimiter: string, end: string): Value[] {
  const values: Value[] = [];
  const string = / *(\d+)[Hh]/y;
  let at = 0;
  for (;;) {
    string.lastIndex = at;
    const found = string.exec(text);
    if (found) {
      const from = string.lastIndex;
      at = from + Number(found[1]);
      values.push(text.slice(from, at));
      while (text[at] === ' ') at += 1;
    } else {
      const from = at;
      while (at < text.length && text[at] !== delimiter && text[at] !== end) at += 1;
      values.push(_number(text.slice(from, at)));
    }
    if (at >= text.length || text[at] === end) return values;
    at += 1;
  }
}

const NUMBER = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:[EeDd][+-]?\d+)?$/;

export function _number(field: string): number | null {
  const token = field.trim();
  if (token === '') return null;
  if (!NUMBER.test(token)) throw new RangeError(`IGES: ${_repr(token)} is not a number`);
  return Number(token.replace(/d/i, 'E'));
}
