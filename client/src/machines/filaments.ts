import {
  observedSlots,
  trayNumberOf,
  withOnlySlot as withOnlyLoaded,
} from '@zorlen/chat/material-slots';
import { isEqual, isJsonObject } from '@zorlen/core';
import type { MachineDirectoryEntry, MachineProgramSummary } from '@zorlen/runtime/machines';
import { wordsOfRemaining } from './words.ts';

/** A filament of a program. */
export interface ProgramFilament {
  readonly type: string;
  /** The model's own, "#RRGGBB". */
  readonly color?: string;
  readonly isUsed: boolean;
  /** The number of the slot that it is taken from, and -1 without one. */
  readonly slot: number;
}

/** The filaments of a program in its own order, where its printer takes them from slots. */
export function filamentsOf({ facts }: MachineProgramSummary): readonly ProgramFilament[] {
  const { materials } = facts;
  return (Array.isArray(materials) ? materials : []).flatMap((material) => {
    const { type, color, used, slot } = isJsonObject(material) ? material : {};
    if (typeof type !== 'string' || typeof slot !== 'number') return [];
    return { type, isUsed: used === true, slot, ...(typeof color === 'string' && { color }) };
  });
}

export interface Slot {
  readonly number: number;
  readonly label: string;
  readonly material?: string;
  /** "#RRGGBB", perhaps with the opacity. */
  readonly color?: string | undefined;
  readonly remainingPercent?: number | undefined;
}

/** The slots of a printer, whatever is in them. */
export function slotsOf(entry: MachineDirectoryEntry): readonly Slot[] {
  const loaded = observedSlots(entry);
  return entry.descriptor.capabilities.components.flatMap(({ units = [] }) =>
    units.flatMap(({ id: unitId, slots }) =>
      slots.flatMap(({ id: slotId, label }) => {
        const address = { unitId, slotId };
        const number = trayNumberOf(address, entry);
        if (number === undefined) return [];
        const within = loaded.find((slot) => isEqual(slot.address, address));
        if (!within) return [{ number, label }];
        const { materialId: material, color, remainingPercent } = within;
        return [{ number, label, material, color, remainingPercent }];
      }),
    ),
  );
}

/** "A2: PLA, 4 % left", for whoever chooses a spool. */
export function wordsOfSlot({ label, material, remainingPercent }: Slot): string {
  const facts = [material, wordsOfRemaining(remainingPercent)].filter(Boolean);
  return facts.length > 0 ? `${label}: ${facts.join(', ')}` : label;
}

/** The place of a program's only filament, if the slot has its material and isn't the one that it comes from. */
export function placeForSlot(
  filaments: readonly ProgramFilament[],
  slots: readonly Slot[],
  number: number,
): number | undefined {
  const [only, ...others] = filaments.filter(({ isUsed }) => isUsed);
  const material = slots.find((slot) => slot.number === number)?.material;
  if (!only || others.length > 0 || only.slot === number) return undefined;
  return material?.toLowerCase() === only.type.toLowerCase() ? filaments.indexOf(only) : undefined;
}

/** The printer as if it had nothing but one spool, so that a model is sliced for that. */
export function withOnlySlot(entry: MachineDirectoryEntry, number: number): MachineDirectoryEntry {
  const loaded = observedSlots(entry).find(({ tray }) => tray === number);
  return loaded ? withOnlyLoaded(entry, loaded) : entry;
}
