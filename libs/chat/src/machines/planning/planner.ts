/*
 * Makes the planner that turns a request into a job plan, or tells which presets and settings a
 * request could name. Both ways read the saved preferences, find out whether Bambu Studio slices
 * for the machine, and merge the saved choices with the request's own through
 * applyMachinePreferences. Planning then goes on to planPrint, while describing asks Bambu Studio
 * for its schema and values and has compactSettings shorten them. A finished program skips all
 * this and goes straight to planProgram.
 */
import { isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import { fffProcessOf } from '@zorlen/runtime/machines';
import type { MachineSettingsOwner } from '../settings-owner.ts';
import type { JobPlanner } from '../tools.ts';
import type { PlanningDependencies } from './plan.ts';
import { applyMachinePreferences, readProjectMachinePreferences } from './preferences.ts';
import {
  bambuHints,
  isForBambuStudio,
  planPrint,
  preferencesHint,
  type FilamentPreset,
} from './print.ts';
import { planProgram } from './program.ts';
import {
  chosenSetup,
  observedSlots,
  reportedPlateOf,
  withOnlySlot,
  type LoadedSlot,
} from './setup.ts';

/** Bambu Studio, where it is installed. */
export interface BambuStudioPlanning {
  /** The ids of its build plates. */
  readonly plates: readonly string[];
  /**
   * Asked anew for each model print or description on a machine that Bambu Studio suits, not once
   * when the planner is made.
   */
  readonly isInstalled: () => Promise<boolean>;
  /** The presets that suit the hints or are named, and their settings. */
  readonly describe: (request: {
    readonly hints: JsonObject;
    readonly profiles: JsonObject;
    readonly signal: AbortSignal;
  }) => Promise<{
    /**
     * Its "filaments" is a list of preset names; planning takes the first as the preset of the
     * slot in question.
     */
    readonly selection: JsonObject;
    readonly presets: JsonObject;
    readonly values: JsonObject;
    /**
     * Nested by scope, group and key through "properties"; the values are looked up by the same
     * scope, group and key.
     */
    readonly schema: JsonObject;
  }>;
}

export interface PlannerOptions extends PlanningDependencies {
  readonly settings: Pick<MachineSettingsOwner, 'read' | 'pathOf'>;
  /** The quality presets that every slicer has. */
  readonly presets: readonly string[];
  /**
   * Without it no machine counts as sliced by Bambu Studio, and descriptions name the "reference"
   * slicer.
   */
  readonly bambuStudio?: BambuStudioPlanning | undefined;
}

/** Makes a print of a model, or names a finished program, for the machine as it is now. */
export function createJobPlanner(options: PlannerOptions): JobPlanner {
  const { settings, bambuStudio, presets } = options;
  // Comparing with true makes a missing bambuStudio a plain false. A true result therefore proves
  // that bambuStudio is there, which the later non-null assertions rely on.
  const slicesWithStudio = async (machine: Parameters<typeof isForBambuStudio>[0]) =>
    isForBambuStudio(machine) && (await bambuStudio?.isInstalled()) === true;
  return {
    async plan({ toolCallId, machine, provider, input, singleFilament, signal }) {
      const { artifact, targetFile, profileId, plate, preset, bambuStudio: studio } = input;
      const target = { machine, provider };
      // The profile, preset and slicing options of the request aren't passed on for a finished
      // program. Past this point a targetFile must be given.
      if (artifact !== undefined)
        return planProgram(options, target, { path: artifact, plate, signal });
      const saved = await readProjectMachinePreferences(settings, provider, { signal, profileId });
      const isStudio = await slicesWithStudio(machine);
      // Only what this request asks for, kept apart from what is saved, since it is merged once
      // for the machine and again for each slot whose preset is looked up.
      const own = {
        plate,
        preset,
        options: input.options as JsonObject | undefined,
        bambuStudio: studio as Parameters<typeof applyMachinePreferences>[2]['bambuStudio'],
      };
      // Finds the filament preset for one slot by merging the preferences afresh against a view of
      // the machine made for that slot, so the result can differ from slot to slot. It needs
      // bambuStudio to be given.
      const presetFor = async (slot: LoadedSlot): Promise<FilamentPreset> => {
        const view = withOnlySlot(machine, slot);
        const applied = applyMachinePreferences(saved, { machine: view, bambuStudio: true }, own);
        const { choices, machinePreferences } = applied;
        const { plates } = bambuStudio!;
        const about = { preset: choices.preset, plate: choices.plate, plates, loaded: slot };
        const profiles = (choices.bambuStudio?.profiles ?? {}) as JsonObject;
        const hints = bambuHints(target, about);
        const { selection } = await bambuStudio!.describe({ hints, profiles, signal });
        // An empty list leaves the name undefined, which ends in the error below instead of a
        // print without a preset.
        const [name] = selection['filaments'] as readonly string[];
        if (name === undefined) {
          const hint = preferencesHint(machinePreferences);
          throw new Error(`Bambu Studio has no filament preset for ${slot.materialId}.${hint}`);
        }
        const used = machinePreferences?.applied['filaments'];
        return { name, saved: isPlainRecord(used) ? (used as JsonObject) : {} };
      };
      // A request that names its own filament profiles passes no presetFor, so no preset is looked
      // up by slot. Saved filament profiles alone don't have this effect.
      return planPrint(options, target, {
        toolCallId,
        targetFile: targetFile!,
        applied: applyMachinePreferences(saved, { machine, bambuStudio: isStudio }, own),
        preferences: saved?.preferences,
        bambuStudio: isStudio,
        plates: bambuStudio?.plates ?? [],
        singleFilament,
        ...(!own.bambuStudio?.profiles?.filaments && { presetFor }),
        signal,
      });
    },

    async describeProfiles({ machine, provider, input, signal }) {
      const { profileId, plate, profiles = {}, keys = [] } = input;
      const saved = await readProjectMachinePreferences(settings, provider, { signal, profileId });
      const isStudio = await slicesWithStudio(machine);
      const own = { plate, bambuStudio: { profiles } };
      const applied = applyMachinePreferences(saved, { machine, bambuStudio: isStudio }, own);
      const { choices, machinePreferences } = applied;
      // Shared by both answers below, so a caller learns the plates, materials and preferences
      // even where Bambu Studio can't be used.
      const about = {
        presets: [...presets],
        plates: (fffProcessOf(machine.descriptor.capabilities)?.bed.plates ?? []).map(
          ({ id }) => id,
        ),
        ...(reportedPlateOf(machine) !== undefined && { reportedPlate: reportedPlateOf(machine)! }),
        materials: observedSlots(machine).map(({ tray, materialId, color }) => {
          // A slot without a tray number is given as null, but an unknown colour is left out
          // altogether.
          return { slot: tray ?? null, materialId, ...(color !== undefined && { color }) };
        }),
        ...(machinePreferences && {
          machinePreferences: machinePreferences as unknown as JsonValue,
        }),
      };
      if (!isStudio) {
        const why = isForBambuStudio(machine)
          ? 'Bambu Studio is not installed on this host.'
          : `Bambu Studio does not slice for ${machine.name}.`;
        return { slicer: 'reference', why, ...about };
      }
      const { plates } = bambuStudio!;
      const { loaded } = chosenSetup(machine, {
        requestedPlate: choices.plate,
        preferences: saved?.preferences,
      });
      // Unlike presetFor, this hints no preset, only the plate and the loaded slot.
      const hints = bambuHints({ machine, provider }, { plate: choices.plate, plates, loaded });
      const named = (choices.bambuStudio?.profiles ?? {}) as JsonObject;
      const described = await bambuStudio!.describe({ hints, profiles: named, signal });
      return {
        slicer: 'bambu-studio',
        ...about,
        profiles: described.selection,
        available: described.presets,
        ...compactSettings(described, keys),
      };
    },
  };
}

/** The settings by group, with the choices of each, and all about those that were asked for. */
export function compactSettings(
  { values, schema }: { readonly values: JsonObject; readonly schema: JsonObject },
  asked: readonly string[],
): JsonObject {
  // All three are keyed without the scope, so the names of groups and keys must differ across
  // scopes, or a later one replaces an earlier.
  const settings: Record<string, JsonValue> = {};
  const choices: Record<string, JsonValue> = {};
  const details: Record<string, JsonValue> = {};
  for (const [scope, scopeSchema] of membersOf(schema)) {
    for (const [group, groupSchema] of membersOf(scopeSchema)) {
      // The schema leads: a group it names without values shows as an empty object, and values
      // under a group it doesn't name are left out.
      const groupValues = memberOf(memberOf(values, scope), group) ?? {};
      settings[group] = groupValues;
      for (const [key, leaf] of membersOf(groupSchema)) {
        const variants = variantsOf(leaf);
        // These are the "const" values, not the titles: variants with "grid" and "line" give
        // ["grid", "line"]. Numeric ones add nothing here, but do appear in the details.
        const titles = variants.flatMap((one) =>
          typeof one['const'] === 'string' ? one['const'] : [],
        );
        if (titles.length > 0) choices[key] = titles;
        if (!asked.includes(key)) continue;
        const { title, description, type, minimum, maximum, items } = leaf;
        // Whatever the leaf lacks is undefined here and vanishes in the JSON round trip below,
        // while null stays. A list whose items tell no type ends up with an empty object as its
        // type.
        const about = {
          scope,
          group,
          title,
          description,
          type: type === 'array' ? { list: (items as JsonObject | undefined)?.['type'] } : type,
          unit: leaf['x-qiv-unit'],
          minimum,
          maximum,
          choices:
            variants.length > 0
              ? variants.map((one) => ({ value: one['const'], title: one['title'] }))
              : undefined,
          value: memberOf(groupValues, key),
        };
        details[key] = JSON.parse(JSON.stringify(about)) as JsonObject; // without what is absent
      }
    }
  }
  // An asked key gets details only if the schema has a leaf for it, so the rest are reported back
  // instead of being dropped silently.
  const unknownKeys = asked.filter((key) => !Object.hasOwn(details, key));
  return {
    settings,
    choices,
    ...(Object.keys(details).length > 0 && { details }),
    ...(unknownKeys.length > 0 && { unknownKeys }),
  };
}

/**
 * Used at all three levels; a node without "properties" simply has no members, which ends the walk
 * there.
 */
function membersOf(schema: JsonObject): [string, JsonObject][] {
  const { properties } = schema;
  return isPlainRecord(properties) ? (Object.entries(properties) as [string, JsonObject][]) : [];
}

/**
 * Only own keys count, so a key such as "toString" doesn't yield an inherited function.
 */
const memberOf = (value: JsonValue | undefined, key: string): JsonValue | undefined =>
  isPlainRecord(value) && Object.hasOwn(value, key) ? (value[key] as JsonValue) : undefined;

/**
 * A setting's own "oneOf" comes first; a list setting has its choices on its items instead.
 */
function variantsOf({ oneOf, items }: JsonObject): readonly JsonObject[] {
  const variants = oneOf ?? (isPlainRecord(items) ? items['oneOf'] : undefined);
  return Array.isArray(variants) ? (variants as JsonObject[]) : [];
}
