// Which tray a program's filament is taken from.

import type { Quantity } from '@zorlen/types';
import { checkOperation } from '@zorlen/units';
import type { SlicedFilament } from '../job-facts.ts';
import type { BambuTrayMaterial } from '../messages/materials.ts';
import { diameter } from '../messages/quantity.ts';
import { externalSlot } from '../models/device-values.ts';

const farthest = 3;

type Wanted = Pick<SlicedFilament, 'type' | 'color' | 'used'>;

/**
 * A tray for each filament of a program, in its order, and -1 where none has the material. Filaments of different
 * colours share one only when there are too few. Of trays that are as near, the preferred one is taken.
 */
export function nearestTrays(
  filaments: readonly Wanted[],
  trays: readonly BambuTrayMaterial[],
  preferred?: number,
): number[] {
  const fitting = filaments.map((filament) =>
    filament.used ? traysFor(filament, trays, preferred) : [],
  );
  const pairs = fitting.flatMap((near, place) => near.map((tray) => ({ ...tray, place })));
  const chosen = new Map<number, number>();
  const colorIn = new Map<number, string | undefined>();
  for (const { place, slot } of pairs.toSorted((one, other) => one.distance - other.distance)) {
    const { color } = filaments[place]!;
    const isFree = !colorIn.has(slot) || colorIn.get(slot) === color;
    if (chosen.has(place) || !isFree) continue;
    chosen.set(place, slot);
    colorIn.set(slot, color);
  }
  return fitting.map(([nearest], place) => chosen.get(place) ?? nearest?.slot ?? -1);
}

/**
 * The loaded trays of the same material, that of the nearest colour first. The external spool is among them only when
 * it is preferred, or no other tray has the material.
 */
function traysFor(
  { type, color }: Wanted,
  trays: readonly BambuTrayMaterial[],
  preferred: number | undefined,
) {
  const fitting = trays.filter(
    ({ state, materialId }) => state === 'loaded' && isSameMaterial(materialId, type),
  );
  const feeders = fitting.filter(({ slot }) => slot !== externalSlot || slot === preferred);
  const rank = (slot: number) => (slot === preferred ? -1 : slot);
  return (feeders.length > 0 ? feeders : fitting)
    .map(({ slot, color: own }) => ({ slot, distance: colorDistance(own, color) ?? farthest }))
    .toSorted((one, other) => one.distance - other.distance || rank(one.slot) - rank(other.slot));
}

export const isSameMaterial = (one: string | undefined, other: string) =>
  one?.toLowerCase() === other.toLowerCase();

/** How far two colours lie apart, from 0 to 3; undefined when one doesn't read. */
export function colorDistance(
  left: string | undefined,
  right: string | undefined,
): number | undefined {
  const [one, other] = [channelsOf(left), channelsOf(right)];
  if (!one || !other) return undefined;
  return one.reduce((sum, value, channel) => sum + Math.abs(value - other[channel]!), 0);
}

function channelsOf(color: string | undefined): number[] | undefined {
  const digits = /^#([0-9a-f]{6})/i.exec(color ?? '')?.[1];
  return digits === undefined
    ? undefined
    : [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16) / 255);
}

/** Whether an observed diameter is the declared number of millimetres. */
export function sameDiameter(observed: Quantity | undefined, declared: number): boolean {
  if (!observed) return false;
  try {
    const compared = checkOperation({
      operator: 'compare',
      left: observed,
      right: diameter(declared),
    });
    return compared.status === 'success' && compared.value.value === 0;
  } catch {
    return false; // such as an infinite diameter
  }
}
