import { referenceEngineLine } from '@zorlen/bambu-studio-plugin/container';
import type { TimeMark } from './print-head.ts';
import type { ReferenceSettings } from './settings.ts';

export interface SliceSummary {
  readonly layerCount: number;
  /** Millimetres */
  readonly filamentLength: number;
  readonly seconds: number;
}

/** The comments that slicers begin with, in the form in which printers and their drivers look for them. */
export function headerLines(
  settings: ReferenceSettings,
  { layerCount, filamentLength, seconds }: SliceSummary,
  color: string | undefined,
): string[] {
  const { material, printerModel, plate } = settings;
  return [
    '; HEADER_BLOCK_START',
    referenceEngineLine,
    `; total estimated time: ${describeDuration(seconds)}`,
    `; total layer number: ${layerCount}`,
    `; total filament length [mm] : ${filamentLength.toFixed(2)}`,
    '; HEADER_BLOCK_END',
    '; CONFIG_BLOCK_START',
    ...(plate === undefined ? [] : [`; curr_bed_type = ${plate}`]),
    ...(color === undefined ? [] : [`; filament_colour = ${color}`]),
    `; filament_diameter = ${settings.filamentDiameter}`,
    `; filament_type = ${material}`,
    `; layer_height = ${settings.layerHeight}`,
    `; nozzle_diameter = ${settings.nozzleDiameter}`,
    ...(printerModel === undefined ? [] : [`; printer_model = ${printerModel}`]),
    `; sparse_infill_density = ${Math.round(settings.infillDensity * 100)}%`,
    `; wall_loops = ${settings.wallCount}`,
    '; CONFIG_BLOCK_END',
  ];
}

/** Heats while the machine finds its place, and waits for both before anything is pushed out. */
export function openingLines({ nozzleTemperature, bedTemperature }: ReferenceSettings): string[] {
  return [
    `M140 S${bedTemperature}`,
    'M107',
    'G90',
    'M83', // each move tells its own filament
    'G28',
    'G1 Z10 F600',
    `M190 S${bedTemperature}`,
    `M109 S${nozzleTemperature}`,
    'G92 E0',
  ];
}

export function closingLines({ buildVolume }: ReferenceSettings, top: number): string[] {
  return [
    'G1 E-2 F2100',
    `G1 Z${Math.min(top + 10, Math.max(top, buildVolume.height)).toFixed(2)} F600`,
    'M104 S0',
    'M140 S0',
    'M107',
    'M84',
  ];
}

/**
 * The commands as printers of Bambu Lab want them: between marks, and with the share that is done and the minutes that
 * are left wherever one of them changes.
 */
export function executableBlock(
  commands: readonly string[],
  marks: readonly TimeMark[],
  seconds: number,
): string[] {
  const block = ['; EXECUTABLE_BLOCK_START'];
  let copied = 0;
  let last = '';
  const [start, end] = [
    { line: 0, seconds: 0 },
    { line: commands.length, seconds },
  ];
  for (const mark of [start, ...marks, end]) {
    for (; copied < mark.line; copied += 1) block.push(commands[copied]!);
    const share = Math.floor((mark.seconds / seconds) * 100);
    const progress = `M73 P${share} R${Math.ceil((seconds - mark.seconds) / 60)}`;
    if (progress !== last) block.push(progress);
    last = progress;
  }
  return [...block, '; EXECUTABLE_BLOCK_END'];
}

/** "1h 2m 3s" */
function describeDuration(seconds: number): string {
  const whole = Math.round(seconds);
  const parts = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  return parts.map((part, index) => `${part}${'hms'[index]}`).join(' ');
}
