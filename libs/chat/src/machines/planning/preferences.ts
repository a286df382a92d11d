/*
 * Reads the slicing choices saved for a type of machine, writes new ones back as edits, and lays
 * them under what the agent chose for one plan. Reading picks a profile and returns its values
 * with the whole record, since applying them later needs the profile's name and versions. Applying
 * fills just the gaps that the agent left and notes what it filled in `applied`, which travels
 * with the plan. With Bambu Studio the gaps are presets and settings; without it, the saved
 * settings become slicer options.
 */
import { randomUuid, type JsonObject, type JsonValue } from '@zorlen/core';
import { defineConfiguration } from '@zorlen/runtime';
import {
  readMachineConfiguration,
  type MachineDirectoryEntry,
  type MachineProviderDescriptor,
  type MachineSettingsRecord,
} from '@zorlen/runtime/machines';
import { z } from 'zod';
import type { MachineSettingsOwner, SettingsSettlement } from '../settings-owner.ts';
import { observedSlots, reportedPlateOf } from './setup.ts';

const settingValue = z.union([z.number(), z.boolean(), z.string(), z.null()]);
/**
 * Both ends are allowed; print.test.ts expects 254 for its external spool.
 */
const tray = z.int().min(0).max(254);

/**
 * An unknown key fails the check instead of being dropped, here and in `material`. Every field is
 * optional, so an empty object passes.
 */
const slicingSchema = z.strictObject({
  preset: z.string().optional(),
  plate: z.string().optional(),
  // Presets of Bambu Studio by name; the filament by the material that is loaded
  printer: z.string().optional(),
  process: z.string().optional(),
  filaments: z.record(z.string(), z.string()).optional(),
  /** Settings by the keys of the slicer that slices for the machine. */
  settings: z.record(z.string(), z.union([settingValue, z.array(settingValue)])).optional(),
  material: z
    .strictObject({
      defaultSlot: tray.optional(),
      /** The tray of each colour of a model, by "#rrggbb" in lower case. */
      slotsByColor: z.record(z.string(), tray).optional(),
    })
    .optional(),
  bedLeveling: z.boolean().optional(),
  flowCalibration: z.boolean().optional(),
  timelapse: z.boolean().optional(),
});
export type SlicingPreferences = z.infer<typeof slicingSchema>;

/** What a person may save for the prints of a type of machine. */
export const slicingPreferences = defineConfiguration({
  id: 'qiv.slicing',
  version: '1',
  schema: slicingSchema,
  ui: { version: 1 },
});

/**
 * What the person has saved for the machine. It is told with a plan, so that the agent can tell a saved choice from its
 * own.
 */
export interface MachinePreferences {
  readonly path: string;
  readonly typeId: string;
  readonly profileId: string;
  readonly profileName: string;
  /**
   * Versions by configuration id, for all blocks of the profile and not just the slicing one.
   */
  readonly configurationVersions: Readonly<Record<string, string>>;
  /**
   * Holds a saved value only if it filled a gap, so it is empty when the agent chose everything
   * itself. print.ts looks for `plate` in here to tell a saved plate from a stated one.
   */
  readonly applied: JsonObject;
}

export interface SavedPreferences {
  readonly status: 'current';
  readonly preferences: SlicingPreferences;
  readonly record: MachineSettingsRecord;
  readonly profileId: string;
  readonly path: string;
}

/** What is saved for a machine's type; nothing when there is no file. */
export async function readProjectMachinePreferences(
  settings: Pick<MachineSettingsOwner, 'read' | 'pathOf'>,
  { manifest, settingsConfiguration }: MachineProviderDescriptor,
  { signal, profileId }: { readonly signal: AbortSignal; readonly profileId?: string | undefined },
): Promise<SavedPreferences | undefined> {
  const { typeId } = manifest.identity;
  const snapshot = await settings.read({ typeId, signal });
  // Without a file, the default profile simply means that nothing is saved. Asking for another
  // profile by name is an error, as ignoring it would plan with choices the person didn't mean.
  if (snapshot.status === 'absent') {
    if (profileId === undefined || profileId === 'default') return undefined;
    throw noProfile(profileId, typeId);
  }
  if (snapshot.status !== 'current') throw new Error(snapshot.message);
  const { record } = snapshot;
  const chosen = profileId ?? record.activeProfile;
  // Checks own keys, so that a name such as "constructor" isn't taken for a profile through the
  // prototype.
  if (!Object.hasOwn(record.profiles, chosen)) throw noProfile(chosen, typeId);
  const reading = await readMachineConfiguration({
    settings: record,
    profileId: chosen,
    definition: slicingPreferences,
    signal,
  });
  if (reading.status === 'refused') throw new Error(reading.message);
  // A status other than refused or current counts as no slicing choices, which still lets the
  // driver's own block tell the plate below.
  const saved = reading.status === 'current' ? (reading.values as SlicingPreferences) : {};
  // The slicing block wins. The driver's block is read only when that has no plate, so a version
  // mismatch there throws only then.
  const plate = saved.plate ?? savedPlateOf(record.profiles[chosen]!, settingsConfiguration);
  return {
    status: 'current',
    preferences: { ...saved, ...(plate !== undefined && { plate }) },
    record,
    profileId: chosen,
    path: settings.pathOf(typeId),
  };
}

/** Saves choices in the profile that is in use. One without a value is left open again; others stay as they are. */
export async function saveSlicingPreferences(
  settings: Pick<MachineSettingsOwner, 'read' | 'save'>,
  typeId: string,
  choices: { readonly [Key in keyof SlicingPreferences]: SlicingPreferences[Key] | undefined },
): Promise<SettingsSettlement> {
  const snapshot = await settings.read({ typeId });
  const record = snapshot.status === 'current' ? snapshot.record : undefined;
  // Without a current record there is no active profile to ask for, and the edits go to "default".
  const profileId = record?.activeProfile ?? 'default';
  const { id, version } = slicingPreferences.manifest.source;
  const block = ['profiles', profileId, 'configurations', id];
  const made = Object.entries(choices) as [string, JsonValue | undefined][];
  const isThere = Object.hasOwn(record?.profiles[profileId]?.configurations ?? {}, id);
  const values = Object.fromEntries(made.filter(([, value]) => value !== undefined)) as JsonObject;
  // An existing block gets one edit for each key, which leaves its other values alone. A missing
  // one is made whole, with its version. For { plate: 'cool', process: undefined } the first way
  // sets `plate` and clears `process`, while the second writes a block with `plate` alone.
  const edits = isThere
    ? made.map(([key, after]) => {
        // `after` has to be left out, not set to undefined, for the edit to clear the key.
        return { path: [...block, 'values', key], ...(after !== undefined && { after }) };
      })
    : [{ path: block, after: { version, values } }];
  return settings.save({ operationId: randomUuid(), typeId, edits });
}

const noProfile = (profileId: string, typeId: string) =>
  new Error(`Saved profile ${profileId} does not exist for ${typeId}.`);

/** The driver's own settings may tell the plate, too. */
function savedPlateOf(
  { configurations }: MachineSettingsRecord['profiles'][string],
  own: MachineProviderDescriptor['settingsConfiguration'],
): string | undefined {
  const { id = '', version } = own?.source ?? {};
  const block = Object.hasOwn(configurations, id) ? configurations[id] : undefined;
  if (!block) return undefined;
  // The values are read here without a schema, so a block of another version is refused rather
  // than guessed at.
  if (block.version !== version) throw new Error('Saved configuration version is unsupported.');
  const { plate } = block.values;
  return typeof plate === 'string' ? plate : undefined;
}

export interface SlicingChoices {
  readonly preset?: string | undefined;
  readonly plate?: string | undefined;
  readonly options?: JsonObject | undefined;
  readonly bambuStudio?:
    | {
        readonly profiles?:
          | {
              readonly printer?: string | undefined;
              readonly process?: string | undefined;
              readonly filaments?: readonly string[] | undefined;
            }
          | undefined;
        readonly settings?: JsonObject | undefined;
      }
    | undefined;
}

export interface AppliedChoices {
  readonly choices: SlicingChoices;
  readonly machinePreferences?: MachinePreferences;
}

/** Lays what the agent chose over what the person has saved. */
export function applyMachinePreferences(
  saved: SavedPreferences | undefined,
  {
    machine,
    bambuStudio,
  }: { readonly machine: MachineDirectoryEntry; readonly bambuStudio: boolean },
  own: SlicingChoices,
): AppliedChoices {
  // Without `machinePreferences` the plan names no profile, and preferencesHint adds nothing to
  // errors.
  if (!saved) return { choices: own };
  const { preferences, record, profileId, path } = saved;
  const profile = record.profiles[profileId];
  if (!profile) throw noProfile(profileId, record.typeId);
  const applied: Record<string, JsonValue> = {};
  // A shallow copy, so that filling gaps doesn't change the agent's own object.
  const choices: { -readonly [Key in keyof SlicingChoices]: SlicingChoices[Key] } = { ...own };
  if (own.preset === undefined && preferences.preset !== undefined) {
    choices.preset = applied['preset'] = preferences.preset;
  }
  // A plate that the printer reports rules out the saved one, which may be out of date. A plate
  // named by the agent is kept either way.
  const isPlateSeen = reportedPlateOf(machine) !== undefined;
  if (own.plate === undefined && preferences.plate !== undefined && !isPlateSeen) {
    choices.plate = applied['plate'] = preferences.plate;
  }
  // Replaces `bambuStudio` with the merged one; the call also writes to `applied`. The agent's
  // `options` stay as they are, and sliceOptions refuses them later if there are any.
  if (bambuStudio) Object.assign(choices, withSavedPresets(preferences, { machine, own, applied }));
  else {
    const unset = unsetOf(preferences.settings, own.options);
    if (Object.keys(unset).length > 0) {
      applied['settings'] = unset;
      choices.options = { ...unset, ...own.options };
    }
  }
  const configurationVersions = Object.fromEntries(
    Object.entries(profile.configurations).map(([id, { version }]) => [id, version]),
  );
  const { typeId } = record;
  const profileName = profile.name;
  return {
    choices,
    machinePreferences: { path, typeId, profileId, profileName, configurationVersions, applied },
  };
}

/** Presets go together: those of one printer mean nothing for another. */
function withSavedPresets(
  { printer, process, filaments, settings, material }: SlicingPreferences,
  {
    machine,
    own,
    applied,
  }: {
    readonly machine: MachineDirectoryEntry;
    readonly own: SlicingChoices;
    /**
     * Filled in place for the caller; it isn't part of the result.
     */
    readonly applied: Record<string, JsonValue>;
  },
): Pick<SlicingChoices, 'bambuStudio'> {
  const { profiles = {}, settings: ownSettings } = own.bambuStudio ?? {};
  const merged: { -readonly [Key in keyof typeof profiles]: (typeof profiles)[Key] } = {
    ...profiles,
  };
  // If the agent names "A1 0.4" while "X1C 0.4" is saved, the saved process and filament are
  // passed over. The same holds when the agent names a printer and none is saved. If the agent
  // names none, the saved presets may be used.
  const isSamePrinter = profiles.printer === undefined || profiles.printer === printer;
  if (profiles.printer === undefined && printer !== undefined) {
    merged.printer = applied['printer'] = printer;
  }
  if (isSamePrinter && profiles.process === undefined && process !== undefined) {
    merged.process = applied['process'] = process;
  }
  const slots = observedSlots(machine);
  // Looks for the tray saved as default; if no observed slot has it, the first one decides.
  const slot = slots.find(({ tray: number }) => number === material?.defaultSlot) ?? slots[0];
  const filament = slot && filaments?.[slot.materialId];
  if (isSamePrinter && profiles.filaments === undefined && filament !== undefined) {
    merged.filaments = [filament];
    // Told by tray number here, though saved by material; a slot without a number counts as 0.
    // withFilaments in print.ts replaces this entry when the colours get presets of their own.
    applied['filaments'] = { [String(slot!.tray ?? 0)]: filament };
  }
  // Settings are merged key by key, whichever printer the agent named.
  const unset = unsetOf(settings, ownSettings);
  if (Object.keys(unset).length > 0) applied['settings'] = unset;
  const all = { ...unset, ...ownSettings };
  // Empty parts are left out, so `bambuStudio` may be an empty object.
  return {
    bambuStudio: {
      ...(Object.keys(merged).length > 0 && { profiles: merged }),
      ...(Object.keys(all).length > 0 && { settings: all }),
    },
  };
}

/**
 * A key that the agent has set counts as set even if its value is null. With { wall_loops: 3,
 * infill: 10 } saved and { infill: 20 } chosen, { wall_loops: 3 } is left.
 */
const unsetOf = (saved: SlicingPreferences['settings'] = {}, own: JsonObject = {}): JsonObject =>
  Object.fromEntries(
    Object.entries(saved).filter(([key]) => !Object.hasOwn(own, key)),
  ) as JsonObject;
