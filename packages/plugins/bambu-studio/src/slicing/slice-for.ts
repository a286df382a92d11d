/*
 * Goes from someone's choices to a sliced archive: it finds the installation, loads a catalog
 * narrowed to the printer, resolves the presets in it and passes them on to the slicing. Each step
 * needs the result of the one before, and without an installation it stops at once.
 */
import { bambuPlates } from '../choices.ts';
import { BambuStudioError } from '../errors.ts';
import { loadBambuStudioCatalog } from '../presets/catalog.ts';
import { findBambuStudio } from '../presets/installation.ts';
import {
  resolveBambuStudioSelection,
  type BambuStudioHints,
  type NamedPresets,
} from '../presets/picks.ts';
import type { BambuSettings } from '../settings/apply.ts';
import { sliceWithBambuStudio, type SlicePart } from './slice.ts';

/** What a person, or the planner of a printer's jobs, has chosen. */
export interface BambuStudioChoices {
  readonly bambuStudio?:
    | (NamedPresets & {
        readonly hints?: BambuStudioHints | undefined;
        readonly settings?: BambuSettings | undefined;
      })
    | undefined;
  readonly plate?: string | undefined;
  readonly preset?: string | undefined;
}

/** Slices with the Bambu Studio of this computer, with presets for what is chosen. */
export async function sliceFor(
  { bambuStudio = {}, plate, preset }: BambuStudioChoices,
  parts: readonly SlicePart[],
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const install = await findBambuStudio();
  if (!install) {
    throw new BambuStudioError(
      'BAMBU_STUDIO_UNAVAILABLE',
      'Slicing with Bambu Studio needs the Qiv desktop app with Bambu Studio installed.',
    );
  }
  const { settings, hints: given, ...named } = bambuStudio;
  // An id that isn't among the known plates becomes undefined here, and isn't passed on.
  const knownPlate = bambuPlates.find(({ id }) => id === plate)?.id;
  // Hints that are given replace this default as a whole, so plate and preset then have no
  // influence.
  const hints = given ?? { model: 'X1C', preset, plate: knownPlate, materials: [] };
  const { model, nozzleDiameter } = hints;
  const { printer } = named;
  // A printer chosen by name takes the place of model and nozzle in the filter, so the hints can't
  // shut that printer out.
  const filter = printer === undefined ? { model, nozzleDiameter } : { printer };
  const catalog = await loadBambuStudioCatalog(install, filter);
  const selection = resolveBambuStudioSelection(catalog, hints, named);
  const { archive } = await sliceWithBambuStudio({ install, selection, settings, parts, signal });
  return archive;
}
