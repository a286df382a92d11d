/*
 * Decides whether a new report is worth an event or is mere movement. Everything but descriptors,
 * observation times and components is compared by content; the components then go through
 * differInValues, where those of the fast groups only have to be the same component.
 */
import { isEqual } from '@zorlen/core';
import {
  componentKeyOf,
  type ComponentObservation,
  type MachineDirectoryEntry,
  type ObservationGroup,
} from '@zorlen/runtime/machines';

/** Values of these move all the time while a machine works. */
const fastGroups: ReadonlySet<ObservationGroup> = new Set([
  'position',
  'temperature',
  'load',
  'environment',
]);

/** Whether two reports differ in more than times and values that move all the time. */
export function differsLastingly(
  shown: MachineDirectoryEntry,
  entry: MachineDirectoryEntry,
): boolean {
  const { descriptor: _shownDescriptor, snapshot: before, ...shownRest } = shown;
  const { descriptor: _descriptor, snapshot: now, ...rest } = entry;
  const { observedAt: _before, components: shownComponents, ...shownReport } = before;
  const { observedAt: _now, components, ...report } = now;
  return (
    !isEqual(shownRest, rest) ||
    !isEqual(shownReport, report) ||
    differInValues(shownComponents, components)
  );
}

function differInValues(
  shown: readonly ComponentObservation[],
  reported: readonly ComponentObservation[],
): boolean {
  if (shown === reported) return false;
  if (shown.length !== reported.length) return true;
  // Components are compared by place, so the same ones in another order count as a lasting
  // difference.
  return shown.some((before, index) => {
    const now = reported[index]!;
    if (before === now) return false;
    if (componentKeyOf(before) !== componentKeyOf(now)) return true;
    // The time of receipt isn't looked at: a new reading of an equal value doesn't last.
    return !fastGroups.has(now.group) && !isEqual(before.value, now.value);
  });
}
