import { isPlainRecord, type PlainRecord } from '@zorlen/core';

/** The names that a conditional target may match, such as "import" and "default". */
export type Conditions = ReadonlySet<string>;

/**
 * The target that an "exports" or "imports" map gives for a key, or nothing. An exact key decides alone;
 * among patterns the longest text before the "*" wins.
 */
export function resolveMapped(
  map: PlainRecord,
  key: string,
  conditions: Conditions,
): string | undefined {
  if (Object.hasOwn(map, key) && !key.includes('*')) {
    return resolveTarget(map[key], undefined, conditions);
  }
  let best: PatternFit | undefined;
  for (const pattern of Object.keys(map)) {
    const fit = fitPattern(pattern, key);
    if (fit && (!best || isMoreSpecific(fit, best))) best = fit;
  }
  return best && resolveTarget(map[best.pattern], best.match, conditions);
}

interface PatternFit {
  readonly pattern: string;
  readonly prefixLength: number;
  /** What the "*" stands for: one character or more, slashes included. */
  readonly match: string;
}

function fitPattern(pattern: string, key: string): PatternFit | undefined {
  const [prefix, suffix, ...further] = pattern.split('*');
  if (prefix === undefined || suffix === undefined || further.length > 0) return undefined;
  if (key.length < pattern.length || !key.startsWith(prefix) || !key.endsWith(suffix)) {
    return undefined;
  }
  return {
    pattern,
    prefixLength: prefix.length,
    match: key.slice(prefix.length, key.length - suffix.length),
  };
}

function isMoreSpecific(fit: PatternFit, other: PatternFit): boolean {
  return fit.prefixLength === other.prefixLength
    ? fit.pattern.length > other.pattern.length
    : fit.prefixLength > other.prefixLength;
}

/** Whether the target exists is not looked at: a list gives its first element that names anything. */
export function resolveTarget(
  target: unknown,
  match: string | undefined,
  conditions: Conditions,
): string | undefined {
  if (typeof target === 'string') {
    return match === undefined ? target : target.replaceAll('*', () => match);
  }
  const choices = Array.isArray(target)
    ? target
    : isPlainRecord(target)
      ? Object.keys(target).flatMap((name) => (conditions.has(name) ? [target[name]] : []))
      : [];
  for (const choice of choices) {
    const resolved = resolveTarget(choice, match, conditions);
    if (resolved !== undefined) return resolved;
  }
  return undefined;
}
