/*
 * Decides whether an unknown value is a usable provenance record and narrows its type for the
 * caller, or refuses it with the caller's pointer.
 */
import { isPlainRecord } from '@zorlen/core';
import type { ParameterProvenance } from '@zorlen/types';
import { refuse } from './admission-error.ts';

const origins = ['declared', 'project', 'inferred', 'derived'];

export function assertProvenanceRecord(
  provenance: unknown,
  pointer: string,
): asserts provenance is ParameterProvenance {
  if (!isProvenance(provenance)) {
    refuse('INVALID_ANNOTATION', 'invalid parameter provenance declaration', { pointer });
  }
}

function isProvenance(value: unknown): value is ParameterProvenance {
  if (!isPlainRecord(value)) return false;
  const { origin, producer, sourceRevision, profile, rule, evidence } = value;
  if (!origins.includes(origin as string) || !isText(producer) || !isText(sourceRevision)) {
    return false;
  }
  // Absent optional facts pass, but null or an empty string is refused whatever the origin.
  if (![profile, rule, evidence].every((fact) => fact === undefined || isText(fact))) return false;
  // An inferred origin needs all three facts, a project origin only evidence; declared and derived
  // need none.
  if (origin === 'inferred') return isText(profile) && isText(rule) && isText(evidence);
  return origin !== 'project' || isText(evidence);
}

function isText(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}
