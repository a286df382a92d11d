import { bambuPlates, presetLayerHeights } from '@zorlen/bambu-studio-plugin/choices';
import { CodedError, getOwn } from '@zorlen/core';
import type { SlicerOptions } from '@zorlen/runtime';

/** Lengths are millimetres, speeds millimetres a second, temperatures degrees Celsius. */
export interface ReferenceSettings {
  readonly layerHeight: number;
  readonly firstLayerHeight: number;
  readonly lineWidth: number;
  readonly wallCount: number;
  readonly infillDensity: number;
  readonly filamentDiameter: number;
  readonly nozzleDiameter: number;
  readonly nozzleTemperature: number;
  readonly bedTemperature: number;
  readonly material: string;
  /** Grams per cubic centimetre. */
  readonly density: number;
  /** The speed of the fan that cools the print, from 0 to 1. */
  readonly cooling: number;
  readonly printerModel: string | undefined;
  /** The plate's name, as the slicers know it. */
  readonly plate: string | undefined;
  /** What to know of the plate before printing this material on it. */
  readonly plateWarning: string | undefined;
  readonly buildVolume: Size;
  /** Whether buildVolume was given, so that bedWidth, bedDepth and buildHeight don't count. */
  readonly isVolumeTold: boolean;
}

export interface Size {
  readonly width: number;
  readonly depth: number;
  readonly height: number;
}

export class SlicerSettingError extends CodedError {
  declare readonly code: 'TRANSCODER_OPTIONS_INVALID';

  constructor(message: string) {
    super('TRANSCODER_OPTIONS_INVALID', message);
  }
}

/** PLA sticks to the first layer better when that is no thinner than this. */
const LEAST_FIRST_LAYER = 0.2;

interface Material {
  readonly nozzle: number;
  readonly bed: number;
  readonly cooling: number;
  /** Grams per cubic centimetre. */
  readonly density: number;
}

/** What makers of common filaments advise. */
const materials: Readonly<Record<string, Material>> = {
  PLA: { nozzle: 215, bed: 60, cooling: 1, density: 1.24 },
  PETG: { nozzle: 245, bed: 75, cooling: 0.5, density: 1.27 },
  TPU: { nozzle: 225, bed: 45, cooling: 0.7, density: 1.21 },
  // These warp or split in a draught.
  ABS: { nozzle: 250, bed: 100, cooling: 0, density: 1.04 },
  ASA: { nozzle: 255, bed: 100, cooling: 0, density: 1.07 },
};

interface Plate {
  /** By material, where the plate holds it at less heat than others do. */
  readonly beds: Readonly<Record<string, number>>;
  /** What it doesn't hold, or doesn't let go. */
  readonly unfit: readonly string[];
}

/** What the makers of printers advise for plates that aren't like the others. */
const coolPlates: Readonly<Record<string, Plate>> = {
  'Cool Plate': { beds: { PLA: 35 }, unfit: ['PETG', 'ABS', 'ASA'] },
  'Supertack Plate': { beds: { PLA: 45 }, unfit: ['TPU', 'ABS', 'ASA'] },
};

export function resolveReferenceSettings(options: SlicerOptions): ReferenceSettings {
  const { preset = 'standard', nozzleDiameter = 0.4, infillDensity = 0.15 } = options;
  const layerHeight = options.layerHeight ?? getOwn(presetLayerHeights, preset);
  if (layerHeight === undefined) {
    const known = Object.keys(presetLayerHeights).join(', ');
    throw new SlicerSettingError(`There is no quality preset "${preset}". Choose one of ${known}.`);
  }
  const { material = 'PLA', bedWidth: width, bedDepth: depth, buildHeight: height } = options;
  const [polymer = ''] = material.toUpperCase().split(/[^A-Z]/); // of "PLA-CF" or "PETG HF"
  const advised = getOwn(materials, polymer);
  const nozzleTemperature = options.nozzleTemperature ?? advised?.nozzle;
  const plate = bambuPlates.find(({ id }) => id === options.plate)?.name ?? options.plate;
  const { beds, unfit } = getOwn(coolPlates, plate ?? '') ?? { beds: {}, unfit: [] };
  const coolBed = options.bedTemperature === undefined ? getOwn(beds, polymer) : undefined;
  const bedTemperature = options.bedTemperature ?? coolBed ?? advised?.bed;
  if (nozzleTemperature === undefined || bedTemperature === undefined) {
    throw new SlicerSettingError(
      `The slicer doesn't know how hot "${material}" is printed. Set nozzleTemperature and bedTemperature.`,
    );
  }
  const settings: ReferenceSettings = {
    layerHeight,
    firstLayerHeight: Math.max(layerHeight, Math.min(LEAST_FIRST_LAYER, nozzleDiameter / 2)),
    lineWidth: options.lineWidth ?? Math.round(nozzleDiameter * 112.5) / 100,
    wallCount: options.wallCount ?? 2,
    infillDensity,
    filamentDiameter: options.filamentDiameter ?? 1.75,
    nozzleDiameter,
    nozzleTemperature,
    bedTemperature,
    material,
    density: (advised ?? materials['PLA']!).density,
    cooling: advised?.cooling ?? 0.5,
    printerModel: options.printerModel,
    plate,
    plateWarning: unfit.includes(polymer)
      ? `${polymer} isn't made for the ${plate}. Lay another plate on the bed, and choose it.`
      : coolBed === undefined
        ? undefined
        : `For the ${plate}, the bed is heated to ${coolBed} °C only. From other plates, the print would come loose.`,
    buildVolume: options.buildVolume ?? { width, depth, height },
    isVolumeTold: options.buildVolume !== undefined,
  };
  assertPrintable(settings);
  return settings;
}

/** Nozzles draw no thinner lines that hold together. */
export function leastLineWidth({
  nozzleDiameter,
}: Pick<ReferenceSettings, 'nozzleDiameter'>): number {
  return nozzleDiameter * 0.75;
}

/** What a nozzle can't do would end as a failed print, or in a damaged hot end. */
function assertPrintable(settings: ReferenceSettings): void {
  const { nozzleDiameter: nozzle, lineWidth } = settings;
  const bounds: readonly (readonly [string, number, number, number, string])[] = [
    ['nozzleDiameter', nozzle, 0.1, 2, 'mm'],
    ['lineWidth', lineWidth, leastLineWidth(settings), nozzle * 2, 'mm'],
    ['layerHeight', settings.layerHeight, 0.04, nozzle * 0.8, 'mm'],
    ['wallCount', settings.wallCount, 0, 100, 'walls'],
    ['filamentDiameter', settings.filamentDiameter, 1, 3.2, 'mm'],
    ['nozzleTemperature', settings.nozzleTemperature, 150, 350, '°C'],
    ['bedTemperature', settings.bedTemperature, 0, 150, '°C'],
  ];
  for (const [name, value, least, most, unit] of bounds) {
    if (value >= least - 1e-9 && value <= most + 1e-9) continue;
    const range = `${Number(least.toFixed(3))} and ${Number(most.toFixed(3))} ${unit}`;
    throw new SlicerSettingError(`The setting ${name} must lie between ${range}; it is ${value}.`);
  }
  for (const text of [settings.material, settings.printerModel ?? '', settings.plate ?? '']) {
    // These names stand in comments of the program, where another line would be a command.
    if (/[\p{Cc}\p{Zl}\p{Zp};]/u.test(text)) {
      throw new SlicerSettingError(`The setting ${JSON.stringify(text)} must be a plain name.`);
    }
  }
}
