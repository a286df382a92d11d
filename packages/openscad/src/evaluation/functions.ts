/*
 * Holds the functions that a model can call by name, in a table from the name to an
 * implementation. Each gets its argument values by place, and a call object for what goes beyond
 * them: warnings, named arguments, fonts, files and the chain of calls. Simple numeric functions
 * are wrapped by helpers that check the types first. An argument of the wrong kind mostly leads to
 * a warning and undefined, so that the model goes on.
 */
import {
  acosDegrees,
  asinDegrees,
  atan2Degrees,
  atanDegrees,
  cosDegrees,
  sinDegrees,
  tanDegrees,
} from '../geometry/degrees.ts';
import type { Point2 } from '../geometry/kernel.ts';
import { crossingInDxf, measureDxf, type DxfQuery } from '../imports/dxf-measures.ts';
import { findFont, readTextLayout, sizeOf, textParameters } from '../text/arguments.ts';
import type { FontBook } from '../text/font-book.ts';
import { measureFont, measureText } from '../text/measures.ts';
import { compare } from '../values/operators.ts';
import {
  charactersOf,
  formatValue,
  FunctionValue,
  isList,
  kindOf,
  NumberRange,
  ObjectValue,
  type Value,
} from '../values/values.ts';
import { randomNumbers } from './random.ts';
import { MOST_STEPS } from './run.ts';
import { callEntry, type Dynamics } from './scope.ts';
import { search } from './search.ts';

/**
 * What a function may use besides its values. The functions take members out by destructuring, so
 * an implementation must not rely on `this`.
 */
export interface FunctionCall {
  warn(message: string): void;
  /** An argument by its name, which few functions take. */
  named(name: string): Value;
  /** The arguments as parameters of these names take them. */
  fill(parameters: readonly string[]): Readonly<Record<string, Value>>;
  readonly fonts: FontBook;
  /** The bytes of a file that the model names. */
  readFile(path: string): Uint8Array | undefined;
  /**
   * The chain of special variables and module calls, innermost first, which `parentModule` walks.
   */
  readonly dynamics: Dynamics | undefined;
  /** A sequence of random numbers for this call. */
  chance(): () => number;
}

/** Functions of the language take their arguments by place alone. */
export type BuiltInFunction = (values: readonly Value[], call: FunctionCall) => Value;

/** The version of the language, as a date. Libraries ask for it before they use what an older one lacks. */
const languageVersion = [2025, 7, 18] as const;

/**
 * `round` works on the size and puts the sign back, so halves go away from zero: -2.5 becomes -3,
 * where `Math.round` alone gives -2.
 */
export const builtInFunctions: Readonly<Record<string, BuiltInFunction>> = {
  abs: ofNumber(Math.abs),
  sign: ofNumber(Math.sign),
  floor: ofNumber(Math.floor),
  ceil: ofNumber(Math.ceil),
  round: ofNumber((x) => Math.sign(x) * Math.round(Math.abs(x))),
  sqrt: ofNumber(Math.sqrt),
  exp: ofNumber(Math.exp),
  ln: ofNumber(Math.log),
  log: ofNumber(Math.log10),
  sin: ofNumber(sinDegrees),
  cos: ofNumber(cosDegrees),
  tan: ofNumber(tanDegrees),
  asin: ofNumber(asinDegrees),
  acos: ofNumber(acosDegrees),
  atan: ofNumber(atanDegrees),
  atan2: ofNumbers(atan2Degrees),
  pow: ofNumbers((base, exponent) => base ** exponent),
  // `order` is how a candidate compares with the best so far. The test is strict, so the first of
  // several equal values stays.
  min: (values, call) => extremeOf(values, call, (order) => order < 0),
  max: (values, call) => extremeOf(values, call, (order) => order > 0),
  norm([vector], { warn }) {
    // Not `Math.hypot`, whose last digit is another one: libraries count steps by rounding up what comes of it.
    if (isNumberList(vector)) return Math.sqrt(vector.reduce((sum, part) => sum + part * part, 0));
    return refuse(warn, 'takes a list of numbers', vector);
  },
  cross,
  rands: randomNumbers,
  lookup,

  len([value], { warn }) {
    if (isList(value)) return value.length;
    // Counting by `charactersOf` keeps the length in step with indexing, which uses the same
    // division into characters.
    if (typeof value === 'string') return charactersOf(value).length;
    return refuse(warn, 'takes a list or a text', value);
  },
  concat(values, { warn }) {
    // The length is added up beforehand, so a list that is too long is never built. `concat([1,
    // 2], 3, [[4]])` counts 2 + 1 + 1 = 4 and gives `[1, 2, 3, [4]]`: only one level is opened.
    const length = values.reduce<number>(
      (sum, value) => sum + (isList(value) ? value.length : 1),
      0,
    );
    if (length > MOST_STEPS) {
      warn(`A list of ${length} values is too long.`);
      return undefined;
    }
    return values.flatMap((value) => (isList(value) ? value : [value]));
  },
  search,
  str(values, { warn }) {
    const text = values.map(formatValue).join('');
    if (text.length <= MOST_STEPS) return text;
    warn(`A text of ${text.length} characters is too long.`);
    return undefined;
  },
  // Takes numbers, ranges and nested lists alike: `chr(65, [66, 67])` is "ABC". An unfit code adds
  // nothing and gives no warning.
  chr: (values) => values.flatMap(codesOf).map(characterOf).join(''),
  ord([text], { warn }) {
    // Reads a whole code point, even where the character fills two UTF-16 units. An empty text
    // gives undefined without a warning.
    if (typeof text === 'string') return text.codePointAt(0);
    return refuse(warn, 'takes a text', text);
  },

  is_undef: ([value]) => value === undefined,
  is_bool: ([value]) => typeof value === 'boolean',
  // NaN is no number to a model here, although `ofNumber` lets it through.
  is_num: ([value]) => typeof value === 'number' && !Number.isNaN(value),
  is_string: ([value]) => typeof value === 'string',
  is_list: ([value]) => isList(value),
  is_function: ([value]) => value instanceof FunctionValue,
  is_object: ([value]) => value instanceof ObjectValue,

  version: () => languageVersion,
  // Packs the date into one number that can be compared: 2025 * 10000 + 7 * 100 + 18 = 20250718.
  version_num: () => languageVersion[0] * 10_000 + languageVersion[1] * 100 + languageVersion[2],
  textmetrics: measureTextCall,
  fontmetrics(_values, { fill, fonts, warn }) {
    const request = { values: fill(['size', 'font']), warn };
    return measureFont(findFont(request, fonts), sizeOf(request));
  },
  dxf_dim: (values, call) => queryDxf(values, call, measureDxf),
  dxf_cross: (values, call) => queryDxf(values, call, crossingInDxf),
  // The default of 1 passes over the innermost module and names the one around it.
  parent_module: ([level = 1], call) => parentModule(level, call),
};

type Warn = FunctionCall['warn'];

/**
 * Its result is undefined, so a caller can warn and leave in one `return`.
 */
function refuse(warn: Warn, expected: string, value: Value): undefined {
  warn(`It ${expected}, not a value of the kind ${kindOf(value)}.`);
}

function ofNumber(operation: (value: number) => number): BuiltInFunction {
  return ([value], { warn }) =>
    typeof value === 'number' ? operation(value) : refuse(warn, 'takes a number', value);
}

function ofNumbers(operation: (first: number, second: number) => number): BuiltInFunction {
  return ([first, second], { warn }) => {
    if (typeof first !== 'number') return refuse(warn, 'takes numbers', first);
    if (typeof second !== 'number') return refuse(warn, 'takes numbers', second);
    return operation(first, second);
  };
}

function isNumberList(value: Value): value is readonly number[] {
  return isList(value) && value.every((item) => typeof item === 'number');
}

function extremeOf(
  values: readonly Value[],
  { warn }: FunctionCall,
  isBetter: (order: number) => boolean,
): Value {
  const [first] = values;
  // A single list with items may hold anything that `compare` can order, while separate arguments
  // must be numbers.
  if (values.length === 1 && isList(first) && first.length > 0) {
    // Each item is compared with the first one. The `!` below relies on this: items that compare
    // with the first are taken to compare with one another.
    const other = first.find((value) => compare(value, first[0]) === undefined);
    if (other !== undefined) return refuse(warn, 'takes values that can be compared', other);
    return first.reduce((best, value) => (isBetter(compare(value, best)!) ? value : best));
  }
  // A list that gets here is empty, so `max([])` is refused just as `max()` is. `max(3)` is 3.
  const candidates = values.length === 1 && isList(first) ? first : values;
  const other = candidates.find((value) => typeof value !== 'number');
  if (candidates.length === 0 || other !== undefined) return refuse(warn, 'takes numbers', other);
  return candidates.reduce((best, value) => (isBetter(compare(value, best)!) ? value : best));
}

function cross([left, right]: readonly Value[], { warn }: FunctionCall): Value {
  if (!isNumberList(left) || !isNumberList(right) || left.length !== right.length) {
    return refuse(warn, 'takes two vectors of one length', left);
  }
  const [a = 0, b = 0, c = 0] = left;
  const [x = 0, y = 0, z = 0] = right;
  // Two dimensions give a single number: `cross([1, 2], [3, 4])` is 1 * 4 - 2 * 3 = -2. Three give
  // a vector.
  if (left.length === 2) return a * y - b * x;
  if (left.length === 3) return [b * z - c * y, c * x - a * z, a * y - b * x];
  return refuse(warn, 'takes vectors of two or three numbers', left);
}

function isPair(value: Value): value is readonly [key: number, value: number] {
  return isNumberList(value) && value.length === 2;
}

/** Interpolates between the keys beside the one that is asked for. */
function lookup([key, table]: readonly Value[], { warn }: FunctionCall): Value {
  if (typeof key !== 'number') return refuse(warn, 'takes a number', key);
  // Rows that aren't pairs of numbers are dropped silently. Only a table without a single pair is
  // refused.
  const rows = isList(table) ? table.filter(isPair) : [];
  if (rows.length === 0) return refuse(warn, 'takes a list of pairs of numbers', table);
  // Finds the greatest key not above `key`, or the smallest not below it, so the table needs no
  // order. Among equal keys the lower search keeps the first row.
  const nearer = (isLower: boolean) =>
    rows
      .filter(([at]) => (isLower ? at <= key : at >= key))
      .reduce<readonly [number, number] | undefined>(
        (best, pair) => (best && isLower === best[0] >= pair[0] ? best : pair),
        undefined,
      );
  const low = nearer(true);
  const high = nearer(false);
  // Before the first key or behind the last there is a neighbour on one side only, and its value
  // is taken unchanged.
  if (!low || !high) return (low ?? high)![1];
  // A key that is met exactly ends here, which also avoids a division by zero below.
  if (low[0] === high[0]) return low[1];
  // For key 5 between `[4, 40]` and `[8, 60]` the share is 0.25, which gives 40 * 0.75 + 60 * 0.25
  // = 45.
  const share = (key - low[0]) / (high[0] - low[0]);
  return low[1] * (1 - share) + high[1] * share;
}

function codesOf(value: Value): readonly Value[] {
  if (isList(value)) return value.flatMap(codesOf);
  if (!(value instanceof NumberRange)) return [value];
  // The cap comes before the array is made, so a huge range can't fill the memory.
  const count = Math.min(value.length, 0x11_0000); // there are no more characters
  return Array.from({ length: count }, (_, index) => value.at(index));
}

function characterOf(code: Value): string {
  // The bounds are those `String.fromCodePoint` accepts, less 0; beyond them it would throw. A
  // fraction is cut: 65.9 is "A".
  const isCode = typeof code === 'number' && code >= 1 && code < 0x11_0000;
  return isCode ? String.fromCodePoint(Math.trunc(code)) : '';
}

function measureTextCall(_values: readonly Value[], { fill, fonts, warn }: FunctionCall): Value {
  const request = { values: fill(textParameters), warn };
  return measureText(findFont(request, fonts), readTextLayout(request));
}

/** `dxf_dim(file = …, layer = …, name = …, origin = …, scale = …)` */
function queryDxf(
  [first]: readonly Value[],
  { named, readFile, warn }: FunctionCall,
  query: (bytes: Uint8Array, query: DxfQuery) => number | Point2 | undefined,
): Value {
  const [layer, name] = [named('layer'), named('name')].map((value) =>
    typeof value === 'string' && value !== '' ? value : undefined,
  );
  const scale = named('scale') ?? 1;
  // The file may also be the first argument by place, unlike the layer, name and scale, which are
  // read by name alone.
  const bytes = readFile(formatValue(named('file') ?? first));
  const found = bytes && query(bytes, { layer, name });
  // A file that can't be read, a query without a result and a scale that isn't a number all end in
  // this one warning.
  if (found === undefined || typeof scale !== 'number') {
    warn('There is no such thing in the drawing.');
    return undefined;
  }
  return typeof found === 'number' ? found * scale : found.map((part) => part * scale);
}

/** The name of a module that is being called: 0 is the innermost one. */
function parentModule(level: Value, { warn, dynamics }: FunctionCall): Value {
  if (typeof level !== 'number') return refuse(warn, 'takes a number', level);
  let left = level;
  for (let entry = dynamics; entry !== undefined; entry = entry.outer) {
    if (entry.name !== callEntry) continue;
    // The value of a call entry is the module's name, as `compileModelCall` puts it there. With
    // calls of `c` inside `b` and level 1, `c` lowers `left` to 0 and `b` is returned. A negative
    // level gives the innermost name.
    if (left < 1) return entry.value;
    left -= 1;
  }
  warn('There are not so many modules around this place.');
  return undefined;
}
