// Which tray a program's filament is taken from.

import type { Quantity } from '@zorlen/types';
import { checkOperation } from '@zorlen/units';
import type { SlicedFilament } from '../job-facts.ts';
import type { BambuTrayMaterial } from '../messages/materials.ts';
import { diameter } from '../messages/quantity.ts';
import { externalSlot } from '../models/device-values.ts';

const farthest = 3;

/**
 * The loaded tray of the same material whose colour is nearest, the first of equal ones. The external spool is taken
 * only when no tray has the material.
 */
export function nearestTray(
  { type, color }: Pick<SlicedFilament, 'type' | 'color'>,
  trays: Iterable<BambuTrayMaterial>,
): number | undefined {
  const fitting = Array.from(trays).filter(
    ({ state, materialId }) => state === 'loaded' && isSameMaterial(materialId, type),
  );
  const feeders = fitting.filter(({ slot }) => slot !== externalSlot);
  const [nearest] = (feeders.length > 0 ? feeders : fitting)
    .map(({ slot, color: own }) => ({ slot, distance: colorDistance(own, color) ?? farthest }))
    .toSorted((one, other) => one.distance - other.distance || one.slot - other.slot);
  return nearest?.slot;
}

export const isSameMaterial = (one: string | undefined, other: string) =>
  one?.toLowerCase() === other.toLowerCase();

/** From 0 to 3; nothing when a colour doesn't read. */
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
