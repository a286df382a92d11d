/*
 * Checks the keywords that narrow a type, driven by a table that gives each keyword its types and,
 * where needed, a check of its value. A keyword is first held against the types of the node, and
 * its value is looked at only if one of them fits. Pairs of limits are compared afterwards,
 * straight from the schema and whatever the earlier checks reported. Numbers may be written as
 * JSON numbers or as decimal text, depending on the type, and the checks keep the two forms apart.
 */
import { getOwn, isPlainRecord } from '@zorlen/core';
import { compilePattern } from '../../patterns/index.ts';
import { compareDecimals, isDecimalText } from '../decimal-text.ts';
import { builtInTypesOf } from '../definitions.ts';
import { shown } from '../findings.ts';
import { hasNumericForm, numericTypes } from '../types.ts';
import type { SchemaNode } from './schema-node.ts';

/**
 * Without a `check` only the fit to the type is tested, as for `contains` and `has`.
 */
interface Constraint {
  readonly types: readonly string[];
  /** Reports a value that the keyword can't have. */
  check?(node: SchemaNode, keyword: string, value: unknown): void;
}

const bound: Constraint = { types: [...numericTypes.keys()], check: checkBound };
const text = { types: ['string'] };
const list = { types: ['array', 'set'] };
/**
 * A keyword that isn't listed here passes checkConstraints unnoticed, so a new constraint needs an
 * entry.
 */
const constraints: Readonly<Record<string, Constraint>> = {
  minimum: bound,
  maximum: bound,
  exclusiveMinimum: bound,
  exclusiveMaximum: bound,
  multipleOf: { ...bound, check: checkStep },
  minLength: { ...text, check: checkCount },
  maxLength: { ...text, check: checkCount },
  pattern: { ...text, check: checkPattern },
  format: { ...text, check: checkFormat },
  minItems: { ...list, check: checkCount },
  maxItems: { ...list, check: checkCount },
  uniqueItems: { ...list, check: checkUniqueItems },
  contains: list,
  minContains: { ...list, check: checkCount },
  maxContains: { ...list, check: checkCount },
  minProperties: { types: ['object'], check: checkCount },
  maxProperties: { types: ['object'], check: checkCount },
  minEntries: { types: ['map'], check: checkCount },
  maxEntries: { types: ['map'], check: checkCount },
  dependentRequired: { types: ['object'], check: checkDependencies },
  patternProperties: { types: ['object'], check: checkPatternKeys },
  patternKeys: { types: ['map'], check: checkPatternKeys },
  propertyNames: { types: ['object'], check: checkNameSchema },
  keyNames: { types: ['map'], check: checkNameSchema },
  has: { types: ['object', 'map'] },
};

/** The keywords that narrow a type: each is for certain types and takes certain values. */
export function checkConstraints(node: SchemaNode): void {
  const { schema, types, report } = node;
  for (const [keyword, value] of Object.entries(schema)) {
    // The keys come from the document, so only own members of the table may answer; a key such as
    // `toString` must not find what objects inherit.
    const constraint = getOwn(constraints, keyword);
    if (constraint === undefined) continue;
    // One fitting type of a union is enough: `['int32', 'string']` may have both `minimum` and
    // `maxLength`. With unknown types the value is checked all the same.
    if (types !== undefined && !constraint.types.some((type) => types.has(type))) {
      const message = `${keyword} is not for ${[...types].join(' or ')}`;
      report('SCHEMA_CONSTRAINT_INVALID_FOR_TYPE', message, keyword);
    } else {
      // The value is checked only when the keyword fits, so a misplaced keyword gives one finding
      // instead of two.
      constraint.check?.(node, keyword, value);
    }
  }
  checkLimits(node);
}

function checkBound({ types, report }: SchemaNode, keyword: string, value: unknown): void {
  // The bound needs the form of at least one numeric type: `1` is refused for a decimal, and `'1'`
  // for an int32. Other members of a union are skipped, and with unknown types any numeric form
  // will do.
  const isNumber = [...(types ?? numericTypes.keys())].some((name) => {
    const type = numericTypes.get(name);
    return type !== undefined && hasNumericForm(type, value);
  });
  if (isNumber) return;
  const message = `${shown(value)} is no number of the type`;
  report('SCHEMA_NUMBER_CONSTRAINT_INVALID', message, keyword);
}

function checkStep({ types, report }: SchemaNode, keyword: string, value: unknown): void {
  const isText = typeof value === 'string' && isDecimalText(value);
  // Text is compared as a decimal, which avoids rounding it to a double. `Number.isFinite` doesn't
  // convert its argument, so `true`, `null` and text that is no decimal fail here.
  const isPositive = isText
    ? compareDecimals(value, '0') > 0
    : Number.isFinite(value) && Number(value) > 0;
  // Text goes with types whose representation is decimal, so `'10'` is a step for an int64.
  const fitsType = [...(types ?? numericTypes.keys())].some(
    (name) => isText === (numericTypes.get(name)?.representation === 'decimal'),
  );
  if (isPositive && fitsType) return;
  const message = `${shown(value)} is no number of the type above 0`;
  report('SCHEMA_POSITIVE_NUMBER_CONSTRAINT_INVALID', message, keyword);
}

function checkCount({ report }: SchemaNode, keyword: string, value: unknown): void {
  // `Number.isInteger` is false for anything but a number, so `'5'` fails just as 1.5 and -1 do.
  if (Number.isInteger(value) && Number(value) >= 0) return;
  const message = `${shown(value)} is no whole number from 0`;
  report('SCHEMA_INTEGER_CONSTRAINT_INVALID', message, keyword);
}

function checkPattern({ report }: SchemaNode, keyword: string, value: unknown): void {
  if (typeof value !== 'string') {
    report('SCHEMA_PATTERN_NOT_STRING', 'pattern has to be text', keyword);
  } else if (compilePattern(value) === undefined) {
    report('SCHEMA_PATTERN_INVALID', `${shown(value)} is no regular expression`, keyword);
  }
}

function checkPatternKeys({ report }: SchemaNode, keyword: string, value: unknown): void {
  if (!isPlainRecord(value)) return; // reported with the other keywords that take objects
  for (const key of Object.keys(value)) {
    if (compilePattern(key) !== undefined) continue;
    // The key becomes the last part of the path, which leads to the pattern itself, as in
    // /patternProperties/[.
    report('SCHEMA_PATTERN_INVALID', `${shown(key)} is no regular expression`, keyword, key);
  }
}

function checkFormat({ report }: SchemaNode, keyword: string, value: unknown): void {
  if (typeof value === 'string') return;
  report('SCHEMA_KEYWORD_INVALID_TYPE', 'format has to be text', keyword);
}

function checkUniqueItems({ report }: SchemaNode, keyword: string, value: unknown): void {
  if (typeof value === 'boolean') return;
  report('SCHEMA_UNIQUE_ITEMS_NOT_BOOLEAN', 'uniqueItems is true or false', keyword);
}

function checkDependencies({ report }: SchemaNode, keyword: string, value: unknown): void {
  const isSound = isPlainRecord(value) && Object.values(value).every(isListOfNames);
  if (isSound) return;
  const message = 'dependentRequired holds a list of names for a name';
  report('SCHEMA_KEYWORD_INVALID_TYPE', message, keyword);
}

function isListOfNames(value: unknown): boolean {
  return Array.isArray(value) && value.every((name) => typeof name === 'string');
}

/**
 * Objects and maps have text for keys, so a schema for names must admit strings. If its types
 * can't be told, or it is no record, nothing is reported here.
 */
function checkNameSchema({ findType, report }: SchemaNode, keyword: string, value: unknown): void {
  const types = isPlainRecord(value) ? builtInTypesOf(findType, value) : undefined;
  if (types === undefined || types.has('string')) return;
  report('SCHEMA_KEYWORD_INVALID_TYPE', 'names are of type string', keyword);
}

/** Lower limits with the upper ones that they may not exceed. */
const limits: readonly (readonly [lower: readonly string[], upper: readonly string[]])[] = [
  [
    ['minimum', 'exclusiveMinimum'],
    ['maximum', 'exclusiveMaximum'],
  ],
  [['minLength'], ['maxLength']],
  [['minItems'], ['maxItems']],
  [['minContains'], ['maxContains']],
  [['minProperties'], ['maxProperties']],
  [['minEntries'], ['maxEntries']],
];

function checkLimits({ schema, report }: SchemaNode): void {
  for (const [lowerKeywords, upperKeywords] of limits) {
    for (const lower of lowerKeywords) {
      // Every lower limit meets every upper one, so `exclusiveMinimum: 2` with `maximum: 1` is
      // found too. The report stands at the lower keyword.
      for (const upper of upperKeywords) {
        if (!isAbove(getOwn(schema, lower), getOwn(schema, upper))) continue;
        report('SCHEMA_MIN_GREATER_THAN_MAX', `${lower} is above ${upper}`, lower);
      }
    }
  }
}

/**
 * A missing limit, or a number against text, can't be compared and counts as not above; equal
 * limits pass too. Decimal text needs its own comparison: as plain strings `'10.00'` would sort
 * before `'9.5'`, though it is the greater number.
 */
function isAbove(lower: unknown, upper: unknown): boolean {
  if (typeof lower === 'number' && typeof upper === 'number') return lower > upper;
  if (typeof lower !== 'string' || typeof upper !== 'string') return false;
  return isDecimalText(lower) && isDecimalText(upper) && compareDecimals(lower, upper) > 0;
}
