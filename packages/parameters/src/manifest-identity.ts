/*
 * Checks the identity parts of a parameter contract: who declared it, in which scope, with which
 * resolution and from which files. The functions take unknown input, compare it with a strict zod
 * schema or a digest test, and stop through `refuse` at the first fault, with a JSON pointer to
 * the place. What passes is returned as the very object that came in, so it is still shared with
 * the caller. `requireDigest` is the common check for single digests.
 */
import { escapeSegment, isContentDigest, isPlainRecord, type ContentDigest } from '@zorlen/core';
import type {
  ParameterContext,
  ParameterResolution,
  ParameterScope,
  ParameterSource,
} from '@zorlen/types';
import { z } from 'zod';
import { refuse } from './admission-error.ts';
import { manifestProfile } from './dialect.ts';

/**
 * A version may be the empty string, but an id or a revision may not. Strict objects also refuse
 * members that aren't listed.
 */
const sourceSchema = z.strictObject({
  id: z.string().min(1),
  version: z.string(),
  revision: z.string().min(1),
  capability: z.enum(['json-structure', 'none']),
});

const scopeSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('source'),
    authority: z.string(),
    root: z.string(),
    entry: z.string(),
    checkout: z.string().optional(),
  }),
  z.strictObject({ kind: z.literal('provider'), provider: z.string(), configuration: z.string() }),
]);

const resolutionSchema = z.strictObject({
  mode: z.enum(['default', 'declared-only']).optional(),
  profile: z.literal(manifestProfile).optional(),
  inferenceLanguage: z.string().optional(),
  // The digests are checked apart, so that a failure names them.
  projectBindingDigest: z.unknown().optional(),
  sourceUnitDigest: z.unknown().optional(),
});

export function admitSource(value: unknown): ParameterSource {
  requireIdentity('source', sourceSchema, value);
  return value as ParameterSource;
}

export function admitScope(value: unknown): ParameterScope {
  requireIdentity('scope', scopeSchema, value);
  return value as ParameterScope;
}

/**
 * The pointer stops at `/source` or `/scope`, even when a single member inside is wrong.
 */
function requireIdentity(name: 'source' | 'scope', schema: z.ZodType, value: unknown): void {
  const pointer = `/${name}`;
  if (!isPlainRecord(value)) {
    refuse('INVALID_SCHEMA', `parameter ${name} identity must be a record`, { pointer });
  }
  if (!schema.safeParse(value).success) {
    refuse('INVALID_SCHEMA', `invalid parameter ${name} identity`, { pointer });
  }
}

export function admitResolution(value: unknown): ParameterResolution {
  const resolution = resolutionSchema.safeParse(value);
  if (!resolution.success) {
    const pointer = '/identity/resolution';
    return refuse('INVALID_SCHEMA', 'invalid parameter resolution identity', { pointer });
  }
  for (const digest of ['projectBindingDigest', 'sourceUnitDigest'] as const) {
    // A digest that is present but `undefined` counts as left out.
    if (resolution.data[digest] === undefined) continue;
    requireDigest(resolution.data[digest], `identity.resolution.${digest}`);
  }
  return value as ParameterResolution;
}

export function admitSourceFiles(value: unknown): ParameterContext['sourceFiles'] {
  const pointer = '/identity/sourceFiles';
  if (!isPlainRecord(value)) {
    return refuse('INVALID_SCHEMA', 'source file identity must be a record', { pointer });
  }
  for (const [path, digest] of Object.entries(value)) {
    if (path !== '' && (digest === 'missing' || isContentDigest(digest))) continue;
    const message =
      'source file identity requires non-empty paths and SHA-256 digests or missing markers';
    // The path becomes one pointer segment, so `a/b` is reported as `/identity/sourceFiles/a~1b`.
    refuse('INVALID_SCHEMA', message, { pointer: `${pointer}/${escapeSegment(path)}` });
  }
  return value as ParameterContext['sourceFiles'];
}

export function requireDigest(value: unknown, name: string): ContentDigest {
  if (isContentDigest(value)) return value;
  // Dots turn into slashes: `identity.dependency` gives `/identity/dependency`.
  const pointer = `/${name.replaceAll('.', '/')}`;
  return refuse('INVALID_SCHEMA', `${name} must be a SHA-256 content digest`, { pointer });
}
