import { fileNameOf, isJsonObject, isPlainRecord, type JsonObject } from '@zorlen/core';
import { fffProcessOf, type MachineDirectoryEntry } from '@zorlen/runtime/machines';
import { artifactReference, summarize } from './program.ts';
import type { JobPlan, PlanningDependencies, PlanTarget, PlanWarning } from './plan.ts';
import type { AppliedChoices, MachinePreferences, SlicingPreferences } from './preferences.ts';
import { mapFilaments, slotForColor } from './filaments.ts';
import { asksFor, chosenSetup, type ChosenSetup, type LoadedSlot } from './setup.ts';

/** The exports that make what a machine takes, by the ending of its programs. */
const sliceFormats = ['gcode.3mf', 'gcode'] as const;

/** The format in which a model is sliced for the machine. */
export function sliceFormatOf({ name, descriptor }: MachineDirectoryEntry): string {
  const { jobs } = descriptor.capabilities;
  const accepts = jobs.type === 'supported' ? jobs.accepts : [];
  for (const { extensions = [] } of accepts) {
    const format = sliceFormats.find((one) => extensions.includes(`.${one}`));
    if (format !== undefined) return format;
  }
  const types = accepts.map(({ mediaType }) => mediaType).join(', ') || 'no jobs';
  throw new Error(
    `Qiv cannot slice into anything ${name} accepts (${types}); name a finished program with artifact.`,
  );
}

/** Slicers may name all their files alike, while people choose between prints by their names. */
export function programNameOf(
  targetFile: string,
  format: string,
  modelExtensions: readonly string[],
): string {
  const name = fileNameOf(targetFile);
  const endings = modelExtensions
    .map((extension) => `.${extension}`)
    .filter((ending) => name.toLowerCase().endsWith(ending));
  const longest = Math.max(0, ...endings.map(({ length }) => length)); // ".replicad.ts", not ".ts"
  return `${name.slice(0, name.length - longest)}.${format}`;
}

/** Whether the printer is one that Bambu Studio slices for. */
export const isForBambuStudio = (machine: MachineDirectoryEntry) => asksFor(machine, 'amsMapping');

export interface PrintRequest {
  readonly toolCallId: string;
  readonly targetFile: string;
  readonly applied: AppliedChoices;
  readonly preferences: SlicingPreferences | undefined;
  /** Whether Bambu Studio is installed, and slices for this printer. */
  readonly bambuStudio: boolean;
  readonly plates: readonly string[];
  /** Has Bambu Studio print all colours with one filament. */
  readonly singleFilament?: boolean | undefined;
  /** Finds Bambu Studio's preset for a filament. Absent when the agent has named the filaments. */
  readonly presetFor?: ((slot: LoadedSlot) => Promise<FilamentPreset>) | undefined;
  readonly signal: AbortSignal;
}

export interface FilamentPreset {
  readonly name: string;
  /** The preset by the tray's number, when the person has saved it. */
  readonly saved: JsonObject;
}

const MAX_SOURCES = 500; // the host keeps every job, and shows them all when it starts

/** Slices a model for the machine as it is, and plans the print. */
export async function planPrint(
  dependencies: PlanningDependencies,
  target: PlanTarget,
  request: PrintRequest,
): Promise<JobPlan> {
  const { machine } = target;
  const { name, descriptor } = machine;
  const { applied, preferences, toolCallId, targetFile, signal } = request;
  if (!fffProcessOf(descriptor.capabilities)) {
    throw new Error(
      `${name} has no fff process, so nothing is sliced for it; request_job runs a finished program named by artifact.`,
    );
  }
  const { plate } = applied.choices;
  const setup = chosenSetup(machine, { requestedPlate: plate, preferences });
  const to = sliceFormatOf(machine);
  const programName = programNameOf(targetFile, to, dependencies.modelExtensions);
  const options = sliceOptions(target, setup, request);
  let { machinePreferences } = applied;
  const slice = async (id: string, chosen: JsonObject) => {
    const call = { toolCallId: id, targetFile, to, options: chosen, signal };
    const { path, bytes, warnings, sources } = await exportSlice(
      dependencies,
      call,
      machinePreferences,
    );
    const reference = { path, bytes, projectId: dependencies.projectId };
    const { artifact, container } = artifactReference(machine, reference);
    const summary = await summarize(dependencies, { name: programName, bytes, container });
    return {
      artifact,
      program: summary.program,
      warnings: [...warnings, ...summary.warnings],
      sources,
    };
  };
  let sliced = await slice(toolCallId, options);
  const slots = slotsOf(sliced.program.facts['colors'], {
    machine,
    setup,
    preferences,
    // Bambu Studio gives a model without a colour that of the filament's preset.
    isModelsOwn: !request.bambuStudio,
  });
  const presets = await filamentPresets(slots, setup, request);
  if (presets) {
    // Only the slice tells which colours there are, and so which spools are used.
    machinePreferences = withFilaments(machinePreferences, presets);
    const filaments = presets.map(({ name }) => name);
    const bambuStudio = { ...(options['bambuStudio'] as JsonObject), filaments };
    sliced = await slice(`${toolCallId}-filaments`, { ...options, bambuStudio });
  }
  const { artifact, program, warnings, sources } = sliced;
  // A saved plate is the person's own word.
  const isSaved = applied.machinePreferences?.applied['plate'] !== undefined;
  const isStated = setup.plate !== undefined && setup.plate === plate && !isSaved;
  return {
    artifact,
    configuration: setup.configure(slots),
    program: {
      ...program,
      facts: {
        ...program.facts,
        // The person decides perhaps days later, in another window.
        ...(warnings.length > 0 && { warnings: warnings.map(({ message }) => message) }),
        ...(sources && { sources }),
      },
    },
    ...(isStated && { statedPlate: plate }),
    ...(machinePreferences && { machinePreferences }),
    ...(warnings.length > 0 && { warnings }),
  };
}

/** The preset of each colour's filament; nothing when the one that was sliced with suits them all. */
async function filamentPresets(
  slots: readonly LoadedSlot[],
  { loaded }: ChosenSetup,
  { bambuStudio, presetFor }: Pick<PrintRequest, 'bambuStudio' | 'presetFor'>,
): Promise<readonly FilamentPreset[] | undefined> {
  const isAsLoaded = ({ materialId, profileId }: LoadedSlot) =>
    materialId === loaded?.materialId && profileId === loaded.profileId;
  if (!bambuStudio || !presetFor || slots.every(isAsLoaded)) return undefined;
  const presets: FilamentPreset[] = [];
  for (const slot of slots) presets.push(await presetFor(slot));
  return presets;
}

function withFilaments(
  preferences: MachinePreferences | undefined,
  presets: readonly FilamentPreset[],
): MachinePreferences | undefined {
  if (!preferences) return undefined;
  const { filaments: _, ...applied } = preferences.applied;
  const saved = Object.assign({}, ...presets.map((one) => one.saved)) as JsonObject;
  const isAny = Object.keys(saved).length > 0;
  return { ...preferences, applied: { ...applied, ...(isAny && { filaments: saved }) } };
}

/** Each colour of several needs a slot of its own. A slot that the person has saved is for all that have one colour. */
function slotsOf(
  colors: unknown,
  {
    machine,
    setup: { loaded, loadedAs },
    preferences,
    isModelsOwn,
  }: {
    readonly machine: MachineDirectoryEntry;
    readonly setup: ChosenSetup;
    readonly preferences: SlicingPreferences | undefined;
    /** Whether a single colour is the model's. */
    readonly isModelsOwn: boolean;
  },
): readonly LoadedSlot[] {
  if (!loaded) return [];
  if (!Array.isArray(colors) || colors.length < 2) {
    const [color] = Array.isArray(colors) ? colors.map(String) : [];
    const isGiven = color === undefined || !isModelsOwn || loadedAs === 'saved';
    const isInUse = loadedAs === 'in-use';
    return [isGiven ? loaded : slotForColor(color, { loaded, isInUse }, machine)];
  }
  const { materialId } = loaded;
  const slotsByColor = preferences?.material?.slotsByColor;
  return mapFilaments(colors.map(String), machine, { slotsByColor, materialId });
}

export function sliceOptions(
  { machine, provider }: PlanTarget,
  { plate, loaded }: ChosenSetup,
  {
    applied,
    bambuStudio,
    plates,
    singleFilament,
  }: Pick<PrintRequest, 'applied' | 'bambuStudio' | 'plates' | 'singleFilament'>,
): JsonObject {
  const { name } = machine;
  const { preset, options = {}, bambuStudio: own = {} } = applied.choices;
  if (!bambuStudio) {
    if (own.profiles || own.settings) {
      throw new Error(
        `Bambu Studio does not slice for ${name} on this host, so profiles and settings do not apply; use options instead (get_print_profiles says why).`,
      );
    }
    const { buildVolume, ...facts } = referenceOptions(machine);
    return {
      ...facts,
      ...(plate !== undefined && { plate }),
      ...(loaded && { material: loaded.materialId }),
      ...options,
      ...(preset !== undefined && { preset }),
      // No choice makes the printer larger, or slices for another one.
      ...(buildVolume !== undefined && { buildVolume }),
      engine: 'reference',
    };
  }
  if (Object.keys(options).length > 0) {
    throw new Error(
      `Bambu Studio slices for ${name}, so options do not apply; set Bambu Studio settings instead, with keys from get_print_profiles.`,
    );
  }
  if (plate !== undefined && !plates.includes(plate)) {
    throw new Error(
      `Bambu Studio has no build plate "${plate}"; ask the person which plate is installed, then pass plate as one of ${plates.join(', ')}.`,
    );
  }
  return {
    engine: 'bambu-studio',
    bambuStudio: {
      ...own.profiles,
      ...(plate !== undefined && { plate }),
      ...(own.settings && { settings: own.settings }),
      ...(singleFilament === true && { singleFilament }),
      hints: bambuHints({ machine, provider }, { preset, plate, plates, loaded }),
    } as JsonObject,
  };
}

/** What the printer itself tells, for whoever chooses presets by it. */
export function bambuHints(
  { machine }: PlanTarget,
  {
    preset,
    plate,
    plates,
    loaded,
  }: {
    readonly preset?: string | undefined;
    readonly plate?: string | undefined;
    readonly plates: readonly string[];
    readonly loaded: LoadedSlot | undefined;
  },
): JsonObject {
  const nozzleDiameter = nozzleDiameterOf(machine);
  const { tray: slot, materialId, profileId } = loaded ?? {};
  return {
    model: machine.descriptor.model,
    ...(nozzleDiameter !== undefined && { nozzleDiameter }),
    ...(preset !== undefined && { preset }),
    ...(plate !== undefined && plates.includes(plate) && { plate }),
    materials:
      slot === undefined
        ? []
        : [
            {
              slot,
              ...(materialId !== undefined && { materialId }),
              ...(profileId !== undefined && { profileId }),
            },
          ],
  };
}

/** The nozzle's diameter in millimetres. */
function nozzleDiameterOf({ descriptor }: MachineDirectoryEntry): number | undefined {
  const [nozzle] = descriptor.capabilities.components.flatMap(({ nozzles = [] }) => nozzles);
  const value = nozzle?.diameter.value;
  return typeof value === 'number' ? value : undefined;
}

/** What the built-in slicer has to know of a printer. */
function referenceOptions(machine: MachineDirectoryEntry): JsonObject {
  const { axes } = machine.descriptor.capabilities;
  const lengthOf = (axis: string) => {
    const travel = axes.find(({ id }) => id === axis)?.travel;
    return travel && travel.max - travel.min;
  };
  const [width, depth, height] = ['x', 'y', 'z'].map(lengthOf);
  const nozzleDiameter = nozzleDiameterOf(machine);
  return {
    printerModel: machine.descriptor.model,
    ...(nozzleDiameter !== undefined && { nozzleDiameter }),
    ...(width && depth && height ? { buildVolume: { width, depth, height } } : {}),
  };
}

async function exportSlice(
  { exportModel, readArtifact }: PlanningDependencies,
  call: Parameters<PlanningDependencies['exportModel']>[0],
  machinePreferences: MachinePreferences | undefined,
): Promise<{
  readonly path: string;
  readonly bytes: Uint8Array;
  readonly warnings: readonly PlanWarning[];
  /** What the model was sliced from, as far as it is told. */
  readonly sources: JsonObject | undefined;
}> {
  const { content, isError } = await exportModel(call);
  const { files, warnings, message, sourceRevision } = isPlainRecord(content) ? content : {};
  const file = Array.isArray(files) && !isError ? files[0] : undefined;
  const path = isPlainRecord(file) ? file['artifactPath'] : undefined;
  if (typeof path !== 'string') {
    const reason = typeof message === 'string' ? message : 'no artifact was produced';
    const hint = preferencesHint(machinePreferences);
    throw new Error(`Slicing ${call.targetFile} failed: ${reason}${hint}`);
  }
  const bytes = await readArtifact({ path, signal: call.signal });
  return {
    path,
    bytes,
    warnings: Array.isArray(warnings) ? (warnings as PlanWarning[]) : [],
    sources: isJsonObject(sourceRevision) ? keptSources(sourceRevision) : undefined,
  };
}

function keptSources({ entry, files }: JsonObject): JsonObject | undefined {
  if (entry === undefined || !isJsonObject(files)) return undefined;
  // Each installation changes these. What a model uses of a package is among its sources, too.
  const { 'package.json': _, 'package-lock.json': __, ...others } = files;
  return Object.keys(others).length > MAX_SOURCES ? undefined : { entry, files: others };
}

/** Tells a saved choice from the agent's own, where something doesn't suit. */
export function preferencesHint(preferences: MachinePreferences | undefined): string {
  if (!preferences || Object.keys(preferences.applied).length === 0) return '';
  const { path, profileName, applied } = preferences;
  return ` (the person’s saved profile “${profileName}” in ${path} set ${Object.keys(applied).join(', ')})`;
}
