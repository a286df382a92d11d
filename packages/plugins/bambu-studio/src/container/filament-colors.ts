import { configScanBytes, maximumFilamentColors } from './limits.ts';

const TAIL_BYTES = 64 * 1024;
const filamentColorSetting = /^;[ \t]*filament_colou?r[ \t]*=(.*)$/m;
/** Opacity may follow the colour; filaments are matched without it. */
const filamentColorEntry = /^"?#([0-9a-f]{6})(?:[0-9a-f]{2})?"?$/i;

/** The "#RRGGBB" colours that the program's settings list, in the order of its filaments. */
export function readFilamentColors(gcode: Uint8Array): string[] {
  const isShort = gcode.length <= configScanBytes;
  const setting = isShort
    ? findSetting(gcode)
    : (findSetting(wholeLines(gcode.subarray(0, configScanBytes))) ??
      findSetting(gcode.subarray(-TAIL_BYTES)));
  const entries = setting?.split(';') ?? [];
  if (entries.length > maximumFilamentColors) return [];
  const colors = entries.flatMap((entry) => {
    const digits = filamentColorEntry.exec(entry.trim())?.[1];
    return digits === undefined ? [] : [`#${digits.toUpperCase()}`];
  });
  return colors.length === entries.length ? colors : []; // a gap would shift the later filaments
}

/** The window without its last line, which may be cut. */
function wholeLines(window: Uint8Array): Uint8Array {
  return window.subarray(0, window.lastIndexOf(0x0a) + 1);
}

function findSetting(window: Uint8Array): string | undefined {
  return filamentColorSetting.exec(new TextDecoder().decode(window))?.[1];
}
