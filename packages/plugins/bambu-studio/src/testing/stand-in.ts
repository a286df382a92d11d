// Plays Bambu Studio's command line, as far as it is documented.

import { readFileSync, writeFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import type { JsonObject } from '@zorlen/core';
import { writeBambuContainer } from '../container/index.ts';
import { unionRect, type PlateRect } from '../slicing/plate-geometry.ts';
import { moveStl, stlFootprint } from '../slicing/stl.ts';

/**
 * Goes into the help text, the program's header and the container alike.
 */
const VERSION = '02.00.00.95';
/**
 * The middle of the 256 mm plate in the X1 Carbon preset, for X and Y.
 */
const MIDDLE = 128;
const TOWER_SIZE = 35;

/**
 * parseArgs is strict by default, so an option that isn't listed here throws. The empty defaults
 * let the code below call split without checking for undefined.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    help: { type: 'boolean' },
    assemble: { type: 'boolean' },
    'load-settings': { type: 'string', default: '' },
    'load-filaments': { type: 'string', default: '' },
    'load-filament-ids': { type: 'string', default: '' },
    slice: { type: 'string' },
    arrange: { type: 'string' },
    'export-3mf': { type: 'string', default: '' },
  },
});

const readPreset = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as JsonObject;

if (values.help) {
  console.log(`BambuStudio-${VERSION}:\nUsage: bambu-studio [ OPTIONS ] [ file.3mf/file.stl ... ]`);
} else {
  // The function is hoisted, but readPreset and the constants it uses are not, so this call has to
  // come after them.
  slice();
}

function slice(): void {
  // The order in the argument decides which is which: the machine comes first, the process second.
  // The type field in the files isn't looked at.
  const [machine, process] = values['load-settings'].split(';').map(readPreset) as [
    JsonObject,
    JsonObject,
  ];
  const filaments = values['load-filaments'].split(';').map(readPreset);
  switch (process['stand_in']) {
    case 'hang':
      // The interval keeps the event loop alive, so the program runs until something ends it, with
      // a line on stderr every 20 ms.
      setInterval(() => console.error('still slicing'), 20);
      return;
    case 'complain':
      // 5000 characters come before the sentence that matters, so a reader that keeps just the
      // start of stderr misses it.
      console.error(`${'x'.repeat(5000)}\nThe model is above the plate.`);
      // The local process is the preset, hence globalThis. Setting exitCode lets Node flush stderr
      // before it ends.
      globalThis.process.exitCode = 206;
      return;
    // Ends with success but writes no container.
    case 'forget':
      return;
  }
  const parts = positionals.map((path) => new Uint8Array(readFileSync(path)));
  const rects = placeParts(parts, process['stand_in'] === 'center');
  // Process values replace machine values of the same name. Nothing here follows inherits, so a
  // setting that a preset merely inherits has to be in its file already.
  writeFileSync(values['export-3mf'], pack(rects, { ...machine, ...process }, filaments));
}

function placeParts(parts: readonly Uint8Array[], centers: boolean): PlateRect[] {
  // Unless asked to arrange or center, parts stay where their STL files put them.
  if (values.arrange !== '1' && !centers) return parts.map(stlFootprint);
  // The parts move as one group, which keeps the distances between them. A group from X 0 to 20
  // has its middle at 10, so dx is 118 and it ends up from 118 to 138.
  const whole = unionRect(parts.map(stlFootprint))!;
  const dx = MIDDLE - (whole.minX + whole.maxX) / 2;
  const dy = MIDDLE - (whole.minY + whole.maxY) / 2;
  // Measures the moved mesh rather than shifting the rectangle, so the result has the rounding of
  // 32-bit floats.
  return parts.map((stl) => stlFootprint(moveStl(stl, dx, dy)));
}

function pack(
  rects: readonly PlateRect[],
  settings: JsonObject,
  filaments: readonly JsonObject[],
): Uint8Array {
  // One text per filament, in the order of load-filaments. String turns a list with one entry,
  // such as ['PLA'], into "PLA".
  const ofFilaments = (key: string, usual: string) =>
    filaments.map((filament) => String(filament[key] ?? usual));
  const colors = ofFilaments('filament_colour', '#FFFFFF');
  const types = ofFilaments('filament_type', 'PLA');
  // Every part is one trip around its rectangle. Filament ids count from 1 and tools from 0, so
  // the ids "2,1" give T1 for the first part and T0 for the second.
  const lines = rects.flatMap(({ minX, minY, maxX, maxY }, index) => [
    `T${Number(values['load-filament-ids'].split(',')[index]) - 1}`,
    `G1 X${minX} Y${minY} F9000`,
    `G1 X${maxX} E1`,
    `G1 Y${maxY} E1`,
    `G1 X${minX} E1`,
    `G1 Y${minY} E1`,
  ]);
  // The config block has the "; name = value" lines that readBambuSliceFacts parses. M83 makes
  // extrusion relative, so each E1 below adds to the one before.
  const program = [
    '; HEADER_BLOCK_START',
    `; BambuStudio ${VERSION}`,
    '; model printing time: 7m 13s; total estimated time: 13m 26s',
    '; HEADER_BLOCK_END',
    '; CONFIG_BLOCK_START',
    `; filament_colour = ${colors.join(';')}`,
    `; filament_diameter = ${ofFilaments('filament_diameter', '1.75').join(',')}`,
    `; filament_type = ${types.join(';')}`,
    `; nozzle_diameter = ${String(settings['nozzle_diameter'])}`,
    `; printer_model = ${String(settings['printer_model'])}`,
    `; curr_bed_type = ${String(settings['curr_bed_type'])}`,
    `; wall_loops = ${String(settings['wall_loops'])}`,
    '; CONFIG_BLOCK_END',
    'M104 S220',
    'M83',
    'G92 X0 Y0 Z0',
    '; CHANGE_LAYER',
    '; Z_HEIGHT: 0.2',
    'G1 Z0.2 F600',
    '; FEATURE: Outer wall',
    ...lines,
  ];
  // Number also reads a list with one entry: ['110'] becomes 110, and the tower then reaches from
  // 110 to 145.
  const [towerX, towerY] = ['wipe_tower_x', 'wipe_tower_y'].map((key) => Number(settings[key]));
  // Joins bbox_objects below when there is more than one filament.
  const tower = [towerX!, towerY!, towerX! + TOWER_SIZE, towerY! + TOWER_SIZE];
  return writeBambuContainer({
    gcode: new TextEncoder().encode(`${program.join('\n')}\n`),
    clientVersion: VERSION,
    filaments: colors.map((color, index) => ({
      id: index + 1,
      type: types[index]!,
      color,
      usedMetres: 1,
      usedGrams: 3,
    })),
    plate: {
      bed_type: String(settings['curr_bed_type']),
      bbox_objects: [
        ...rects.map(({ minX, minY, maxX, maxY }, index) => ({
          name: `part ${index}`,
          bbox: [minX, minY, maxX, maxY],
        })),
        ...(colors.length > 1 ? [{ name: 'wipe_tower', bbox: tower }] : []),
      ],
    },
    settings,
  });
}
