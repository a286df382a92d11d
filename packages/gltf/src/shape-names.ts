import { claimUnique, type UsedNames } from './used-names.ts';

/** Where a name came from: the user, a kernel, code for its own use, or an outside engine or importer. */
export type NameSource = 'authored' | 'generated' | 'internal' | 'external-generated';

/**
 * The name of the shape at this place: its own when that is usable, else a generated one. Only authors
 * may call a shape what kernels once generated.
 */
export function resolveShapeName(shape: {
  index: number;
  name?: string | undefined;
  source: NameSource;
}): string {
  return usableShapeName(shape.name, shape.source !== 'authored') ?? formatShapeName(shape.index);
}

/**
 * Gives the name, or its first free numbered form when it is taken, and records it as used. `given` gets to know what each name
 * became.
 */
export function uniqueShapeName(
  name: string,
  usedNames: UsedNames,
  given?: Map<string, string[]>,
): string {
  const unique = claimUnique(name, usedNames, ' ');
  given?.getOrInsertComputed(name, () => []).push(unique);
  return unique;
}

/** The name of a shape that has none of its own. People count from 1. */
export function formatShapeName(index: number): string {
  return `Shape ${index + 1}`;
}

/** Whether kernels generated names of this form before `formatShapeName` did. */
export function isLegacyGeneratedShapeName(name: string): boolean {
  return /^shape_\d+$/i.test(name);
}

export function usableShapeName(
  name: string | undefined,
  rewriteLegacy: boolean,
): string | undefined {
  const usable = normalizeGeometryName(name);
  if (usable === undefined) return undefined;
  return rewriteLegacy && isLegacyGeneratedShapeName(usable) ? undefined : usable;
}

/** The name in one line without surrounding space, or nothing when no text is left. */
export function normalizeGeometryName(name: string | undefined): string | undefined {
  const text = name?.replace(/[\s\p{Cc}]+/gu, ' ').trim();
  return text === '' ? undefined : text;
}
