/*
 * Turns one side of a configuration into a parameter declaration, or answers with the reason and
 * the defaults when the projection throws. Callers tell the two outcomes apart by `status`. A
 * separate path checks a projection that was made elsewhere: it throws on a shape other than these
 * two, and their top level may have no member more or less.
 */
import { deepFreeze, isPlainRecord, messageOf, type JsonObject } from '@zorlen/core';
import {
  admitParameterDeclaration,
  projectJsonSchemaToParameterDeclaration,
} from '@zorlen/parameters';
import type { ParameterDeclaration } from '@zorlen/types';

/** One side of a configuration as a parameter declaration, or why it has none. */
export type NativeConfigurationProjection =
  | { readonly status: 'usable'; readonly declaration: ParameterDeclaration }
  | {
      readonly status: 'unsupported';
      readonly defaults: JsonObject;
      readonly diagnostics: readonly UnsupportedProjection[];
    };

export interface UnsupportedProjection {
  readonly code: 'NATIVE_PROJECTION_UNSUPPORTED';
  readonly reason: string;
}

export interface ConfigurationSide {
  readonly schema: JsonObject;
  readonly defaults: JsonObject;
  readonly direction: 'input' | 'output';
  readonly source: { readonly id: string; readonly version: string };
}

/** A side that can't be projected is no failure: its values are still checked by the schema itself. */
export function createNativeConfigurationDeclaration({
  schema,
  defaults,
  direction,
  source,
}: ConfigurationSide): NativeConfigurationProjection {
  // Each part is encoded before joining, so a colon inside one can't be taken for the separator:
  // id `a:b`, version `1` and `input` give `a%3Ab:1:input`.
  const identity = [source.id, source.version, direction].map(encodeURIComponent).join(':');
  try {
    const declaration = projectJsonSchemaToParameterDeclaration({
      schema,
      defaults,
      schemaId: `urn:zorlen:configuration:${identity}`,
      schemaName: direction === 'input' ? 'ConfigurationInput' : 'ConfigurationOutput',
    });
    // Only the outer object is frozen here; the declaration is left as the projection returned it.
    return Object.freeze({ status: 'usable', declaration });
  } catch (error) {
    const code = 'NATIVE_PROJECTION_UNSUPPORTED';
    const diagnostics = [{ code, reason: messageOf(error) } as const];
    return deepFreeze({ status: 'unsupported', defaults, diagnostics });
  }
}

/** Checks a projection for whoever has stored or received it. Those of today are made where they are used. */
export function admitNativeConfigurationProjection(value: unknown): NativeConfigurationProjection {
  if (!isPlainRecord(value)) return refuseProjection();
  if (value.status === 'usable' && hasExactly(value, ['status', 'declaration'])) {
    // The answer is a new object around the admitted declaration, and an error from that check
    // reaches the caller.
    return { status: 'usable', declaration: admitParameterDeclaration(value.declaration) };
  }
  // An empty list of diagnostics passes, as `every` holds for no members.
  const isUnsupported =
    value.status === 'unsupported' &&
    hasExactly(value, ['status', 'defaults', 'diagnostics']) &&
    isPlainRecord(value.defaults) &&
    Array.isArray(value.diagnostics) &&
    value.diagnostics.every(isUnsupportedProjection);
  // Unlike a usable one, the received object itself is returned, neither copied nor frozen.
  return isUnsupported ? (value as unknown as NativeConfigurationProjection) : refuseProjection();
}

function refuseProjection(): never {
  throw new Error('INVALID_NATIVE_PROJECTION');
}

function hasExactly(record: object, members: readonly string[]): boolean {
  const keys = Object.keys(record);
  // Equal counts make the match exact: a record with a fourth member beside three expected ones
  // fails, as 4 is not 3. This needs `members` to hold no name twice.
  return keys.length === members.length && members.every((member) => keys.includes(member));
}

function isUnsupportedProjection(value: unknown): value is UnsupportedProjection {
  return (
    isPlainRecord(value) &&
    value.code === 'NATIVE_PROJECTION_UNSUPPORTED' &&
    typeof value.reason === 'string'
  );
}
