import { getOwn, isEqual } from '@zorlen/core';
import { resolveEffectiveParameterBinding } from '../values/effective-binding.ts';
import { projectParameterField } from '../values/field-projection.ts';
import { valueAtPointer } from '../values/pointers.ts';
import { baseBindingMembers, type ParameterBase, type ParameterRequest } from './request.ts';
import type { ParameterSnapshot } from './snapshot.ts';

/** Whether the field is no longer what the editor saw when the edit began. */
export function conflictsWithBase(
  current: ParameterSnapshot,
  { operation, base }: ParameterRequest,
): boolean {
  const group = getOwn(current.entry.groups, operation.group);
  if (!base || !group) return false;
  if (!sameBaseBinding(base, current, operation.group)) return true;
  const stored = valueAtPointer(group.values, base.pointer) ?? null;
  if (isEqual(stored, base.value)) return false;
  // Without a value, the editor saw the model's default.
  const shown = projectParameterField(current.manifest, base.pointer, group).constraints.default;
  return stored !== null || !isEqual(shown, base.value);
}

/** Whether the field still has the meaning that the editor saw. */
export function sameBaseBinding(
  { pointer, binding }: ParameterBase,
  { manifest, entry }: Pick<ParameterSnapshot, 'manifest' | 'entry'>,
  groupName: string = entry.activeGroup,
): boolean {
  if (!binding) return true;
  const group = getOwn(entry.groups, groupName);
  const inForce = group && resolveEffectiveParameterBinding(manifest, pointer, group);
  return (
    inForce !== undefined &&
    baseBindingMembers.every((member) => binding[member] === inForce[member])
  );
}
