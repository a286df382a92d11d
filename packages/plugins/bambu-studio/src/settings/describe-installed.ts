/*
 * Finds the installed program, loads the catalog for a printer, picks presets from it and
 * describes what the picked ones set. The selection holds only names, so the library has to
 * resolve them to full presets before the schema can be built. Without an installation it fails
 * before a catalog or library is loaded.
 */
import { isPlainRecord, type JsonObject } from '@zorlen/core';
import { BambuStudioError } from '../errors.ts';
import { loadBambuStudioCatalog } from '../presets/catalog.ts';
import { findBambuStudio } from '../presets/installation.ts';
import { openBambuPresets } from '../presets/library.ts';
import {
  resolveBambuStudioSelection,
  type BambuStudioHints,
  type NamedPresets,
} from '../presets/picks.ts';
import { buildBambuSettingsSchema } from './schema.ts';

export interface InstalledPresets {
  /** The presets that suit the hints or are named. */
  readonly selection: JsonObject;
  /** The names of all that could be chosen. */
  readonly presets: JsonObject;
  /**
   * By scope, group and key, such as values.process.quality.layer_height.
   */
  readonly values: JsonObject;
  readonly schema: JsonObject;
}

/** Tells which presets of the installed Bambu Studio suit a printer, and what they set. */
export async function describeInstalledPresets({
  hints,
  profiles,
}: {
  readonly hints: JsonObject;
  readonly profiles: JsonObject;
}): Promise<InstalledPresets> {
  const installation = await findBambuStudio();
  if (!installation) {
    throw new BambuStudioError(
      'BAMBU_STUDIO_UNAVAILABLE',
      'Bambu Studio is not installed on this host.',
    );
  }
  const { model, nozzleDiameter } = hints as unknown as BambuStudioHints;
  const { printer } = profiles;
  // A printer named in the profiles decides alone here; the model and nozzle of the hints count
  // only when no such text is given.
  const catalog = await loadBambuStudioCatalog(
    installation,
    typeof printer === 'string' ? { printer } : { model, nozzleDiameter },
  );
  const selection = resolveBambuStudioSelection(
    catalog,
    hints as unknown as BambuStudioHints,
    profiles as NamedPresets,
  );
  const library = await openBambuPresets(installation);
  // Only the first filament is described, even when more are selected, and the selection must have
  // at least one.
  const { values, schema } = buildBambuSettingsSchema({
    process: library.resolve('process', selection.process),
    filament: library.resolve('filament', selection.filaments[0]!),
  });
  const namesOf = (summaries: readonly { readonly name: string }[]) =>
    summaries.map(({ name }) => name);
  return {
    selection: { ...selection, filaments: [...selection.filaments] },
    presets: {
      printers: namesOf(catalog.printers),
      processes: namesOf(catalog.processes),
      filaments: namesOf(catalog.filaments),
    },
    values: isPlainRecord(values) ? (values as JsonObject) : {},
    schema,
  };
}
