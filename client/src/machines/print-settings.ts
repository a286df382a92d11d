/*
 * Reads and saves what a project keeps for the prints of one type of printer, and turns it into
 * the fields of a form. `readPrintSettings` joins the saved values with the choices that the
 * machine offers. Its result goes back to `savePrintSettings` unchanged, which takes from it the
 * names of the fields to look for and the old values that the form doesn't show. Both reach the
 * project's files through `withOwner`, so an owner lives for one reading or one saving.
 */
import type { JsonObject } from '@zorlen/core';
import { presetLayerHeights } from '@zorlen/bambu-studio-plugin/choices';
import type { MachineSettingsOwner, SlicingPreferences } from '@zorlen/chat/machine-settings';
import {
  fffProcessOf,
  type MachineDirectoryEntry,
  type MachineProviderDescriptor,
} from '@zorlen/runtime/machines';
import type { Project } from '../project/project.ts';
import { slotsOf } from './filaments.ts';
import {
  labelOf,
  parameterFieldsOf,
  type Choice,
  type ParameterField,
} from './parameter-fields.ts';

/** What is saved in a project for the prints of one type of printer. */
export interface PrintSettings {
  readonly provider: MachineProviderDescriptor;
  readonly saved: SlicingPreferences;
  readonly fields: readonly ParameterField[];
}

// The settings' code is loaded on first use, since most people who open the panel change no settings.
export const loadSettings = () => import('@zorlen/chat/machine-settings');

export async function readPrintSettings(
  project: Project,
  entry: MachineDirectoryEntry,
  provider: MachineProviderDescriptor,
): Promise<PrintSettings> {
  const { readProjectMachinePreferences } = await loadSettings();
  // The controller is dropped at once, so this reading can't be called off and runs to its end.
  const { signal } = new AbortController();
  const read = await withOwner(project, (owner) =>
    readProjectMachinePreferences(owner, provider, { signal }),
  );
  const saved = read?.preferences ?? {};
  const { capabilities } = entry.descriptor;
  const { components, jobs } = capabilities;
  // Gives a list of one field or of none, so that the spread below drops a choice with nothing to
  // choose from: a printer without plates gets no "Build plate".
  const choice = (name: string, label: string, choices: readonly Choice[], initial: unknown) =>
    choices.length === 0
      ? []
      : [{ name, label, input: { kind: 'choice', choices }, isRequired: false, initial }];
  const presets = Object.entries(presetLayerHeights).map(([value, height]) => {
    return { title: `${labelOf(value)} (${height} mm)`, value };
  });
  const plates = fffProcessOf(capabilities)?.bed.plates ?? [];
  const slots = slotsOf(entry).map(({ number: value, label: title }) => ({ title, value }));
  const form =
    jobs.type === 'supported'
      ? parameterFieldsOf({ configuration: jobs.submission }, components)
      : [];
  // The names matter: `savePrintSettings` looks up what was entered by them, and treats
  // `defaultSlot` apart. Of the job's own form, the ticks alone are taken over.
  const fields = [
    ...choice('preset', 'Quality', presets, saved.preset),
    ...choice(
      'plate',
      'Build plate',
      plates.map(({ id: value, label: title }) => ({ title, value })),
      saved.plate,
    ),
    ...choice('defaultSlot', 'Filament from', slots, saved.material?.defaultSlot),
    ...withSaved(form, saved).filter(({ input }) => input.kind === 'tick'),
  ] as ParameterField[];
  return { provider, saved, fields };
}

/** The fields of a form, filled in as the person has saved them. */
export const withSaved = (fields: readonly ParameterField[], saved: SlicingPreferences) =>
  fields.map((field) => {
    // With `??`, a tick that was saved as false wins over a form's default of true. Just null and
    // undefined fall back to the default.
    const initial = (saved as JsonObject)[field.name] ?? field.initial;
    return initial === undefined ? field : { ...field, initial };
  });

/** Saves the settings, or returns the reason why they couldn't be saved. */
export async function savePrintSettings(
  project: Project,
  { provider, saved, fields }: PrintSettings,
  entered: JsonObject,
): Promise<string | undefined> {
  const { saveSlicingPreferences } = await loadSettings();
  // Goes by the fields and not by what was entered, so other names in `entered` are ignored, and a
  // field without an entry gets undefined. `defaultSlot` is split off because it is saved within
  // `material`.
  const { defaultSlot, ...values } = Object.fromEntries(
    fields.map(({ name }) => [name, entered[name]]),
  );
  // The form has no field for these. As `material` is built anew, they have to be carried over by
  // hand or they would be missing from it.
  const { slotsByColor } = saved.material ?? {};
  // The check for a number lets slot 0 through. Without slots by color, an entered slot 2 gives {
  // defaultSlot: 2 }, and no entry gives an empty object, which is passed on as undefined below.
  const material = {
    ...(slotsByColor && { slotsByColor }),
    ...(typeof defaultSlot === 'number' && { defaultSlot }),
  };
  const choices = { ...values, material: Object.keys(material).length > 0 ? material : undefined };
  const { typeId } = provider.manifest.identity;
  const outcome = await withOwner(project, (owner) =>
    saveSlicingPreferences(owner, typeId, choices),
  );
  return outcome.status === 'saved' ? undefined : outcome.message;
}

/** Opens the settings for one access: the files may be served anew before the next. */
export async function withOwner<Result>(
  project: Project,
  use: (owner: MachineSettingsOwner) => Promise<Result>,
): Promise<Result> {
  const { MachineSettingsOwner, slicingPreferences } = await loadSettings();
  const owner = new MachineSettingsOwner(await project.files, {
    definitions: [slicingPreferences],
  });
  try {
    // The `await` matters: without it, the owner would be disposed of while `use` still works with
    // it.
    return await use(owner);
  } finally {
    owner.dispose();
  }
}
