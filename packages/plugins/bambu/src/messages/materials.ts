/*
 * Reads the filaments, units and slots in use from a printer's report, which may tell only part of
 * them. `materialSetup` gathers the units, lays their trays out by slot number and hands each row
 * to `trayMaterial`, together with what the presence bits say of that slot. Members that the
 * report doesn't mention stay absent from the result, so a caller can tell silence from an empty
 * slot. Values that can't be read are left out one by one and don't spoil the rest.
 */
import { externalSlot, noSlot, slotOf } from '../models/device-values.ts';
import { finite, integer, list, record, text, type Members } from './values.ts';

export type TrayState = 'loaded' | 'empty' | 'unknown';

/** One tray, or the external spool. What didn't read is left out. */
export interface BambuTrayMaterial {
  /**
   * Counted through all units, four trays to each: tray 2 of unit 1 is slot 6. The external spool
   * has `externalSlot` instead.
   */
  readonly slot: number;
  readonly state: TrayState;
  readonly materialId?: string;
  readonly profileId?: string;
  readonly settingId?: string;
  readonly brand?: string;
  /** "#RRGGBB" or "#RRGGBBAA" */
  readonly color?: string;
  readonly nozzleMinimum?: number;
  readonly nozzleMaximum?: number;
  readonly remainingPercent?: number;
  /** The spool has a tag that tells what it is. */
  readonly tagged?: boolean;
  readonly calibrationIndex?: number;
  readonly pressureAdvance?: number;
}

export interface BambuMaterialUnit {
  readonly unit: number;
  readonly humidityIndex?: number;
  readonly temperature?: number;
}

/** What a report says of the filaments. An absent member: it says nothing of it. */
export interface BambuMaterialSetup {
  readonly materials?: readonly BambuTrayMaterial[];
  readonly externalMaterial?: BambuTrayMaterial;
  readonly materialUnits?: readonly BambuMaterialUnit[];
  /** The units that are plugged in, where the report tells. */
  readonly connectedUnits?: readonly number[];
  /** Present without a value: no slot is in use. */
  readonly currentMaterialSlot?: number | undefined;
  readonly targetMaterialSlot?: number | undefined;
}

const maximumUnits = 4;
const traysOfUnit = 4;
const untagged = /^0+$/;

export function materialSetup(report: Members): BambuMaterialSetup {
  const ams = record(report['ams']);
  // A `vt_tray` that is absent or null gives way to the first entry of `vir_slot`.
  const external = report['vt_tray'] ?? list(report['vir_slot'], 1)[0];
  const units = Array.isArray(ams?.['ams']) ? unitsOf(ams['ams']) : undefined;
  const connectedUnits = connectedUnitsOf(report, units);
  const bits = existBits(ams?.['tray_exist_bits']);
  // Without readable bits this is undefined, and spreading it below adds no `present`, so
  // `missing` decides.
  const isPresent = (slot: number) => bits && { present: bambuBit(bits.value, slot) };
  // A report with an `ams` record makes trays without a material count as empty. Otherwise nothing
  // is known of them.
  const missing = ams ? 'empty' : 'unknown';
  // Rows come from the units if they are listed, else from the flat `materials` list, where the
  // place in the list is the slot.
  const rows = units
    ? units.flatMap(({ unit, trays, hasTrays }) =>
        trays
          .map((row, tray) => ({ slot: slotOf(unit, tray), row }))
          // A unit that only tells its humidity has kept its spools, except those that are gone.
          .filter(({ slot }) => hasTrays || isPresent(slot)?.present === false),
      )
    : list(report['materials'], maximumUnits * traysOfUnit).map((row, slot) => ({ slot, row }));
  return {
    ...((ams || Array.isArray(report['materials'])) && {
      materials: rows
        .map(({ row, slot }) => trayMaterial(row, slot, { missing, ...isPresent(slot) }))
        .toSorted((one, other) => one.slot - other.slot),
    }),
    ...(external !== undefined && {
      externalMaterial: trayMaterial(external, externalSlot, { missing: 'unknown' }),
    }),
    ...(units && { materialUnits: units.map(({ climate }) => climate) }),
    ...(connectedUnits && { connectedUnits }),
    ...(ams && 'tray_now' in ams && { currentMaterialSlot: slotInUse(ams['tray_now']) }),
    ...(ams && 'tray_tar' in ams && { targetMaterialSlot: slotInUse(ams['tray_tar']) }),
  };
}

function unitsOf(value: unknown) {
  return list(value, maximumUnits).flatMap((row, position) => {
    const members = record(row);
    if (!members) return [];
    // An id that is missing or above 3 falls back to the unit's place in the list. Trays do the
    // same below, and a later tray with the same id replaces the earlier one.
    const unit = integer(members['id'], maximumUnits - 1) ?? position;
    // `Array.from` fills the four places with undefined. `new Array(4)` would leave holes that
    // `map` skips, and the trays left out would get no row.
    const trays: unknown[] = Array.from({ length: traysOfUnit });
    for (const [place, tray] of list(members['tray'], traysOfUnit).entries()) {
      trays[integer(record(tray)?.['id'], traysOfUnit - 1) ?? place] = tray;
    }
    const humidityIndex = integer(members['humidity'], 100);
    const temperature = finite({ value: members['temp'], minimum: -50, maximum: 100 });
    const climate: BambuMaterialUnit = {
      unit,
      ...(humidityIndex !== undefined && { humidityIndex }),
      ...(temperature !== undefined && { temperature }),
    };
    // `hasTrays` tells a tray list that is empty from one that isn't there; `trays` has four
    // places in both cases.
    return [{ unit, trays, hasTrays: Array.isArray(members['tray']), climate }];
  });
}

/** Some printers report only what changed, and mark such reports: their lists needn't be whole. */
const changesOnly = 1;

function connectedUnitsOf(
  report: Members,
  listed: readonly { readonly unit: number }[] | undefined,
): number[] | undefined {
  const bits = existBits(record(report['ams'])?.['ams_exist_bits']);
  // A list of changes can't show that a unit is gone, so then only the bits count: '3' gives units
  // 0 and 1. With a whole list, the units in it are kept, less those whose bit is clear.
  const whole = report['msg'] === changesOnly ? undefined : listed;
  if (!bits && !whole) return undefined;
  const units =
    whole?.map(({ unit }) => unit) ?? Array.from({ length: maximumUnits }, (_, unit) => unit);
  return units.filter((unit) => !bits || bambuBit(bits.value, unit));
}

/** Which trays or units are there, as hexadecimal digits: the lowest bit is the first one. */
function existBits(value: unknown): { readonly value: bigint } | undefined {
  // The number is wrapped in an object because 0n is falsy: '0' must read as "none are there", not
  // as "no bits". BigInt has room for digits beyond the 32 bits of number operators.
  const digits = text(value, 16);
  return digits !== undefined && /^[0-9a-f]+$/i.test(digits)
    ? { value: BigInt(`0x${digits}`) }
    : undefined;
}

/**
 * With the digits '90', bits 4 and 7 are set: trays 0 and 3 of unit 1.
 */
const bambuBit = (bits: bigint, place: number) => ((bits >> BigInt(place)) & 1n) === 1n;

function slotInUse(value: unknown): number | undefined {
  // Slots 0 to 15 and the external one count. Others, such as 255, become undefined while the
  // caller still sets the member, which says that no slot is in use.
  const slot = integer(value, noSlot);
  return slot === externalSlot || (slot !== undefined && slot < maximumUnits * traysOfUnit)
    ? slot
    : undefined;
}

interface TrayPresence {
  /** What a tray counts as that the report leaves out. */
  readonly missing: TrayState;
  readonly present?: boolean;
}

export function trayMaterial(
  value: unknown,
  slot: number,
  { missing, present }: TrayPresence,
): BambuTrayMaterial {
  // A presence bit outranks `missing`; this state holds for rows that name no material.
  const withoutMaterial = present === undefined ? missing : present ? 'loaded' : 'empty';
  const row = record(value);
  if (!row) return { slot, state: withoutMaterial };
  const tag = text(row['tag_uid'], 64);
  // These are kept even when no material is named. A tag of zeros only means that there is no tag:
  // '00000000' gives false, '5F3A' gives true, and no readable tag leaves `tagged` out.
  const always = known({
    tagged: tag === undefined ? undefined : !untagged.test(tag),
    calibrationIndex: calibrationIndex(row['cali_idx']),
    pressureAdvance: finite({ value: row['k'], minimum: 0, maximum: 10 }),
  });
  const materialId = text(row['tray_type'], 128) ?? text(row['material_id'], 128);
  // Without a material, brand, color and temperatures aren't read at all.
  if (materialId === undefined) return { slot, state: withoutMaterial, ...always };
  const temperature = (name: string) => finite({ value: row[name], minimum: 0, maximum: 500 });
  return {
    slot,
    state: present === false ? 'empty' : 'loaded',
    materialId,
    ...known({
      profileId: text(row['tray_info_idx'], 128),
      settingId: text(row['setting_id'], 128),
      brand: text(row['tray_sub_brands'], 128),
      color: colorOf(row['tray_color']),
      nozzleMinimum: temperature('nozzle_temp_min'),
      nozzleMaximum: temperature('nozzle_temp_max'),
      remainingPercent:
        slot === externalSlot
          ? undefined // nobody measures it
          : finite({ value: row['remain'], minimum: 0, maximum: 100 }),
    }),
    ...always,
  };
}

/** -1 stands for the printer's own value. */
function calibrationIndex(value: unknown): number | undefined {
  // `finite` lets the minimum be -1; fractions that it accepts are turned away on the next line.
  const index = finite({ value, minimum: -1, maximum: 1_000_000 });
  return Number.isInteger(index) ? index : undefined;
}

function colorOf(value: unknown): string | undefined {
  // Six digits or eight, with or without '#': 'ff6a13ff' becomes '#FF6A13FF'. Seven digits don't
  // match, since the last two come as a pair.
  const digits = /^#?([0-9a-f]{6}(?:[0-9a-f]{2})?)$/i.exec(text(value, 9) ?? '')?.[1];
  return digits && `#${digits.toUpperCase()}`;
}

/** The members that have a value. */
export function known<Shape extends object>(
  members: Shape,
): { [Name in keyof Shape]?: Exclude<Shape[Name], undefined> } {
  // Only undefined is dropped. False, 0 and empty text stay, so `tagged: false` survives, and
  // spreading the result never adds a member without a value.
  const entries = Object.entries(members).filter(([, value]) => value !== undefined);
  return Object.fromEntries(entries) as { [Name in keyof Shape]?: Exclude<Shape[Name], undefined> };
}
