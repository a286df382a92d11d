/*
 * Holds the trays that a simulated printer starts with, and turns a tray into the fields of a
 * report. The filled trays are built from the preset of their filament type. That type also
 * decides the report: without it, only the id is sent.
 */
import type { JsonObject } from '@zorlen/core';
import { externalSlot, presetOf } from '../models/device-values.ts';

/** What the printer reports of a tray; without a type, it is empty. */
export interface SimulatedTray {
  type?: string;
  profileId?: string;
  brand?: string;
  /** "RRGGBBAA" */
  color?: string;
  nozzle?: readonly [minimum: number, maximum: number];
  remaining?: number;
  tag?: string;
  /** Its pressure-advance profile. */
  profile?: number;
}

/**
 * Builds new objects on each call, so a change to one printer's trays doesn't show in another's.
 * Keys after a spread replace those of the preset.
 */
export const initialTrays = (): Map<number, SimulatedTray> =>
  new Map([
    [0, { ...spool('PLA', 'F2F2F2FF'), profileId: 'GFA00', brand: 'PLA Basic', tag: '5F3A9C11' }],
    [1, { ...spool('PLA', '1A1A1AFF'), remaining: 45 }],
    [2, spool('PETG', 'F95D1AFF')],
    [3, {}],
    [externalSlot, {}],
  ]);

/**
 * The type must be one that has a preset.
 */
export function spool(type: string, color: string): SimulatedTray {
  const { profileId, nozzle } = presetOf(type)!;
  return { type, profileId, color, nozzle, remaining: 80 };
}

export function trayReport(id: number, tray: SimulatedTray): JsonObject {
  const { type, profileId = '', brand = '', color = '00000000', nozzle, remaining, tag } = tray;
  if (type === undefined) return { id: String(id) };
  return {
    id: String(id),
    tray_type: type,
    tray_info_idx: profileId,
    tray_sub_brands: brand,
    tray_color: color,
    nozzle_temp_min: String(nozzle?.[0] ?? 0),
    nozzle_temp_max: String(nozzle?.[1] ?? 0),
    remain: remaining ?? -1,
    tag_uid: tag ?? '0000000000000000',
    cali_idx: tray.profile ?? -1,
    k: 0.02,
  };
}
