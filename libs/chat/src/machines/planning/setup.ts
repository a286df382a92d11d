import { isEqual, type JsonObject } from '@zorlen/core';
import {
  fffProcessOf,
  type MachineDirectoryEntry,
  type MaterialSlot,
  type SlotAddress,
} from '@zorlen/runtime/machines';
import type { SlicingPreferences } from './preferences.ts';

/** A slot with a material that is known. */
export interface LoadedSlot {
  readonly address: SlotAddress;
  /** The number that the printer gives the slot; nothing for a feeder that has no numbers. */
  readonly tray: number | undefined;
  readonly materialId: string;
  readonly profileId?: string;
  readonly color?: string;
  readonly remainingPercent?: number;
}

const EXTERNAL_UNIT = 'external';
const EXTERNAL_TRAY = 254;

/** Feeders of four trays each, "ams-a" and on, are counted through; the spool outside has a number of its own. */
export function trayNumberOf(
  { unitId, slotId }: SlotAddress,
  { descriptor }: Pick<MachineDirectoryEntry, 'descriptor'>,
): number | undefined {
  if (unitId === EXTERNAL_UNIT) return EXTERNAL_TRAY;
  const feeder = 'abcdefghijklmnop'.indexOf(/^ams-([a-p])$/.exec(unitId)?.[1] ?? '?');
  const unit = descriptor.capabilities.components
    .flatMap(({ units = [] }) => units)
    .find(({ id }) => id === unitId);
  const tray = unit?.slots.findIndex(({ id }) => id === slotId) ?? -1;
  return feeder < 0 || tray < 0 ? undefined : feeder * 4 + tray;
}

export const isExternal = ({ address }: LoadedSlot) => address.unitId === EXTERNAL_UNIT;

interface MaterialSystem {
  readonly slots: readonly MaterialSlot[];
  readonly current?: SlotAddress;
}

function materialSystemOf({ snapshot }: MachineDirectoryEntry): MaterialSystem | undefined {
  const observed = snapshot.components.find(({ value }) => value.kind === 'material-system');
  return observed?.value.kind === 'material-system' ? observed.value : undefined;
}

/** Every slot with a known material, in the machine's own order. */
export function observedSlots(machine: MachineDirectoryEntry): LoadedSlot[] {
  return (materialSystemOf(machine)?.slots ?? []).flatMap((slot) => {
    const { slot: address, state, material, remainingPercent } = slot;
    if (state !== 'loaded' || !material) return [];
    const { materialType: materialId, preset, color } = material;
    return {
      address,
      tray: trayNumberOf(address, machine),
      materialId,
      ...(preset && { profileId: preset.profileId }),
      ...(color !== undefined && { color }),
      ...(remainingPercent !== undefined && { remainingPercent }),
    };
  });
}

/** The machine as if nothing but one slot were loaded, for choices that are made by the loaded material. */
export function withOnlySlot(
  machine: MachineDirectoryEntry,
  { address }: LoadedSlot,
): MachineDirectoryEntry {
  const { snapshot } = machine;
  const components = snapshot.components.map((component) => {
    const { value } = component;
    if (value.kind !== 'material-system') return component;
    const slots = value.slots.filter(({ slot }) => isEqual(slot, address));
    return { ...component, value: { ...value, slots } };
  });
  return { ...machine, snapshot: { ...snapshot, components } };
}

function slotInUse(machine: MachineDirectoryEntry): LoadedSlot | undefined {
  const current = materialSystemOf(machine)?.current;
  return observedSlots(machine).find(
    ({ address }) => address.unitId === current?.unitId && address.slotId === current.slotId,
  );
}

/** The plate that a printer sees by itself. */
export function reportedPlateOf({
  descriptor,
  snapshot,
}: MachineDirectoryEntry): string | undefined {
  const plates = fffProcessOf(descriptor.capabilities)?.bed.plates ?? [];
  for (const { value } of snapshot.components) {
    if (value.kind === 'option' && plates.some(({ id }) => id === value.option)) {
      return value.option;
    }
  }
  return undefined;
}

/** Whether the machine's form for jobs has such a value. */
export function asksFor({ descriptor }: MachineDirectoryEntry, name: string): boolean {
  const { jobs } = descriptor.capabilities;
  if (jobs.type !== 'supported') return false;
  const { properties } = jobs.submission.legacyProjection.inputSchema as JsonObject;
  return Object.hasOwn((properties ?? {}) as JsonObject, name);
}

export interface ChosenSetup {
  readonly plate: string | undefined;
  readonly loaded: LoadedSlot | undefined;
  /** Why it is `loaded`: the person has saved that slot, it is in use, or it is just the first one. */
  readonly loadedAs: 'saved' | 'in-use' | 'first';
  /** The values of the job's form, for the slots of the program's filaments in their order. */
  readonly configure: (slots: readonly LoadedSlot[]) => JsonObject;
}

/** Decides with what and on what the machine would print now. */
export function chosenSetup(
  machine: MachineDirectoryEntry,
  {
    requestedPlate,
    preferences,
  }: {
    readonly requestedPlate: string | undefined;
    readonly preferences: SlicingPreferences | undefined;
  },
): ChosenSetup {
  const { name, descriptor } = machine;
  const saved = preferences?.material?.defaultSlot;
  const observed = observedSlots(machine);
  const savedSlot = observed.find(({ tray }) => saved !== undefined && tray === saved);
  const inUse = slotInUse(machine);
  const loaded = savedSlot ?? inUse ?? observed[0];
  if (!loaded && materialSystemOf(machine)) {
    throw new Error(`No material is loaded in ${name}; load one, then ask again.`);
  }
  const plates = fffProcessOf(descriptor.capabilities)?.bed.plates ?? [];
  const reported = reportedPlateOf(machine);
  const plate = reported ?? requestedPlate;
  if (plate !== undefined && plates.length > 0 && !plates.some(({ id }) => id === plate)) {
    const ids = plates.map(({ id }) => id).join(', ');
    throw new Error(`plate "${plate}" is not one of ${name}'s plates: ${ids}.`);
  }
  const { bedLeveling, flowCalibration, timelapse } = preferences ?? {};
  return {
    plate,
    loaded,
    loadedAs: savedSlot ? 'saved' : inUse ? 'in-use' : 'first',
    configure(slots) {
      const values = {
        bedLeveling,
        flowCalibration,
        timelapse,
        expectedBedType: plate,
        operatorConfirmedBedType: reported === undefined ? plate : undefined,
        amsMapping: slots.map(({ tray = -1 }) => tray),
      };
      return Object.fromEntries(
        Object.entries(values).filter(
          ([field, value]) => value !== undefined && asksFor(machine, field),
        ),
      ) as JsonObject;
    },
  };
}
