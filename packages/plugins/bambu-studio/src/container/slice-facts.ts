import { SlicedContainerError } from './errors.ts';
import { maximumFilamentColors } from './limits.ts';

/** What a program's settings say of the printer that it is for. */
export interface SliceFacts {
  readonly filamentTypes: readonly string[];
  /** The filaments' diameters in millimetres, like the nozzle's. */
  readonly filamentDiameters: readonly number[];
  readonly printerModel?: string;
  readonly nozzleDiameter?: number;
}

export function assertSliceFacts(facts: SliceFacts): void {
  const { filamentTypes, filamentDiameters, printerModel, nozzleDiameter } = facts;
  const isValid =
    filamentTypes.length <= maximumFilamentColors &&
    filamentDiameters.length <= maximumFilamentColors &&
    filamentTypes.every(isSettingText) &&
    filamentDiameters.every(isMillimetres) &&
    (printerModel === undefined || isSettingText(printerModel)) &&
    (nozzleDiameter === undefined || isMillimetres(nozzleDiameter));
  if (!isValid) throw new SlicedContainerError('SLICER_CONTAINER_SETTING_INVALID');
}

/** One line that people can be shown. */
const settingText = /^[^\p{Cc}\p{Cs}]{1,256}$/u;

function isSettingText(text: string): boolean {
  return settingText.test(text);
}

function isMillimetres(value: number): boolean {
  return value > 0 && value <= 100;
}
