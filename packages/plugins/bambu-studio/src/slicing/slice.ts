/*
 * Slices parts with the installed program, in one run or two. The request is checked and its
 * presets are made complete, then a first run lets the program arrange the parts. If the result
 * shows them too near the prime tower, the meshes themselves are moved and a second run keeps them
 * in place, with the tower pinned to its earlier position. Each run has its own temporary folder,
 * which is removed however the run ends.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { JsonObject } from '@zorlen/core';
import { bambuPlates, fewerColorsAdvice, type BambuPlate } from '../choices.ts';
import { maximumArchiveBytes } from '../container/limits.ts';
import { BambuStudioError, presetNotFound } from '../errors.ts';
import type { BambuStudioInstallation } from '../presets/installation.ts';
import { openBambuPresets } from '../presets/library.ts';
import type { BambuStudioSelection } from '../presets/picks.ts';
import { applySettings, type BambuSettings } from '../settings/apply.ts';
import { overlaps } from './plate-geometry.ts';
import { measurePlate, moveClearOfTower, towerClearance } from './prime-tower.ts';
import { run } from './run.ts';
import { moveStl } from './stl.ts';

export interface SlicePart {
  /** A binary STL file, in millimetres. */
  readonly stl: Uint8Array;
  /** "#RRGGBB" */
  readonly color?: string | undefined;
}

export interface SliceRequest {
  readonly install: BambuStudioInstallation;
  readonly selection: BambuStudioSelection;
  readonly settings?: BambuSettings | undefined;
  readonly parts: readonly SlicePart[];
  readonly signal: AbortSignal;
  /** Milliseconds */
  readonly sliceTimeout?: number;
}

const SLICE_TIMEOUT = 10 * 60_000;
const hexColor = /^#[0-9a-f]{6}$/i;
const outputName = 'plate.gcode.3mf';

/** Slices with an installed Bambu Studio. Gives its ".gcode.3mf" file. */
export async function sliceWithBambuStudio(
  request: SliceRequest,
): Promise<{ readonly archive: Uint8Array<ArrayBuffer> }> {
  // Comes before any preset is read or program started; resolvePresets also relies on it for at
  // least one filament.
  const plate = checkedPlate(request);
  const presets = await resolvePresets(request, plate);
  const archive = await runOnce(request, presets, { arranges: true });
  const measured = measurePlate(archive);
  // One run is enough for a plate without a measurable tower, or with a gap of at least the
  // clearance.
  if (!measured || !overlaps(measured.tower, measured.arranged, towerClearance)) return { archive };

  const { parts, selection } = request;
  const move = moveClearOfTower(measured, presets.machine, { parts, printer: selection.printer });
  // The first archive is kept when no move can be worked out; too little room throws instead.
  if (!move) return { archive };
  const moved = parts.map((part) => ({ ...part, stl: moveStl(part.stl, move.dx, move.dy) }));
  // Pins the tower where the first run had it, because the move was computed against that place. A
  // coordinate that the settings lack is left out, so the preset's own value stands.
  const process = {
    ...presets.process,
    ...(move.towerX !== undefined && { wipe_tower_x: move.towerX }),
    ...(move.towerY !== undefined && { wipe_tower_y: move.towerY }),
  };
  const placed = { ...request, parts: moved };
  // Arranging must be off, or the program would place the parts anew and undo the move.
  const placedArchive = await runOnce(placed, { ...presets, process }, { arranges: false });
  const result = measurePlate(placedArchive);
  // Stricter than needed would be wrong here: with a clearance of 0, a gap smaller than 5 mm still
  // passes, and just a real overlap fails.
  if (result && overlaps(result.tower, result.arranged, 0)) {
    throw sliceFailed(
      `Bambu Studio could not slice: it put the model into its prime tower. ${fewerColorsAdvice}, or place the model in Bambu Studio itself.`,
    );
  }
  return { archive: placedArchive };
}

export function checkedPlate({
  selection,
  parts,
}: Pick<SliceRequest, 'selection' | 'parts'>): BambuPlate {
  const plate = bambuPlates.find(({ id }) => id === selection.plate);
  if (!plate) throw presetNotFound(`Bambu Studio has no plate "${selection.plate}".`);
  if (selection.filaments.length === 0) {
    throw presetNotFound('A slice needs at least one filament.');
  }
  if (parts.length === 0) throw sliceFailed('A slice needs at least one part.');
  // A part without a colour is fine; one with a colour needs six hex digits, in either case.
  const wrong = parts.find(({ color }) => color !== undefined && !hexColor.test(color));
  if (!wrong) return plate;
  const message = `The filament colour "${wrong.color}" is not #RRGGBB.`;
  throw new BambuStudioError('BAMBU_STUDIO_SETTINGS_INVALID', message);
}

interface WrittenPresets {
  readonly machine: JsonObject;
  readonly process: JsonObject;
  /** One filament for each colour. */
  readonly filaments: readonly JsonObject[];
}

async function resolvePresets(
  { install, selection, settings, parts }: SliceRequest,
  plate: BambuPlate,
): Promise<WrittenPresets> {
  const { printer, process, filaments } = selection;
  const { resolve } = await openBambuPresets(install);
  const machine = resolve('machine', printer);
  const colors = colorsOf(parts);
  // Filaments go with colours by position, and the last one serves for the rest: three colours
  // with filaments A and B give A, B, B.
  const names = colors.map((_, index) => filaments[index] ?? filaments.at(-1)!);
  const changed = applySettings(
    resolve('process', process),
    names.map((name) => resolve('filament', name)),
    settings,
  );
  // The type goes before the spread and the plate after it, so a preset's own type would win while
  // its bed type is replaced. A filament keeps its own colour if its parts have none.
  return {
    machine: { type: 'machine', ...forCommandLine(machine, printer) },
    process: {
      type: 'process',
      ...forCommandLine(changed.process, process, printer),
      curr_bed_type: plate.name,
    },
    filaments: changed.filaments.map((values, index) => ({
      type: 'filament',
      ...forCommandLine(values, names[index]!, printer),
      ...(colors[index] !== undefined && { filament_colour: [colors[index]] }),
    })),
  };
}

/** Parts without a colour share a filament of their own. */
function colorsOf(parts: readonly SlicePart[]): (string | undefined)[] {
  // Capitals make "#00ff00" and "#00FF00" one colour, and the Set keeps the order of first
  // appearance. That order numbers the filaments, in the presets as well as on the command line.
  return [...new Set(parts.map(({ color }) => color?.toUpperCase()))];
}

/** The command line takes complete presets only, and none that it believes to be for other printers. */
export function forCommandLine(values: JsonObject, name: string, printer?: string): JsonObject {
  const { compatible_printers: compatible } = values;
  // Leaves the list alone if it is absent or empty, names the printer already, or no printer was
  // given, as for the machine preset.
  const isMissing =
    printer !== undefined &&
    Array.isArray(compatible) &&
    compatible.length > 0 &&
    !compatible.includes(printer);
  return {
    ...values,
    name,
    from: 'system',
    instantiation: 'true',
    ...(isMissing && { compatible_printers: [...compatible, printer] }),
  };
}

async function runOnce(
  { install, parts, signal, sliceTimeout = SLICE_TIMEOUT }: SliceRequest,
  { machine, process, filaments }: WrittenPresets,
  { arranges }: { readonly arranges: boolean },
): Promise<Uint8Array<ArrayBuffer>> {
  // A fresh folder for each run keeps the fixed file names below from clashing between slices at
  // the same time.
  const cwd = await mkdtemp(join(tmpdir(), 'qiv-bambu-studio-slice-'));
  try {
    const filamentFiles = filaments.map((_, index) => `filament-${index + 1}.json`);
    const partFiles = parts.map((_, index) => `part-${index + 1}.stl`);
    const writeJson = (name: string, values: JsonObject) =>
      writeFile(join(cwd, name), JSON.stringify(values));
    await writeJson('machine.json', machine);
    await writeJson('process.json', process);
    for (const [index, name] of filamentFiles.entries()) await writeJson(name, filaments[index]!);
    for (const [index, name] of partFiles.entries()) {
      await writeFile(join(cwd, name), parts[index]!.stl);
    }
    const colors = colorsOf(parts);
    // Filament ids count from 1, in the order of the filament files. Parts in red, no colour and
    // red give 1,2,1.
    const ids = parts.map(({ color }) => colors.indexOf(color?.toUpperCase()) + 1);
    const args = [
      ['--load-settings', 'machine.json;process.json'],
      ['--load-filaments', filamentFiles.join(';')],
      ['--load-filament-ids', ids.join(',')],
      ['--slice', '1'],
      ['--arrange', arranges ? '1' : '0'],
      parts.length > 1 ? ['--assemble'] : [], // or each would get a place of its own
      ['--export-3mf', outputName],
      partFiles,
    ].flat();
    const { code, log } = await run(install.executable, args, { cwd, signal, sliceTimeout });
    // A program ended by a signal has no code, and undefined fails this check too.
    if (code !== 0) throw sliceFailed(`Bambu Studio could not slice: ${reasonIn(log, code)}`);
    return await readArchive(join(cwd, outputName));
  } finally {
    // Runs after failures as well. By then run() has settled, so the program no longer writes
    // here.
    await rm(cwd, { recursive: true, force: true });
  }
}

function reasonIn(log: string, code: number | undefined): string {
  // Takes the last line of the log as the reason. An empty log gives an empty text, for which the
  // exit code steps in.
  const last = log.trim().split('\n').at(-1)?.trim();
  return last || (code === undefined ? 'it was ended.' : `it ended with code ${code}.`);
}

async function readArchive(path: string): Promise<Uint8Array<ArrayBuffer>> {
  // A file that can't be found counts as empty, so both cases give the same message.
  const size = await stat(path).then(
    (found) => found.size,
    () => 0,
  );
  if (size === 0) throw sliceFailed('Bambu Studio ended without a print program.');
  // Checked by size on disk, before the whole file is taken into memory.
  if (size > maximumArchiveBytes) throw sliceFailed('The print program is too large to be read.');
  return new Uint8Array(await readFile(path));
}

function sliceFailed(message: string): BambuStudioError {
  return new BambuStudioError('BAMBU_STUDIO_SLICE_FAILED', message);
}
