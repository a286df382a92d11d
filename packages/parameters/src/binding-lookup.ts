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

/** The key of that binding: the pointer itself, or the first template that matches it. */
export function resolveParameterBindingPointer(
  { bindings }: Bound,
  instancePointer: string,
): string | undefined {
  if (Object.hasOwn(bindings, instancePointer)) return instancePointer;
  const segments = parsePointer(instancePointer);
  // Only an array's index can stand for a "*".
  if (!segments?.some(isArrayIndex)) return undefined;
  return Object.keys(bindings).find((key) => matchesTemplate(key, segments));
}

function matchesTemplate(template: string, segments: readonly string[]): boolean {
  const expected = parsePointer(template);
  return (
    expected?.length === segments.length &&
    expected.every(
      (segment, index) =>
        segment === segments[index] || (segment === '*' && isArrayIndex(segments[index] ?? '')),
    )
  );
}
