/*
 * Turns the text of a STEP file into a table of instances and gives the helpers that read values
 * out of it. The text loses its comments first, then a reader walks from one "#12=" to the next
 * and builds nested lists of values. References stay numbers in a Ref until StepText looks them
 * up, so an instance may refer to a later one. The helpers at the end throw where a value has the
 * wrong shape, and callers can catch that to skip damaged parts.
 */
import { quotedText } from '@zorlen/core/quoted-text';

/** A name between dots, such as .MILLI. or .T. */
export class Enum {
  readonly name: string;
  constructor(name: string) {
    this.name = name;
  }
}

/** The number of another instance. */
export class Ref {
  readonly id: number;
  constructor(id: number) {
    this.id = id;
  }
}

/** Values that are told with their type, such as PARAMETER_VALUE(0.5). */
export class Typed {
  /**
   * Stays in the letters of the file, unlike the types of instances, which are put in upper case.
   */
  readonly keyword: string;
  readonly values: readonly Value[];
  constructor(keyword: string, values: readonly Value[]) {
    this.keyword = keyword;
    this.values = values;
  }
}

/** Null is a value that was left out, "*" one that follows from others. */
export type Value = number | string | null | Enum | Ref | Typed | readonly Value[];

/** The instances of a STEP file by their numbers, in the order of the file. */
export class StepText {
  /** A complex instance has the name of its most telling part, and no values here. */
  readonly entities = new Map<number, readonly [type: string, values: readonly Value[]]>();
  /**
   * The parts of each complex instance by their upper-case names. The same number also stands in
   * entities, with an empty list of values.
   */
  readonly complex = new Map<number, ReadonlyMap<string, readonly Value[]>>();
  /**
   * Empty if the file declares none.
   */
  readonly schema: string;
  /**
   * Filled by the first call of ofType from what entities holds then. Instances that are added
   * later would not be found, so the file has to be read completely before.
   */
  readonly #byType = new Map<string, number[]>();

  constructor(schema: string) {
    this.schema = schema;
  }

  /**
   * Takes a plain number or a string of digits as well as a Ref, since integerOf reads it.
   */
  get(ref: Value): readonly [type: string, values: readonly Value[]] {
    const id = integerOf(ref);
    const entity = this.entities.get(id);
    if (!entity) throw new RangeError(`the STEP file has no entity #${id}`);
    return entity;
  }

  typeOf(ref: Value): string {
    return this.get(ref)[0];
  }

  /** Numbers of the instances of these types. */
  ofType(...names: readonly string[]): number[] {
    if (this.#byType.size === 0) {
      for (const [id, [type]] of this.entities) {
        this.#byType.getOrInsertComputed(type, () => []).push(id);
      }
    }
    const found = names.flatMap((name) => this.#byType.get(name) ?? []);
    // The numbers of one type are already in the order of the file. Those of several are grouped
    // by type, so they are picked anew from all: with #1=A and #2=B, asking for B and A gives 1,
    // 2. This also drops repeated ones.
    if (names.length < 2) return found;
    const wanted = new Set(found);
    return [...this.entities.keys()].filter((id) => wanted.has(id));
  }
}

/**
 * The first of these that an instance has gives it its name, so their order matters.
 */
const TELLING = [
  'B_SPLINE_SURFACE_WITH_KNOTS',
  'B_SPLINE_CURVE_WITH_KNOTS',
  'BEZIER_CURVE',
  'BEZIER_SURFACE',
  'UNIFORM_CURVE',
  'UNIFORM_SURFACE',
  'QUASI_UNIFORM_CURVE',
  'QUASI_UNIFORM_SURFACE',
  'GEOMETRIC_REPRESENTATION_CONTEXT',
  'LENGTH_UNIT',
  'PLANE_ANGLE_UNIT',
  'SOLID_ANGLE_UNIT',
  'REPRESENTATION_RELATIONSHIP_WITH_TRANSFORMATION',
];

/** Files are written in ASCII, but some programs write names as UTF-8, and old ones as Latin 1. */
export function decodeStep(bytes: Uint8Array): string {
  try {
    // Without "fatal", bytes that aren't UTF-8 would silently become replacement characters, and
    // the other decoder would never get its turn.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('latin1').decode(bytes);
  }
}

/** Reads the text of a file in one pass. A file that is cut off in the middle of an instance is refused. */
export function parseStep(source: string): StepText {
  const text = withoutComments(source);
  const schema = /FILE_SCHEMA\s*\(\s*\(\s*'([^']*)'/.exec(text)?.[1] ?? '';
  const start = text.indexOf('DATA;');
  if (start === -1) throw new RangeError('not a STEP file (no DATA section)');
  const file = new StepText(schema);
  const reader = new Reader(text, start + 'DATA;'.length);
  // The search passes over whatever lies between instances. References within lists aren't taken
  // for heads, as no equals sign follows them.
  for (let id = reader.nextHead(); id !== null; id = reader.nextHead()) {
    const entity = reader.isOpening() ? complexEntity(file, id, reader) : simpleEntity(reader);
    // Without a keyword after the equals sign there is nothing to keep, and the search goes on
    // from there.
    if (!entity) continue;
    file.entities.delete(id); // a later instance of the same number takes its own place
    file.entities.set(id, entity);
    reader.skipPast(';');
  }
  return file;
}

/** Names may hold what looks like the start of a comment. */
export function withoutComments(text: string): string {
  if (!text.includes('/*')) return text;
  return text.replaceAll(/'[^']*'|\/\*[^]*?\*\//g, (found) => (found[0] === "'" ? found : ''));
}

function simpleEntity(reader: Reader): readonly [string, readonly Value[]] | null {
  const type = reader.keyword();
  return type === null ? null : [type.toUpperCase(), reader.list()];
}

/**
 * Stores the parts in the file itself, but leaves the entry in entities to parseStep.
 */
function complexEntity(file: StepText, id: number, reader: Reader): readonly [string, []] {
  const parts = new Map<string, readonly Value[]>();
  reader.enter();
  while (!reader.isClosing()) {
    const name = reader.keyword();
    if (name === null) throw new RangeError(`bad complex entity #${id}`);
    parts.set(name.toUpperCase(), reader.list());
  }
  // Setting a number that is already there would keep its old place in the map.
  file.complex.delete(id);
  file.complex.set(id, parts);
  const telling = TELLING.find((name) => parts.has(name));
  // Sorted names make the type independent of the order of the parts: B()A() becomes
  // "COMPLEX:A+B".
  return [`COMPLEX:${telling ?? [...parts.keys()].toSorted().join('+')}`, []];
}

/**
 * This pattern searches onwards from a place, while the sticky ones below match only right there.
 */
const HEAD = /#(\d+)\s*=\s*/g;
const KEYWORD = /[A-Za-z_!][A-Za-z0-9_]*/y;
const BLANKS = /\s*/y;
const SEPARATORS = /[\s,]*/y;
/**
 * Separators before a token are skipped without being checked. A keyword takes its opening bracket
 * along, so a bracket found alone begins a plain list.
 */
const TOKEN =
  /[\s,]*(?:#(\d+)|'((?:[^']|'')*)'|([+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?)|\.([A-Za-z0-9_]+)\.|([A-Za-z_!][A-Za-z0-9_]*)\s*\(|([()$*])|"([0-9A-Fa-f]*)")/y;

/** Reads tokens at a place in the text, without ever copying the rest of it. */
class Reader {
  readonly #text: string;
  #at: number;

  constructor(text: string, at: number) {
    this.#text = text;
    this.#at = at;
  }

  nextHead(): number | null {
    const found = this.#match(HEAD);
    return found && Number(found[1]);
  }

  isOpening(): boolean {
    return this.#text[this.#at] === '(';
  }

  enter(): void {
    this.#at += 1;
  }

  /**
   * Steps over the bracket if it is there. At the end of the text it throws, which is how a
   * complex instance that is cut off gets refused.
   */
  isClosing(): boolean {
    this.#skipBlanks();
    if (this.#text[this.#at] !== ')') return false;
    this.#at += 1;
    return true;
  }

  keyword(): string | null {
    const found = this.#match(KEYWORD);
    if (found) this.#skipBlanks();
    return found && found[0];
  }

  skipPast(mark: string): void {
    const found = this.#text.indexOf(mark, this.#at);
    // Without the mark the reader goes to the end, where no further head is found.
    this.#at = found === -1 ? this.#text.length : found + mark.length;
  }

  /** The values up to the bracket that closes the one here. */
  list(): readonly Value[] {
    // Skips the opening bracket unchecked, so the reader has to stand on it. Nesting is kept in a
    // list of its own instead of in recursive calls. In "(1,T(2))", the bracket after T sets [1]
    // aside, the first closing one adds Typed T with [2] to it, and the second finds nothing open
    // and returns.
    this.#at += 1;
    let values: Value[] = [];
    const open: { readonly around: Value[]; readonly keyword: string | undefined }[] = [];
    for (;;) {
      const token = this.#match(TOKEN);
      if (!token) throw this.#syntaxError();
      const [, ref, string, number, name, keyword, mark, binary] = token;
      if (number !== undefined) values.push(Number(number));
      else if (ref !== undefined) values.push(new Ref(Number(ref)));
      else if (string !== undefined) values.push(decode(string));
      else if (name !== undefined) values.push(new Enum(name));
      else if (binary !== undefined) values.push(binary);
      else if (mark === '$') values.push(null);
      else if (mark === '*') values.push('*');
      else if (mark === ')') {
        const outer = open.pop();
        if (!outer) return values;
        outer.around.push(outer.keyword === undefined ? values : new Typed(outer.keyword, values));
        values = outer.around;
      } else {
        open.push({ around: values, keyword });
        values = [];
      }
    }
  }

  #syntaxError(): Error {
    // Skipping separators first tells a text that ends here from one with a wrong token.
    this.#match(SEPARATORS);
    const from = this.#at;
    if (from >= this.#text.length) return new RangeError('unterminated parameter list');
    const near = this.#text.slice(from, from + 40);
    return new RangeError(`STEP syntax error near: ${quotedText(near)}`);
  }

  #skipBlanks(): void {
    this.#match(BLANKS);
    if (this.#at >= this.#text.length) throw new RangeError('string index out of range');
  }

  #match(pattern: RegExp): RegExpExecArray | null {
    // The patterns are shared by all readers and remember a place of their own, so it is set
    // before each use. The reader itself moves only on a match.
    pattern.lastIndex = this.#at;
    const found = pattern.exec(this.#text);
    if (found) this.#at = pattern.lastIndex;
    return found;
  }
}

function decode(literal: string): string {
  // Some programs break long names into lines. Line ends don't count in names.
  const text = literal.replaceAll("''", "'").replaceAll(/[\r\n]/g, '');
  if (!text.includes('\\')) return text;
  // Cuts digits into groups, so "00E900E8" with width 4 gives 0xE9 and 0xE8. An incomplete group
  // at the end is dropped.
  const codes = (digits: string, width: number) =>
    digits.match(new RegExp(`.{${width}}`, 'g'))?.map((code) => Number.parseInt(code, 16)) ?? [];
  // Codes after X2 are UTF-16 units, so two of them can form one letter. Those after X4 are whole
  // code points, and too large ones are replaced because String.fromCodePoint would throw.
  return text
    .replaceAll(/\\X2\\([0-9A-F]*)\\X0\\/gi, (_, digits: string) =>
      String.fromCharCode(...codes(digits, 4)),
    )
    .replaceAll(/\\X4\\([0-9A-F]*)\\X0\\/gi, (_, digits: string) =>
      codes(digits, 8)
        .map((code) => (code > 0x10ffff ? '\ufffd' : String.fromCodePoint(code)))
        .join(''),
    )
    .replaceAll(/\\X\\([0-9A-F]{2})/gi, (_, digits: string) =>
      String.fromCharCode(Number.parseInt(digits, 16)),
    )
    .replaceAll('\\\\', '\\');
}

/** A whole number, or the number of an instance. */
export function integerOf(value: Value | undefined): number {
  if (value instanceof Ref) return value.id;
  if (typeof value === 'number') {
    if (Number.isNaN(value)) throw new RangeError('cannot convert float NaN to integer');
    if (!Number.isFinite(value)) throw new RangeError('cannot convert float infinity to integer');
    // Cuts towards zero: -2.7 becomes -2.
    return Math.trunc(value);
  }
  if (typeof value === 'string') {
    const digits = value.trim();
    if (/^[+-]?\d+(?:_\d+)*$/.test(digits)) return Number(digits.replaceAll('_', ''));
    throw new RangeError(`invalid literal for int() with base 10: ${quotedText(value)}`);
  }
  throw new TypeError(
    `int() argument must be a string, a bytes-like object or a real number, not '${typeWord(value)}'`,
  );
}

/**
 * Like integerOf, but keeps fractions. An empty string is refused explicitly, as Number would make
 * it 0.
 */
export function realOf(value: Value | undefined): number {
  if (typeof value === 'number') return value;
  if (value instanceof Ref) return value.id;
  if (typeof value === 'string') {
    const number = Number(value.trim().replaceAll(/(?<=\d)_(?=\d)/g, ''));
    if (value.trim() !== '' && !Number.isNaN(number)) return number;
    throw new RangeError(`could not convert string to float: ${quotedText(value)}`);
  }
  throw new TypeError(
    `float() argument must be a string or a real number, not '${typeWord(value)}'`,
  );
}

/**
 * Strings can be indexed like lists and give one character. The index counts from 0, and one equal
 * to the length already throws.
 */
export function itemAt(list: Value | undefined, index: number): Value {
  if (typeof list === 'string') {
    if (index < list.length) return list[index]!;
    throw new RangeError('string index out of range');
  }
  if (!Array.isArray(list)) {
    throw new TypeError(`'${typeWord(list)}' object is not subscriptable`);
  }
  if (index >= list.length) throw new RangeError('list index out of range');
  return list[index] as Value;
}

/** The values of a list, which others aren't. */
export function itemsOf(value: Value): readonly Value[] {
  if (Array.isArray(value)) return value;
  throw new TypeError(`'${typeWord(value)}' object is not iterable`);
}

/**
 * Numbers don't remember how they were written, so 2.0 is an "int" here too.
 */
function typeWord(value: Value | undefined): string {
  if (value === null || value === undefined) return 'NoneType';
  if (typeof value === 'number') return Number.isInteger(value) ? 'int' : 'float';
  if (typeof value === 'string') return 'str';
  return Array.isArray(value) ? 'list' : value.constructor.name;
}
