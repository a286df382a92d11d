import { getOwn, isArrayIndex, parsePointer } from '@zorlen/core';
import type { ParameterBinding, ParameterManifest } from '@zorlen/types';

type Bound = Pick<ParameterManifest, 'bindings'>;

/** The binding that governs a place in the values, or nothing. */
export function resolveParameterBinding(
  manifest: Bound,
  instancePointer: string,
): ParameterBinding | undefined {
  const key = resolveParameterBindingPointer(manifest, instancePointer);
  const binding = key === undefined ? undefined : getOwn(manifest.bindings, key);
  if (binding === undefined || key === instancePointer) return binding;
  return {
    ...binding,
    parameter: {
      value: `${binding.parameter.value}:${instancePointer}`,
      stability: 'revision-scoped',
    },
  };
}

/** The key of the binding that governs a place: the pointer itself, or the first template that matches it. */
export function resolveParameterBindingPointer(
  { bindings }: Bound,
  instancePointer: string,
): string | undefined {
  if (Object.hasOwn(bindings, instancePointer)) return instancePointer;
  const segments = parsePointer(instancePointer);
  // Only an array's index can stand for a "*".
  if (!segments?.some(isArrayIndex)) return undefined;
  return templatesOf(bindings).find((template) => isMatch(template, segments))?.key;
}

interface Template {
  readonly key: string;
  readonly segments: readonly string[];
}

const knownTemplates = new WeakMap<Bound['bindings'], readonly Template[]>();

function templatesOf(bindings: Bound['bindings']): readonly Template[] {
  const known = knownTemplates.get(bindings);
  if (known) return known;
  const templates = Object.keys(bindings)
    .filter((key) => key.includes('*'))
    .map((key) => ({ key, segments: parsePointer(key) ?? [] }));
  // A list may have thousands of items that ask, so a table that can't change any more is read once.
  if (Object.isFrozen(bindings)) knownTemplates.set(bindings, templates);
  return templates;
}

function isMatch(template: Template, segments: readonly string[]): boolean {
  return (
    template.segments.length === segments.length &&
    template.segments.every(
      (segment, index) =>
        segment === segments[index] || (segment === '*' && isArrayIndex(segments[index] ?? '')),
    )
  );
}
