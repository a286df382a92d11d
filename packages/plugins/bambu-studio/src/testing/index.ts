import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { JsonObject } from '@zorlen/core';

export interface StandIn {
  /** Belongs on the PATH. */
  readonly binDir: string;
  readonly executable: string;
  readonly resourcesDir: string;
}

/**
 * Installs a small program that takes the arguments of Bambu Studio, with a few presets in the form of its own. Its
 * "prints" are the boxes around the parts.
 */
export function installStandIn(folder: string): StandIn {
  const binDir = join(folder, 'bin');
  const resourcesDir = join(folder, 'share', 'BambuStudio');
  const executable = join(binDir, 'bambu-studio');
  const program = join(import.meta.dirname, 'stand-in.ts');
  // writeFileSync creates no folders, so bin has to exist before the script is written.
  mkdirSync(binDir, { recursive: true });
  // Without exec: the real one is started by such a script too, and has to end with it.
  writeFileSync(executable, `#!/bin/sh\n"${process.execPath}" "${program}" "$@"\nexit $?\n`, {
    mode: 0o755,
  });
  writePresets(join(resourcesDir, 'profiles'), presets);
  return { binDir, executable, resourcesDir };
}

/**
 * By kind, then by preset name. The kind also names the folder and the list in the index.
 */
export type PresetFiles = Readonly<
  Record<'machine' | 'process' | 'filament', Readonly<Record<string, JsonObject>>>
>;

/** Presets by name, with the index that lists them. */
export function writePresets(root: string, files: PresetFiles, version = '02.00.00.10'): void {
  // Each kind adds a list to this object, "machine" for example machine_list. Its sub_path entries
  // are relative to the BBL folder, not to root.
  const index: Record<string, JsonObject[string]> = { name: 'Bambulab', version };
  for (const [kind, ofKind] of Object.entries(files)) {
    index[`${kind}_list`] = Object.entries(ofKind).map(([name, values]) => {
      const path = `${kind}/${name}.json`;
      const file = join(root, 'BBL', path);
      mkdirSync(dirname(file), { recursive: true });
      // The values are spread last, so a type or name among them replaces the one set here.
      writeFileSync(file, JSON.stringify({ type: kind, name, ...values }));
      return { name, sub_path: path };
    });
  }
  // The folders made for the presets include root. With no preset at all, root has to exist
  // already.
  writeFileSync(join(root, 'BBL.json'), JSON.stringify(index));
}

/**
 * Serves as the key of the machine preset and in compatible_printers, so that both stay the same
 * text.
 */
const x1c = 'Bambu Lab X1 Carbon 0.4 nozzle';
/**
 * Spread into the process and filament presets that can be chosen. The bases have instantiation
 * 'false' instead and are named by others in inherits.
 */
const selectable = { instantiation: 'true', compatible_printers: [x1c] };

const presets: PresetFiles = {
  machine: {
    fdm_machine_common: {
      instantiation: 'false',
      machine_start_gcode: 'G28',
      gcode_flavor: 'marlin',
    },
    [x1c]: {
      instantiation: 'true',
      inherits: 'fdm_machine_common',
      setting_id: 'GM001',
      printer_model: 'Bambu Lab X1 Carbon',
      nozzle_diameter: ['0.4'],
      printable_area: ['0x0', '256x0', '256x256', '0x256'],
      bed_exclude_area: ['0x0', '18x0', '18x28', '0x28'],
    },
  },
  process: {
    fdm_process_common: {
      instantiation: 'false',
      layer_height: '0.2',
      wall_loops: '2',
      sparse_infill_density: '15%',
      enable_support: '0',
      post_process: [],
      wipe_tower_x: ['110'],
      wipe_tower_y: ['110'],
    },
    '0.20mm Standard @BBL X1C': { ...selectable, inherits: 'fdm_process_common' },
    '0.12mm Fine @BBL X1C': { ...selectable, inherits: 'fdm_process_common', layer_height: '0.12' },
    ...Object.fromEntries(
      ['hang', 'complain', 'forget', 'center'].map((does) => [
        `zz ${does}`,
        { ...selectable, inherits: 'fdm_process_common', layer_height: '0.4', stand_in: does },
      ]),
    ),
  },
  filament: {
    'Generic PLA @BBL X1C': {
      ...selectable,
      filament_id: 'GFL99',
      filament_type: ['PLA'],
      nozzle_temperature: ['220'],
    },
    'Bambu PLA Basic @BBL X1C': {
      ...selectable,
      filament_id: 'GFA00',
      filament_type: ['PLA'],
      nozzle_temperature: ['220'],
      filament_retraction_length: ['nil'],
    },
  },
};
