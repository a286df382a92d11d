/*
 * Turns `const`, `enum` and the keywords for numbers and text into checks of single values. Each
 * builder reads its keyword once, prepares what it can, such as a key, a compiled pattern or a
 * set, and returns no check when the keyword is absent. Apart from `const` and `enum`, which judge
 * values of any kind, the checks let a value pass when the keyword isn't meant for its type.
 * Numbers may also be written as decimal text, which is compared as text and not converted to
 * binary64.
 */
import { getOwn, type PlainRecord } from '@zorlen/core';
import { compilePattern } from '../../patterns/index.ts';
import { compareDecimals, isDecimalMultiple, isDecimalText } from '../decimal-text.ts';
import { equalityKey } from '../equality.ts';
import { shown, shownChoices, type StructureFinding } from '../findings.ts';
import {
  isDate,
  isDateTime,
  isEmail,
  isHostname,
  isIpv4,
  isIpv6,
  isTime,
  isUri,
  isUriReference,
  isUuid,
} from '../text-forms.ts';
import { isMatch, keyOf, report, type ValueCheck } from './instance-run.ts';

type Code = StructureFinding['code'];

/** The checks of `const`, `enum`, and of the keywords for numbers and text. */
export function scalarChecks(schema: PlainRecord): ValueCheck[] {
  return [
    ...constantChecks(schema),
    ...boundChecks(schema),
    ...multipleChecks(schema),
    ...lengthChecks(schema),
    ...patternChecks(schema),
    ...formatChecks(schema),
  ];
}

function constantChecks(schema: PlainRecord): ValueCheck[] {
  const checks: ValueCheck[] = [];
  // The presence of the member decides, not its value, so a `const` of null is a constant like
  // others.
  if (Object.hasOwn(schema, 'const')) {
    // Values are compared by key, so lists and objects match by content and not by identity. The
    // schema's keys are made once, outside any run; the key of each judged value is charged to its
    // run by `keyOf`.
    const constant = equalityKey(schema['const']);
    checks.push((value, run) => {
      if (keyOf(value, run) === constant) return;
      report(run, 'INSTANCE_CONST_MISMATCH', `${shown(value)} is not ${shown(schema['const'])}`);
    });
  }
  const values = getOwn(schema, 'enum') as readonly unknown[] | undefined;
  if (values !== undefined) {
    // One lookup by key replaces a comparison with each choice, so a long `enum` costs no more per
    // value than a short one.
    const allowed = new Set(values.map(equalityKey));
    const list = shownChoices(values);
    checks.push((value, run) => {
      if (allowed.has(keyOf(value, run))) return;
      report(run, 'INSTANCE_ENUM_MISMATCH', `${shown(value)} is none of ${list}`);
    });
  }
  return checks;
}

interface Bound {
  readonly keyword: string;
  readonly code: Code;
  /** Takes the order of the value and the bound: negative when the value is the smaller one. */
  holds(order: number): boolean;
  readonly fault: string;
}

/**
 * The entries differ in how they treat order 0, where value and bound are equal: 5 passes a
 * `minimum` of 5 but not an `exclusiveMinimum` of 5.
 */
const bounds: readonly Bound[] = [
  {
    keyword: 'minimum',
    code: 'INSTANCE_NUMBER_MINIMUM',
    holds: (order) => order >= 0,
    fault: 'below the minimum',
  },
  {
    keyword: 'maximum',
    code: 'INSTANCE_NUMBER_MAXIMUM',
    holds: (order) => order <= 0,
    fault: 'above the maximum',
  },
  {
    keyword: 'exclusiveMinimum',
    code: 'INSTANCE_NUMBER_EXCLUSIVE_MINIMUM',
    holds: (order) => order > 0,
    fault: 'not above',
  },
  {
    keyword: 'exclusiveMaximum',
    code: 'INSTANCE_NUMBER_EXCLUSIVE_MAXIMUM',
    holds: (order) => order < 0,
    fault: 'not below',
  },
];

function boundChecks(schema: PlainRecord): ValueCheck[] {
  // A schema may have several bounds. Each has a check of its own, so a value can be reported for
  // more than one.
  return bounds
    .filter(({ keyword }) => Object.hasOwn(schema, keyword))
    .map(({ keyword, code, holds, fault }) => {
      const limit = schema[keyword];
      return (value, run) => {
        const order = orderOf(value, limit);
        // No order means that the bound doesn't apply, which is no fault.
        if (order === undefined || holds(order)) return;
        report(run, code, `${shown(value)} is ${fault} ${shown(limit)}`);
      };
    });
}

/** Numbers are compared with numbers and text with text; anything else the bound isn't meant for. */
function orderOf(value: unknown, limit: unknown): number | undefined {
  // 3 against a bound of 5 gives -1. NaN gives NaN, for which `holds` is false with each bound, so
  // it is reported.
  if (typeof value === 'number' && typeof limit === 'number') return Math.sign(value - limit);
  if (typeof value !== 'string' || typeof limit !== 'string') return undefined;
  // Text that isn't a decimal number has no order, and so passes.
  return isDecimalText(value) ? compareDecimals(value, limit) : undefined;
}

function multipleChecks(schema: PlainRecord): ValueCheck[] {
  const step = getOwn(schema, 'multipleOf');
  if (step === undefined) return [];
  return [
    (value, run) => {
      if (isMultiple(value, step)) return;
      report(
        run,
        'INSTANCE_NUMBER_MULTIPLE_OF',
        `${shown(value)} is not a multiple of ${String(step)}`,
      );
    },
  ];
}

function isMultiple(value: unknown, step: unknown): boolean {
  // Numbers are divided in binary64 and need a tolerance; decimal text is judged without that
  // division.
  if (typeof value === 'number' && typeof step === 'number') return isNearlyWhole(value / step);
  if (typeof value !== 'string' || typeof step !== 'string') return true;
  // Mixed kinds and text that is no decimal number count as multiples, since they aren't this
  // keyword's concern.
  return !isDecimalText(value) || isDecimalMultiple(value, step);
}

/** 0.3 / 0.1 is 2.9999999999999996: what binary64 loses in a quotient is no fault of the value. */
function isNearlyWhole(quotient: number): boolean {
  // Rounding errors grow with the quotient, so the tolerance does too; below 1 it stays at 8
  // epsilons, about 1.8e-15. For 0.3 / 0.1 the distance to 3 is about 4.4e-16 and the tolerance
  // about 5.3e-15, so it passes. 7 / 2 is 0.5 away from a whole number and fails.
  const tolerance = 8 * Number.EPSILON * Math.max(1, Math.abs(quotient));
  return Math.abs(quotient - Math.round(quotient)) <= tolerance;
}

function lengthChecks(schema: PlainRecord): ValueCheck[] {
  const least = getOwn(schema, 'minLength') as number | undefined;
  const most = getOwn(schema, 'maxLength') as number | undefined;
  if (least === undefined && most === undefined) return [];
  return [
    (value, run) => {
      if (typeof value !== 'string') return;
      const length = charactersIn(value);
      if (least !== undefined && length < least) {
        const message = `${shown(value)} has fewer than ${least} characters`;
        report(run, 'INSTANCE_STRING_MIN_LENGTH', message);
      }
      if (most !== undefined && length > most) {
        const message = `${shown(value)} has more than ${most} characters`;
        report(run, 'INSTANCE_STRING_MAX_LENGTH', message);
      }
    },
  ];
}

/**
 * The letter a followed by an emoji made of one pair has `length` 3 and one match, which gives 2.
 * A surrogate without its partner still counts as one.
 */
function charactersIn(text: string): number {
  // Pairs of surrogates are one character, of which `length` counts two.
  return text.length - (text.match(/[\ud800-\udbff][\udc00-\udfff]/g)?.length ?? 0);
}

function patternChecks(schema: PlainRecord): ValueCheck[] {
  const source = getOwn(schema, 'pattern');
  const pattern = typeof source === 'string' ? compilePattern(source) : undefined;
  // A pattern that can't be compiled gives no check.
  if (pattern === undefined) return [];
  return [
    (value, run) => {
      // A text that takes too long to judge counts as matching here, so it gets the refusal from
      // `isMatch` and not a mismatch on top of it.
      if (typeof value !== 'string' || isMatch(pattern, value, run)) return;
      const message = `${shown(value)} does not match ${shown(source)}`;
      report(run, 'INSTANCE_STRING_PATTERN_MISMATCH', message);
    },
  ];
}

interface TextFormat {
  /** What the format is called in the code of its fault. */
  readonly word: string;
  hasForm(text: string): boolean;
}

/** Formats without a published code are accepted like unknown ones. */
const formats = new Map<unknown, TextFormat>([
  ['email', { word: 'EMAIL', hasForm: isEmail }],
  ['ipv4', { word: 'IPV4', hasForm: isIpv4 }],
  ['ipv6', { word: 'IPV6', hasForm: isIpv6 }],
  ['hostname', { word: 'HOSTNAME', hasForm: isHostname }],
  ['uri', { word: 'URI', hasForm: isUri }],
  ['uri-reference', { word: 'URI_REFERENCE', hasForm: isUriReference }],
  ['date', { word: 'DATE', hasForm: isDate }],
  ['time', { word: 'TIME', hasForm: isTime }],
  ['date-time', { word: 'DATETIME', hasForm: isDateTime }],
  ['uuid', { word: 'UUID', hasForm: isUuid }],
]);

function formatChecks(schema: PlainRecord): ValueCheck[] {
  const name = getOwn(schema, 'format');
  // An absent `format` looks up undefined, which isn't in the map, and so ends like an unknown
  // name.
  const format = formats.get(name);
  if (format === undefined) return [];
  return [
    (value, run) => {
      if (typeof value !== 'string' || format.hasForm(value)) return;
      // The word differs from the keyword's value where that has hyphens or small letters:
      // `date-time` gives INSTANCE_FORMAT_DATETIME_INVALID.
      const code: Code = `INSTANCE_FORMAT_${format.word}_INVALID`;
      report(run, code, `${shown(value)} has not the format ${String(name)}`);
    },
  ];
}
