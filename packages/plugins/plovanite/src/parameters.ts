import { isPlainRecord, type JsonObject } from '@zorlen/core';
import type { EngineTessellation } from './tessellation.ts';

/**
 * What the engine sets its variables to, as literals of the language. A model's own resolution goes first. Parameters
 * that are as the source has them at first are left to the source: there, an included file may have the last word.
 */
export function renderParameters(
  parameters: JsonObject,
  { segments, angularTolerance, linearTolerance }: Partial<EngineTessellation>,
  initial: JsonObject = {},
): Map<string, string> {
  const values = literalsOf(parameters);
  const resolution = { $fn: segments, $fa: angularTolerance, $fs: linearTolerance };
  for (const [name, value] of Object.entries(resolution)) {
    if (value !== undefined && !values.has(name)) values.set(name, toOpenScadLiteral(value));
  }
  for (const [name, value] of literalsOf(initial)) {
    if (values.get(name) === value) values.delete(name);
  }
  return values;
}

function literalsOf(parameters: JsonObject): Map<string, string> {
  const values = Object.entries(flattenParameters(parameters));
  return new Map(values.map(([name, value]) => [name, toOpenScadLiteral(value)]));
}

/** The members of a group are variables like all others: only people see them apart. */
function flattenParameters(parameters: JsonObject): Record<string, unknown> {
  const groups = Object.values(parameters).filter(isPlainRecord);
  const ungrouped = Object.entries(parameters).filter(([, value]) => !isPlainRecord(value));
  return Object.assign({}, ...groups, Object.fromEntries(ungrouped)) as Record<string, unknown>;
}

export function toOpenScadLiteral(value: unknown): string {
  if (value === undefined || value === null) return 'undef';
  if (typeof value === 'string' || Array.isArray(value)) return JSON.stringify(value);
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  throw new TypeError(`Unsupported OpenSCAD parameter value type: ${typeof value}`);
}
