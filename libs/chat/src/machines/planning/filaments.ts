import { CodedError } from '@zorlen/core';
import type { MachineDirectoryEntry } from '@zorlen/runtime/machines';
import { isExternal, observedSlots, type LoadedSlot } from './setup.ts';

/** How unlike two colours look: the squared "redmean" distance. Nothing when one isn't known. */
export function colorDistance(
  first: string | undefined,
  second: string | undefined,
): number | undefined {
  const one = channelsOf(first);
  const other = channelsOf(second);
  if (!one || !other) return undefined;
  const [red, green, blue] = one.map((value, index) => (value - other[index]!) ** 2);
  const mean = (one[0]! + other[0]!) / 2;
  return (2 + mean / 256) * red! + 4 * green! + (2 + (255 - mean) / 256) * blue!;
}

function channelsOf(color: string | undefined): number[] | undefined {
  // Clear filament, and one whose colour nobody has told, is "#00000000", which isn't black.
  const digits = /^#([0-9a-f]{6})(?!00$)/i.exec(color ?? '')?.[1];
  return digits?.match(/../g)?.map((pair) => Number.parseInt(pair, 16));
}

/**
 * The slot for a model of one colour: that of the likest colour among those with the same material. What is in use stays
 * unless another one is far likelier, since many colour a model for its looks alone.
 */
export function slotForColor(
  color: string,
  { loaded, isInUse }: { readonly loaded: LoadedSlot; readonly isInUse: boolean },
  machine: MachineDirectoryEntry,
): LoadedSlot {
  const distanceOf = (slot: LoadedSlot) => colorDistance(color, slot.color) ?? Infinity;
  const likest = observedSlots(machine)
    .filter((slot) => !isExternal(slot) && slot.materialId === loaded.materialId)
    .reduce((best, slot) => (distanceOf(slot) < distanceOf(best) ? slot : best), loaded);
  const own = colorDistance(color, loaded.color);
  const isFarLikelier = own !== undefined && distanceOf(likest) < own / 4; // squares: half as far
  return isInUse && !isFarLikelier ? loaded : likest;
}

/** Fewer spools are loaded than a model has colours. */
export class TooFewSpoolsError extends CodedError {
  declare readonly code: 'TOO_FEW_SPOOLS';

  constructor(message: string) {
    super('TOO_FEW_SPOOLS', message);
  }
}

/** A slot for each colour of a program, in the program's order. The likest pairs find each other first. */
export function mapFilaments(
  colors: readonly string[],
  machine: MachineDirectoryEntry,
  {
    slotsByColor = {},
    materialId,
  }: {
    /** Trays that the person has saved, by lower-case colour. */
    readonly slotsByColor?: Readonly<Record<string, number>> | undefined;
    readonly materialId: string;
  },
): LoadedSlot[] {
  const slots = observedSlots(machine);
  const chosen = new Map<number, LoadedSlot>();
  for (const [index, color] of colors.entries()) {
    const tray = Object.hasOwn(slotsByColor, color.toLowerCase())
      ? slotsByColor[color.toLowerCase()]
      : undefined;
    if (tray === undefined) continue;
    const slot = slots.find((one) => one.tray === tray);
    if (!slot || isExternal(slot)) {
      throw new Error(`Saved material slot ${tray} is unavailable for this multi-filament print.`);
    }
    chosen.set(index, slot);
  }
  if (new Set(chosen.values()).size < chosen.size) {
    throw new Error(
      'Saved material mapping repeats a slot. Choose a distinct loaded slot for each filament.',
    );
  }
  const free = new Set(
    slots.filter(
      (slot) =>
        !isExternal(slot) && slot.materialId === materialId && ![...chosen.values()].includes(slot),
    ),
  );
  const pairs = colors.flatMap((color, index) =>
    [...free].map((slot) => {
      return { index, slot, distance: colorDistance(color, slot.color) ?? Number.MAX_VALUE };
    }),
  );
  for (const { index, slot } of pairs.toSorted((one, other) => one.distance - other.distance)) {
    if (!chosen.has(index) && free.delete(slot)) chosen.set(index, slot);
  }
  const missing = colors.filter((_, index) => !chosen.has(index));
  if (missing.length > 0) {
    const what = `${missing.length === 1 ? 'colour' : 'colours'} ${missing.join(' and ')}`;
    throw new TooFewSpoolsError(
      `No free ${materialId} slot in ${machine.name} for the model's ${what}; load one for each, then ask again.`,
    );
  }
  return colors.map((_, index) => chosen.get(index)!);
}
