/*
 * Chooses a printer, a process, filaments and a plate from the catalog where the caller has named
 * none. The printer is settled first, because processes and filaments must be compatible with it.
 * Only system presets are chosen; the person's own are used when they are named. Candidates are
 * sorted down to their names, so the same catalog and hints give the same choice, and where
 * nothing fits, an error says what was looked for.
 */
import { matchesPrinterModel, presetLayerHeights } from '../choices.ts';
import { presetNotFound } from '../errors.ts';
import { nozzleTolerance, type BambuPresetSummary, type BambuStudioCatalog } from './catalog.ts';

export interface BambuMaterialHint {
  readonly slot: number;
  /** A type, such as "PLA". */
  readonly materialId?: string | undefined;
  /** A filament preset's `filamentId`. */
  readonly profileId?: string | undefined;
}

export interface BambuStudioHints {
  /** The printer's short name, such as "X1C". */
  readonly model: string;
  /**
   * Millimetres; 0.4 if absent.
   */
  readonly nozzleDiameter?: number | undefined;
  /**
   * A key of `presetLayerHeights`, not the name of a preset in the catalog; "standard" if absent.
   */
  readonly preset?: string | undefined;
  readonly plate?: string | undefined;
  readonly materials: readonly BambuMaterialHint[];
}

/** Presets by name, one filament for each colour, and the id of a plate. */
export interface BambuStudioSelection {
  readonly printer: string;
  readonly process: string;
  readonly filaments: readonly string[];
  readonly plate: string;
}

/**
 * An entry that is undefined counts as not named. An empty list of filaments does count as named
 * and is kept.
 */
export type NamedPresets = {
  readonly [Key in keyof BambuStudioSelection]?: BambuStudioSelection[Key] | undefined;
};

const defaultNozzleDiameter = 0.4;
/** This plate came with every printer of the last years. */
const defaultPlate = 'textured-pei';

/** What is named stays; the rest is chosen for the printer and what is loaded. */
export function resolveBambuStudioSelection(
  catalog: BambuStudioCatalog,
  hints: BambuStudioHints,
  named: NamedPresets = {},
): BambuStudioSelection {
  // A named printer is taken as it is, without a look into the catalog.
  const printer = named.printer ?? pickPrinter(catalog, hints);
  // With nothing loaded, one undefined material still yields one filament, of the default type.
  const materials = hints.materials.length > 0 ? hints.materials : [undefined];
  return {
    printer,
    process: named.process ?? pickProcess(catalog, printer, hints),
    filaments:
      named.filaments ?? materials.map((material) => pickFilament(catalog, printer, material)),
    plate: named.plate ?? hints.plate ?? defaultPlate,
  };
}

/**
 * Takes the first by name among the system printers of this model whose nozzle is within the
 * tolerance.
 */
export function pickPrinter(catalog: BambuStudioCatalog, hints: BambuStudioHints): string {
  const { model, nozzleDiameter: nozzle = defaultNozzleDiameter } = hints;
  const [printer] = catalog.printers
    .filter(
      ({ source, printerModel, nozzleDiameter }) =>
        source === 'system' &&
        printerModel !== undefined &&
        matchesPrinterModel(model, printerModel) &&
        nozzleDiameter !== undefined &&
        Math.abs(nozzleDiameter - nozzle) <= nozzleTolerance,
    )
    .toSorted(byName);
  if (printer) return printer.name;
  throw presetNotFound(
    `Bambu Studio has no printer preset for ${model} with a ${nozzle} mm nozzle.`,
  );
}

/**
 * Prefers the closest layer height, then a name with "Standard", then the order of names. A preset
 * without a known height in the table makes all distances 0, so the later rules decide.
 */
export function pickProcess(
  catalog: BambuStudioCatalog,
  printer: string,
  { preset = 'standard' }: Pick<BambuStudioHints, 'preset'>,
): string {
  const target = presetLayerHeights[preset];
  // Heights are decimal texts, whose differences would otherwise not be equal where they look so.
  const distance = ({ layerHeight = 0 }: BambuPresetSummary) =>
    target === undefined ? 0 : Math.round(Math.abs(layerHeight - target) * 1e6);
  const isStandard = ({ name }: BambuPresetSummary) => Number(name.includes('Standard'));
  const [process] = catalog.processes
    .filter(
      (one) =>
        one.source === 'system' && one.layerHeight !== undefined && compatibleWith(one, printer),
    )
    .toSorted(
      (one, other) =>
        distance(one) - distance(other) ||
        isStandard(other) - isStandard(one) ||
        byName(one, other),
    );
  if (process) return process.name;
  throw presetNotFound(`Bambu Studio has no process preset for ${printer}.`);
}

/**
 * A match by profile id goes first. If there is no id, or no suitable preset has it, the type
 * decides, which is PLA unless the material says otherwise. Types are compared in capitals, so
 * "petg" finds "PETG".
 */
export function pickFilament(
  catalog: BambuStudioCatalog,
  printer: string,
  material?: Pick<BambuMaterialHint, 'materialId' | 'profileId'>,
): string {
  const suitable = catalog.filaments
    .filter((one) => one.source === 'system' && compatibleWith(one, printer))
    .toSorted(byName);
  const { profileId, materialId = 'PLA' } = material ?? {};
  const loaded =
    profileId === undefined ? undefined : suitable.find((one) => one.filamentId === profileId);
  if (loaded) return loaded.name;
  const type = materialId.toUpperCase();
  const [filament] = suitable
    .filter(({ filamentType }) => filamentType?.toUpperCase() === type)
    .toSorted(
      (one, other) => filamentRank(one.name, type) - filamentRank(other.name, type), // stays by name
    );
  if (filament) return filament.name;
  throw presetNotFound(`Bambu Studio has no ${type} filament preset for ${printer}.`);
}

/** Of a spool that nobody has named, only the type is known. */
function filamentRank(name: string, type: string): number {
  const plain = name.toUpperCase();
  if (plain.startsWith(`GENERIC ${type}`)) return 0;
  return plain.startsWith(`BAMBU ${type} BASIC`) ? 1 : 2;
}

/**
 * No list, or an empty one, means that the preset suits every printer.
 */
function compatibleWith({ compatiblePrinters }: BambuPresetSummary, printer: string): boolean {
  return !compatiblePrinters?.length || compatiblePrinters.includes(printer);
}

/**
 * Compares code units and not by locale, so the order is the same on each computer.
 */
function byName({ name: one }: BambuPresetSummary, { name: other }: BambuPresetSummary): number {
  return one < other ? -1 : Number(one > other);
}
