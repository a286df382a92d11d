import { formatPointer, getOwn, isEqual, type JsonObject, type JsonValue } from '@zorlen/core';
import type { ParameterBinding, ParameterManifest } from '@zorlen/types';
import type { ParameterFacts } from '../contracts/operation-facts.ts';
import { fits } from './json-budget.ts';

/** Characters of JSON text. More is data rather than something that a person has set. */
const mostCharacters = 65_536;

/** How a model's parameters are used: how many, and of what kind, but neither names nor values. */
export async function parameterFactsOf(
  manifest: Pick<ParameterManifest, 'legacyProjection' | 'defaults' | 'bindings'>,
  values: JsonObject,
): Promise<ParameterFacts> {
  const { properties = {} } = manifest.legacyProjection as { readonly properties?: JsonObject };
  const declared = Object.keys(properties).length;
  if (!fits(values, { left: mostCharacters })) return { declared, modified: 0, truncated: true };

  const given = Object.entries(values);
  const known = given.filter(([name]) => Object.hasOwn(properties, name));
  const modified = known.filter(
    ([name, value]) => !isEqual(value, getOwn(manifest.defaults, name)),
  );
  const { resolveParameterBinding } = await import('@zorlen/parameters');
  const bindings = modified
    .flatMap(([name, value]) => leafPointers(value, [name]))
    .map((pointer) => resolveParameterBinding(manifest, pointer));
  return {
    declared,
    modified: modified.length,
    unknown: given.length - known.length,
    features: features.filter((feature) => bindings.some((binding) => binding?.[feature])),
  };
}

/** What a changed number can mean physically. */
const features = [
  'unit',
  'quantityKind',
  'space',
  'reference',
] as const satisfies readonly (keyof ParameterBinding)[];

function leafPointers(value: JsonValue, path: readonly string[]): readonly string[] {
  if (typeof value !== 'object' || value === null) return [formatPointer(path)];
  return Object.entries(value).flatMap(([key, member]) => leafPointers(member, [...path, key]));
}
