/*
 * Translates between the printer’s slot numbers and the unit and slot ids that people see. Both
 * directions build their ids with bambuAmsUnit, so they agree with the units in the manifest. The
 * external spool stands apart, with a number and an address of its own.
 */
import type { MachineComponent } from '@zorlen/runtime/machines';
import { externalSlot, placeOf, slotOf } from './device-values.ts';

type MaterialUnit = (MachineComponent['units'] & {})[number];
type SlotAddress = { readonly unitId: string; readonly slotId: string };

/**
 * A letter’s place is the unit’s number, so reordering them would change which slot an id means.
 */
const letters = ['a', 'b', 'c', 'd'] as const;
const external: SlotAddress = { unitId: 'external', slotId: 'external' };

export function bambuAmsUnit(index: number): MaterialUnit {
  const letter = letters[index];
  if (letter === undefined) throw new RangeError(`AMS ${index} does not exist.`);
  const upper = letter.toUpperCase();
  return {
    id: `ams-${letter}`,
    label: `AMS ${upper}`,
    kind: 'feeder',
    slots: [1, 2, 3, 4].map((place) => ({ id: `${letter}${place}`, label: `${upper}${place}` })),
  };
}

export const bambuExternalUnit: MaterialUnit = {
  id: external.unitId,
  label: 'External spool',
  kind: 'spool',
  slots: [{ id: external.slotId, label: 'External spool' }],
};

/** Every unit feeds the one toolhead. */
export const routesOf = (units: readonly MaterialUnit[]) =>
  units.map(({ id: unitId }) => ({ unitId, toolheadIds: ['tool-0'] }));

/** Where people find a slot that the printer names by number. */
export function bambuAddressOf(slot: number): SlotAddress {
  // Has to come first: 254 would otherwise count as unit 63, and bambuAmsUnit would throw.
  if (slot === externalSlot) return external;
  const { unit, tray } = placeOf(slot);
  const { id: unitId, slots } = bambuAmsUnit(unit);
  // Slot 6 is unit 1, tray 2, and so "b3" in "ams-b".
  return { unitId, slotId: slots[tray]!.id };
}

/**
 * The way back: "ams-b" and "b3" give 6. Ids that don’t belong together give undefined.
 */
export function bambuSlotOf({ unitId, slotId }: SlotAddress): number | undefined {
  if (unitId === external.unitId) return slotId === external.slotId ? externalSlot : undefined;
  const unit = letters.findIndex((letter) => unitId === `ams-${letter}`);
  if (unit < 0) return undefined;
  const tray = bambuAmsUnit(unit).slots.findIndex(({ id }) => id === slotId);
  return tray < 0 ? undefined : slotOf(unit, tray);
}

export function bambuSlotLabel(slot: number): string {
  return slot === externalSlot ? 'the external spool' : bambuAddressOf(slot).slotId.toUpperCase();
}
