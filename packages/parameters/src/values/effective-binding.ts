import { escapeSegment, getOwn } from '@zorlen/core';
import type {
  ParameterBinding,
  ParameterGroup,
  ParameterManifest,
  ParameterProvenance,
  ParameterSemantics,
} from '@zorlen/types';
import { resolveParameterBinding, resolveParameterBindingPointer } from '../binding-lookup.ts';
import { ParameterEditError } from '../edit-error.ts';

// A project can choose units in two ways. A label says what the model's own numbers mean, where its producer
// left that open; the numbers stay. A source unit is one that the stored number is in; it is converted to the
// producer's own unit before the model runs.

/** A field's binding with the unit that its values are in within the group. */
export function resolveEffectiveParameterBinding(
  manifest: ParameterManifest,
  pointer: string,
  group: ParameterGroup,
): ParameterBinding | undefined {
  const binding = resolveParameterBinding(manifest, pointer);
  const unit = binding && appliedUnit(manifest, pointer, binding, group);
  return binding && unit !== undefined ? { ...binding, unit } : binding;
}

/** The unit that a field's stored number is converted from, or nothing. */
export function sourceUnitOf(group: ParameterGroup, pointer: string): string | undefined {
  return getOwn(group.sourceUnits ?? {}, pointer);
}

/** The group's choice for a field, as far as it is in force. */
function appliedUnit(
  manifest: ParameterManifest,
  pointer: string,
  binding: ParameterBinding,
  group: ParameterGroup,
): string | undefined {
  const chosen = getOwn(group.units ?? {}, pointer);
  if (chosen === undefined || sourceUnitOf(group, pointer) !== undefined) return chosen;
  return manifestDeclaresUnit(manifest, pointer, binding) ? undefined : chosen;
}

/** Whether the field's unit is the producer's word rather than somebody's guess. */
export function manifestDeclaresUnit(
  manifest: ParameterManifest,
  pointer: string,
  binding: ParameterBinding,
): boolean {
  const origin = contractProvenance(manifest, pointer, binding, 'unit')?.origin;
  return binding.unit !== undefined && origin !== 'inferred' && origin !== 'project';
}

/** Refuses a group whose labels contradict what the producer declares by now. */
export function admitGroupClaims(manifest: ParameterManifest, group: ParameterGroup): void {
  for (const [pointer, unit] of Object.entries(group.units ?? {})) {
    const binding = resolveParameterBinding(manifest, pointer);
    if (!binding || unit === binding.unit || sourceUnitOf(group, pointer) !== undefined) continue;
    if (!manifestDeclaresUnit(manifest, pointer, binding)) continue;
    const message = `Project unit for ${pointer} conflicts with the explicit parameter declaration.`;
    throw new ParameterEditError('METADATA_CONFLICT', message);
  }
}

/** Who asserted a fact that is in force for a field. */
export function resolveEffectiveParameterProvenance(
  manifest: ParameterManifest,
  pointer: string,
  binding: ParameterBinding,
  member: keyof ParameterSemantics,
  group: ParameterGroup,
): ParameterProvenance | undefined {
  if (member === 'unit' && appliedUnit(manifest, pointer, binding, group) !== undefined) {
    const { id, revision } = manifest.source;
    return {
      origin: 'project',
      producer: id,
      sourceRevision: revision,
      evidence: `unit:${pointer}`,
    };
  }
  return contractProvenance(manifest, pointer, binding, member);
}

function contractProvenance(
  manifest: ParameterManifest,
  pointer: string,
  { schema }: ParameterBinding,
  member: keyof ParameterSemantics,
): ParameterProvenance | undefined {
  const key = resolveParameterBindingPointer(manifest, pointer) ?? pointer;
  const declared = getOwn(manifest.bindingDeclarations, key)?.provenance;
  const place = `${schema.resource}#${schema.pointer}`;
  return (
    getOwn(declared ?? {}, member) ??
    getOwn(manifest.provenance, `${place}/@binding/${escapeSegment(key)}/@${member}`) ??
    (member === 'unit' ? getOwn(manifest.provenance, `${place}/ucumUnit`) : undefined)
  );
}
