/*
 * Holds the tables of built-in types and judges single values against the primitive ones. A value
 * enters through primitiveFault, which looks for its type among the numbers, then among the texts,
 * and treats the few others by name; the answer is a code with a message, or undefined. The set of
 * primitive type names is built from the same tables, so a type added to one of them is known to
 * the check of schemas as well.
 */
import type { NumericRepresentation } from '@zorlen/types';
import { isDecimalText, isIntegerText } from './decimal-text.ts';
import { shown, type StructureFinding } from './findings.ts';
import {
  isBinaryText,
  isDate,
  isDateTime,
  isDuration,
  isJsonPointer,
  isTime,
  isUriReference,
  isUuid,
} from './text-forms.ts';

export interface NumericType {
  /** "decimal" numbers are text in JSON too. */
  readonly representation: NumericRepresentation;
  /**
   * Goes together with `highest`: with one of them missing, no range is checked. For numbers
   * written as text it also tells whole numbers from decimals, and 0n marks the unsigned types.
   */
  readonly lowest?: number | bigint;
  readonly highest?: number | bigint;
}

/**
 * Bounds `float` on both sides of zero. Only the size is compared, so 0.1 passes although a float
 * can't hold it exactly.
 */
const MAX_FLOAT = 3.4028235e38;

/**
 * The range helpers are function declarations further down; being hoisted, they can be called
 * while this table is built.
 */
export const numericTypes: ReadonlyMap<string, NumericType> = new Map<string, NumericType>([
  ['number', { representation: 'binary64' }],
  ['double', { representation: 'binary64' }],
  ['float', { representation: 'binary64', lowest: -MAX_FLOAT, highest: MAX_FLOAT }],
  ['float8', { representation: 'binary64' }],
  ['integer', { representation: 'safe-integer' }],
  ['int8', { representation: 'safe-integer', ...signedRange(8) }],
  ['int16', { representation: 'safe-integer', ...signedRange(16) }],
  ['int32', { representation: 'safe-integer', ...signedRange(32) }],
  ['uint8', { representation: 'safe-integer', ...unsignedRange(8) }],
  ['uint16', { representation: 'safe-integer', ...unsignedRange(16) }],
  ['uint32', { representation: 'safe-integer', ...unsignedRange(32) }],
  ['int64', { representation: 'decimal', ...signedRange(64) }],
  ['int128', { representation: 'decimal', ...signedRange(128) }],
  ['uint64', { representation: 'decimal', ...unsignedRange(64) }],
  ['uint128', { representation: 'decimal', ...unsignedRange(128) }],
  ['decimal', { representation: 'decimal' }],
]);

/**
 * There is one more negative number than positive ones: 8 bits give -128 to 127. Bigints keep the
 * bounds of 64 and 128 bits exact, which doubles couldn't.
 */
function signedRange(bits: number): { lowest: bigint; highest: bigint } {
  const half = 2n ** BigInt(bits - 1);
  return { lowest: -half, highest: half - 1n };
}

/**
 * 8 bits give 0 to 255.
 */
function unsignedRange(bits: number): { lowest: bigint; highest: bigint } {
  return { lowest: 0n, highest: 2n ** BigInt(bits) - 1n };
}

interface TextType {
  /** What the type is called in the codes of its faults. */
  readonly word: string;
  hasForm(text: string): boolean;
}

/**
 * The word completes the codes: for `date`, a number gets INSTANCE_DATE_EXPECTED and the text
 * "2023-02-30" gets INSTANCE_DATE_FORMAT_INVALID.
 */
const textTypes = new Map<string, TextType>([
  ['date', { word: 'DATE', hasForm: isDate }],
  ['time', { word: 'TIME', hasForm: isTime }],
  ['datetime', { word: 'DATETIME', hasForm: isDateTime }],
  ['duration', { word: 'DURATION', hasForm: isDuration }],
  ['uuid', { word: 'UUID', hasForm: isUuid }],
  ['uri', { word: 'URI', hasForm: isUriReference }],
  ['jsonpointer', { word: 'JSONPOINTER', hasForm: isJsonPointer }],
]);

export const primitiveTypes: ReadonlySet<string> = new Set([
  'string',
  'boolean',
  'null',
  'binary',
  ...numericTypes.keys(),
  ...textTypes.keys(),
]);

export const compoundTypes: ReadonlySet<string> = new Set([
  'object',
  'array',
  'set',
  'map',
  'tuple',
  'choice',
  'any',
]);

type Fault = Pick<StructureFinding, 'code' | 'message'>;

/** Why a value is none of a primitive type, or nothing when it is one. */
export function primitiveFault(
  type: string,
  value: unknown,
  encoding = 'base64',
): Fault | undefined {
  const numeric = numericTypes.get(type);
  if (numeric !== undefined) return numericFault(type, numeric, value);
  const text = textTypes.get(type);
  if (text !== undefined) return textFault(type, text, value);
  // What is left is taken for `binary`, so callers have to pass a primitive type: the name of a
  // compound one would have its value judged as encoded bytes.
  switch (type) {
    case 'string':
      return typeof value === 'string' ? undefined : expected('STRING', 'text', value);
    case 'boolean':
      return typeof value === 'boolean' ? undefined : expected('BOOLEAN', 'true or false', value);
    case 'null':
      return value === null ? undefined : expected('NULL', 'null', value);
    default:
      return binaryFault(value, encoding);
  }
}

function numericFault(type: string, numeric: NumericType, value: unknown): Fault | undefined {
  // The form has to be settled before the range, because BigInt throws on text that is no whole
  // number.
  if (!hasNumericForm(numeric, value)) {
    if (numeric.representation === 'decimal') return expected('DECIMAL', `${type} text`, value);
    return numeric.representation === 'safe-integer'
      ? expected('INTEGER', 'a whole number', value)
      : expected('NUMBER', 'a number', value);
  }
  const { lowest, highest } = numeric;
  // `decimal` leaves here, so integerOf gets only text that has passed as a whole number.
  if (lowest === undefined || highest === undefined) return undefined;
  // JavaScript compares a number with a bigint by value, so 300 is found above the 255n of `uint8`
  // without a conversion.
  const number = typeof value === 'string' ? integerOf(value) : value;
  if (number >= lowest && number <= highest) return undefined;
  return {
    code: type === 'float' ? 'INSTANCE_NUMBER_EXPECTED' : 'INSTANCE_INT_RANGE_INVALID',
    message: `${shown(value)} is outside the range of ${type}`,
  };
}

/** Whether a value is written like numbers of this type; its range is not looked at. */
export function hasNumericForm(type: NumericType, value: unknown): value is number | string {
  // Number.isFinite and Number.isInteger don't convert their argument: the text "5" is no number
  // here, nor is NaN.
  if (type.representation === 'binary64') return Number.isFinite(value);
  if (type.representation === 'safe-integer') return Number.isInteger(value);
  if (typeof value !== 'string') return false;
  if (type.lowest === undefined) return isDecimalText(value);
  // A minus sign is a fault of form for unsigned types: "-5" as `uint64` gets
  // INSTANCE_DECIMAL_EXPECTED, not the code for the range.
  return isIntegerText(value) && !(type.lowest === 0n && value.startsWith('-'));
}

const MAX_INTEGER_CHARACTERS = 42; // more than any type has, and the text may have millions

function integerOf(text: string): bigint {
  // The cut spares converting huge text and keeps the verdict: the longest bound, the lowest
  // `int128`, has 40 characters with its sign, so whatever is still 42 long after the cut is out
  // of range. This holds for text without leading zeros.
  return BigInt(text.slice(0, MAX_INTEGER_CHARACTERS));
}

function textFault(type: string, { word, hasForm }: TextType, value: unknown): Fault | undefined {
  if (typeof value !== 'string') return expected(word, `${type} text`, value);
  if (hasForm(value)) return undefined;
  return { code: `INSTANCE_${word}_FORMAT_INVALID`, message: `${shown(value)} is no ${type}` };
}

function binaryFault(value: unknown, encoding: string): Fault | undefined {
  if (typeof value !== 'string') return expected('BINARY', `${encoding} text`, value);
  // An encoding that isn't in the table makes any text a fault.
  if (isBinaryText(value, encoding)) return undefined;
  return {
    code: 'INSTANCE_BINARY_ENCODING_INVALID',
    message: `${shown(value)} is no ${encoding} text`,
  };
}

function expected(word: string, wanted: string, value: unknown): Fault {
  return { code: `INSTANCE_${word}_EXPECTED`, message: `${shown(value)} is not ${wanted}` };
}
