/*
 * Checks what one schema node says of units and symbols, and settles on a single UCUM code for it.
 * The symbols come first, then the unit keywords: their form, the node's type, the lookup of the
 * unit symbol, and last the admission of the code. The first finding ends the work through
 * `refuse`, which doesn't return, so a node never gets a second one.
 */
import { escapeSegment, isPlainRecord, type JsonValue, type PlainRecord } from '@zorlen/core';
import { typesOf } from '@zorlen/json-schema';
import { admitUnit } from '@zorlen/units';
import { refuse } from './admission-error.ts';
import { isNumericType } from './semantic-binding.ts';
import { ucumCodeOfSymbol } from './unit-symbols.ts';

export interface SchemaUnit {
  /** The node's UCUM code; without one, the node declares no unit. */
  readonly code?: string;
  /** Whether the code was looked up for the node's `unit` symbol. */
  readonly derived: boolean;
}

/** Checks the unit keywords of one schema node and tells its unit. */
export function validateUnit(node: PlainRecord, resource: string, pointer: string): SchemaUnit {
  validateSymbols(node, resource, pointer);
  const { unit, ucumUnit } = node;
  if (unit === undefined && ucumUnit === undefined) return { derived: false };
  // Callers write `return fail(...)` because TypeScript narrows `unit` and `ucumUnit` after a
  // return, but not after a bare call of a constant without a declared type. An empty keyword
  // points at the node itself.
  const fail = (message: string, keyword: string, actual?: JsonValue): never =>
    refuse('INVALID_ANNOTATION', message, {
      resource,
      pointer: pointer + keyword,
      ...(actual !== undefined && { actual }),
    });

  if (unit !== undefined && (typeof unit !== 'string' || unit === '')) {
    return fail('unit must be a non-empty BIPM symbol string', '/unit');
  }
  if (ucumUnit !== undefined && typeof ucumUnit !== 'string') {
    return fail('ucumUnit must be a string', '/ucumUnit');
  }
  const types = typesOf(node);
  // `every` is true of an empty list, hence the check of the length.
  if (types.length === 0 || !types.every((type) => type === 'null' || isNumericType(type))) {
    return fail('unit annotations require a numeric or nullable numeric type', '');
  }
  const mapped = unit === undefined ? undefined : ucumCodeOfSymbol(unit);
  if (unit !== undefined && mapped === undefined) {
    return fail('unit symbol has no reviewed UCUM mapping', '/unit', unit);
  }
  // The codes are compared as text: "°C" maps to "Cel", so "Cel" beside it agrees and "K" is
  // refused.
  if (mapped !== undefined && ucumUnit !== undefined && ucumUnit !== mapped) {
    refuse('METADATA_CONFLICT', 'unit and ucumUnit declarations disagree', {
      resource,
      pointer,
      expected: mapped,
      actual: ucumUnit,
    });
  }
  // At least one of the two is set by now, so the last fallback just satisfies the type.
  const code = ucumUnit ?? mapped ?? '';
  const admission = admitUnit(code);
  if (admission.status !== 'success') {
    return fail(admission.diagnostic.message, '/ucumUnit', code);
  }
  return { code, derived: ucumUnit === undefined };
}

export function validateSymbols(node: PlainRecord, resource: string, pointer: string): void {
  const { symbol, symbols } = node;
  const fail = (message: string, keyword: string): never =>
    refuse('INVALID_ANNOTATION', message, { resource, pointer: pointer + keyword });
  if (symbol !== undefined && (typeof symbol !== 'string' || symbol === '')) {
    fail('symbol must be a non-empty string', '/symbol');
  }
  if (symbols === undefined) return;
  if (!isPlainRecord(symbols)) return fail('symbols must be an object', '/symbols');
  for (const [purpose, text] of Object.entries(symbols)) {
    if (isSymbolPurpose(purpose) && typeof text === 'string' && text !== '') continue;
    const message = 'symbols entries require default or lang:BCP47 string values';
    fail(message, `/symbols/${escapeSegment(purpose)}`);
  }
}

function isSymbolPurpose(purpose: string): boolean {
  if (purpose === 'default') return true;
  if (!purpose.startsWith('lang:')) return false;
  try {
    // A malformed tag throws a RangeError, which counts as a no. Only the form is judged:
    // "lang:de-DE" passes, and so does a well-formed tag that stands for no language.
    return Intl.getCanonicalLocales(purpose.slice('lang:'.length)).length === 1;
  } catch {
    return false; // no language tag
  }
}
