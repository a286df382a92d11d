/*
 * Lists the presets of an installation in short form, narrowed to the printers that a caller asks
 * for. The library is opened once, and each preset is resolved with its parents and reduced to a
 * few facts. Printers are filtered first, because their names then decide which processes and
 * filaments stay. A person's own printers are traced to the system preset they come from, so that
 * what suits that one is also listed for them. Presets that can't be resolved are left out instead
 * of failing the whole list.
 */
import type { JsonObject, JsonValue } from '@zorlen/core';
import { bambuPlates, matchesPrinterModel, type BambuPlate } from '../choices.ts';
import { BambuStudioError } from '../errors.ts';
import type { BambuStudioInstallation } from './installation.ts';
import { openBambuPresets, type BambuPresetLibrary } from './library.ts';
import type { PresetKind } from './preset-files.ts';

export interface BambuPresetSummary {
  readonly name: string;
  readonly kind: PresetKind;
  readonly source: 'system' | 'user';
  /**
   * Read from the preset's own file only, as an inherited id would be that of its parent.
   */
  readonly settingId?: string;
  // Only presets of printers have these:
  readonly printerModel?: string;
  /**
   * Millimetres, from the first entry where the preset has a list.
   */
  readonly nozzleDiameter?: number;
  // Only presets of processes and filaments have these. Without a list of printers, the preset suits all.
  readonly compatiblePrinters?: readonly string[];
  readonly layerHeight?: number;
  /**
   * May be inherited, so several presets can share one id; `pickFilament` takes the first by name
   * that suits the printer.
   */
  readonly filamentId?: string;
  readonly filamentType?: string;
}

export interface BambuStudioCatalog {
  readonly installation: BambuStudioInstallation;
  readonly printers: readonly BambuPresetSummary[];
  readonly processes: readonly BambuPresetSummary[];
  readonly filaments: readonly BambuPresetSummary[];
  /**
   * The full list of plates, whatever the filter says.
   */
  readonly plates: readonly BambuPlate[];
}

/**
 * Conditions add up: a printer must meet each one that is given, and one that is undefined doesn't
 * count.
 */
export interface CatalogFilter {
  /** The name of a printer's preset. */
  readonly printer?: string | undefined;
  /** The printer's short name, such as "X1C". */
  readonly model?: string | undefined;
  readonly nozzleDiameter?: number | undefined;
}

/** Millimetres. Nozzles are a tenth apart, and their diameters may have been inches. */
export const nozzleTolerance = 0.01;

export async function loadBambuStudioCatalog(
  installation: BambuStudioInstallation,
  filter: CatalogFilter = {},
): Promise<BambuStudioCatalog> {
  const library = await openBambuPresets(installation);
  const descendants = userPrintersByAncestor(library);
  // System presets come before the person's own, each in the order of its map. A system preset
  // counts only if its own file has the text "true" for `instantiation`. It must be read from
  // `own`, since the resolved values could carry a parent's. The person's presets need no such
  // mark.
  const summariesOf = (kind: PresetKind) =>
    (['system', 'user'] as const).flatMap((source) =>
      Array.from(library[source][kind], ([name, own]) =>
        source === 'user' || own['instantiation'] === 'true'
          ? summarize(library, { kind, name, source, own }, descendants)
          : undefined,
      ).filter((summary) => summary !== undefined),
    );
  const printers = summariesOf('machine').filter((summary) => passes(summary, filter));
  const names = new Set(printers.map(({ name }) => name));
  // A filter whose values are all undefined counts as none. Otherwise, passing `{ model: undefined
  // }` would already drop presets made for printers that aren't listed.
  const isFiltered = Object.values(filter).some((value) => value !== undefined);
  // If a filter matches no printer, `names` is empty and only presets without a list of printers
  // stay.
  const suits = ({ compatiblePrinters }: BambuPresetSummary) =>
    !isFiltered ||
    !compatiblePrinters?.length ||
    compatiblePrinters.some((name) => names.has(name));
  return {
    installation,
    printers,
    processes: summariesOf('process').filter(suits),
    filaments: summariesOf('filament').filter(suits),
    plates: bambuPlates,
  };
}

/**
 * A printer that lacks a model or a nozzle diameter fails a filter on that fact. With 0.4 asked
 * for, 0.405 passes, as it is 0.005 away, and 0.5 doesn't.
 */
function passes(summary: BambuPresetSummary, filter: CatalogFilter): boolean {
  const { printerModel, nozzleDiameter } = summary;
  return (
    (filter.printer === undefined || filter.printer === summary.name) &&
    (filter.model === undefined ||
      (printerModel !== undefined && matchesPrinterModel(filter.model, printerModel))) &&
    (filter.nozzleDiameter === undefined ||
      (nozzleDiameter !== undefined &&
        Math.abs(nozzleDiameter - filter.nozzleDiameter) <= nozzleTolerance))
  );
}

interface NamedPreset extends Pick<BambuPresetSummary, 'kind' | 'name' | 'source'> {
  readonly own: JsonObject;
}

/**
 * Tells what a preset is for, or nothing where its parents are missing: another version of the program may have had
 * them.
 */
function summarize(
  library: BambuPresetLibrary,
  { own, ...named }: NamedPreset,
  descendants: ReadonlyMap<string, readonly string[]>,
): BambuPresetSummary | undefined {
  let values: JsonObject;
  try {
    values = library.resolve(named.kind, named.name);
  } catch (error) {
    // Covers a missing parent and a cycle, which `resolve` reports alike. Other errors are
    // unexpected and go on to the caller.
    if (error instanceof BambuStudioError) return undefined;
    throw error;
  }
  const textOf = (key: string) => firstString(values[key]);
  const compatible = values['compatible_printers'];
  const printers = Array.isArray(compatible)
    ? compatible.filter((printer) => typeof printer === 'string')
    : [];
  // Spreading `false` adds nothing, so each kind gets only its own facts.
  const facts = {
    settingId: firstString(own['setting_id']),
    ...(named.kind === 'machine' && {
      printerModel: textOf('printer_model'),
      nozzleDiameter: firstNumber(values['nozzle_diameter']),
    }),
    ...(named.kind !== 'machine' &&
      printers.length > 0 && {
        compatiblePrinters: printers.flatMap((name) => [name, ...(descendants.get(name) ?? [])]),
      }),
    ...(named.kind === 'process' && { layerHeight: firstNumber(values['layer_height']) }),
    ...(named.kind === 'filament' && {
      filamentId: textOf('filament_id'),
      filamentType: textOf('filament_type'),
    }),
  };
  // Leaves the keys of unknown facts out, instead of keeping them with the value undefined.
  const present = Object.entries(facts).filter(([, value]) => value !== undefined);
  return { ...named, ...Object.fromEntries(present) };
}

/**
 * Maps the name of a system printer to the person's printers that descend from it. `summarize`
 * uses it to widen the lists of compatible printers, which would otherwise lack the person's
 * names.
 */
function userPrintersByAncestor(library: BambuPresetLibrary): Map<string, string[]> {
  const byAncestor = new Map<string, string[]>();
  for (const name of library.user.machine.keys()) {
    const ancestor = systemAncestor(library, name);
    if (ancestor) byAncestor.getOrInsertComputed(ancestor, () => []).push(name);
  }
  return byAncestor;
}

/**
 * Follows `inherits` upwards through the person's presets until a name is one of the system's. A
 * chain that ends elsewhere gives undefined, and `seen` stops one that runs in a circle.
 */
function systemAncestor({ system, user }: BambuPresetLibrary, name: string): string | undefined {
  const seen = new Set<string>();
  let current: string | undefined = name;
  while (current && !seen.has(current)) {
    if (system.machine.has(current)) return current;
    seen.add(current);
    current = firstString(user.machine.get(current)?.['inherits']);
  }
  return undefined;
}

/**
 * Settings may be a single value or a list; of a list, only the first entry counts.
 */
export function firstString(value: JsonValue | undefined): string | undefined {
  const first = Array.isArray(value) ? value[0] : value;
  return typeof first === 'string' ? first : undefined;
}

/**
 * Numbers may be written as text, so ["0.4"] gives 0.4. Blank text must be caught before `Number`,
 * which would turn it into 0; like "abc", it gives undefined.
 */
export function firstNumber(value: JsonValue | undefined): number | undefined {
  const first = Array.isArray(value) ? value[0] : value;
  const number = typeof first === 'string' && first.trim() !== '' ? Number(first) : first;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}
