// What the printers themselves decide: names, numbers and words of their network services. All of it comes from
// public documentation, and none of it was tried on a printer. Whoever has one can mend it here.

export type BambuModel = 'X1C' | 'A1 mini';

export const bambuUser = 'bblp';
export const mqttPort = 8883;
export const uploadPort = 990;
export const cameraPorts: Readonly<Record<BambuModel, number>> = { X1C: 322, 'A1 mini': 6000 };
export const rtspsPath = '/streaming/live/1';

/** Printers call themselves out on these ports about every five seconds. */
export const discoveryPorts: readonly number[] = [2021, 1990];
export const announcementSuffix = '.bambu.com';

/** What a printer calls itself; the simulator uses the first one. */
export const reportedNames: Readonly<Record<BambuModel, readonly string[]>> = {
  X1C: ['BL-P001', '3DPrinter-X1-Carbon', 'X1 Carbon', 'X1C'],
  'A1 mini': ['N1', 'A1 mini'],
};

/** What programs that were sliced for a model name it. */
export const sliceNames: Readonly<Record<BambuModel, string>> = {
  X1C: 'Bambu Lab X1 Carbon',
  'A1 mini': 'Bambu Lab A1 mini',
};

/** Serial numbers become part of topics, so nothing else may stand in them. */
const serialNumbers: Readonly<Record<BambuModel, RegExp>> = {
  X1C: /^00M[0-9A-Z]{6,29}$/,
  'A1 mini': /^030[0-9A-Z]{6,29}$/,
};

export const isSerialOf = (model: BambuModel, serial: string) => serialNumbers[model].test(serial);
export const isSerial = (serial: string) => /^[0-9A-Z]{9,32}$/.test(serial);

export function normalizeBambuModel(name: string | undefined): BambuModel | undefined {
  const models = Object.keys(reportedNames) as BambuModel[];
  return models.find((model) =>
    reportedNames[model].some((one) => one.toLowerCase() === name?.trim().toLowerCase()),
  );
}

/** The printer's words for build plates, by their ids. */
export const plateWords: Readonly<Record<string, string>> = {
  'textured-pei': 'textured_plate',
  'high-temp': 'hot_plate',
  cool: 'cool_plate',
  engineering: 'eng_plate',
  supertack: 'supertack_plate',
};

export const externalSlot = 254;
/** The printer's word for no slot at all. */
export const noSlot = 255;

/** The slot of an AMS tray: tray 2 of the second unit is 6. */
export const slotOf = (unit: number, tray: number) => unit * 4 + tray;
export const placeOf = (slot: number) => ({ unit: Math.floor(slot / 4), tray: slot % 4 });

/**
 * How a firmware wants trays to be named. "a": by slot number alone, as old ones did. "b" and "c": by unit and
 * tray, where "c" leaves the temperatures of an external spool to the printer.
 */
export const wireForms = ['a', 'b', 'c'] as const;
export type WireForm = (typeof wireForms)[number];
export const defaultWireForm: WireForm = 'b';

/** The upper byte of the filament system's state. */
export const amsMain = { idle: 0, change: 1, identify: 2, assist: 3, calibrate: 4 } as const;

/** The lower byte while filament is changed. */
export const changeCodes = {
  heat: 2,
  cut: 3,
  pull: 4,
  insert: 5,
  confirm: 6,
  purge: 7,
  check: 8,
} as const;

/** Set in the report's function bits when the printer takes only commands that its maker has signed. */
export const signatureRequiredBit = 0x2000_0000n;
export const developerModeCode = '0500-0500-0001-0007';
/** The print error that a cancelled run leaves. */
export const cancelledCode = '0300-400C';
export const cancelledError = 0x0300_400c;

export const pausedByPersonStage = 16;
export const ranOutStage = 6;
export const pausedByProgramStages: ReadonlySet<number> = new Set([5, 30]);

/** What the printer does now, by its stage number. 0 is printing itself, and needs no words. */
export const bambuStage = (stage: number | undefined): string | undefined =>
  stage === undefined ? undefined : stages[stage];

const stages: Readonly<Record<number, string>> = {
  1: 'Levelling the bed',
  2: 'Heating the bed',
  3: 'Measuring vibrations',
  4: 'Changing filament',
  5: 'Paused by the program',
  6: 'Filament has run out',
  7: 'Heating the nozzle',
  8: 'Calibrating the extrusion',
  9: 'Scanning the plate',
  10: 'Inspecting the first layer',
  11: 'Identifying the plate',
  12: 'Calibrating the lidar',
  13: 'Homing',
  14: 'Cleaning the nozzle',
  15: 'Checking the nozzle’s temperature',
  16: 'Paused by a person',
  17: 'The front cover has fallen off',
  18: 'Calibrating the lidar',
  19: 'Calibrating the flow',
  20: 'The nozzle’s temperature is wrong',
  21: 'The bed’s temperature is wrong',
  22: 'Unloading filament',
  23: 'Steps were lost',
  24: 'Loading filament',
  25: 'Calibrating the motors',
  26: 'The AMS is not there any more',
  27: 'The nozzle’s fan is too slow',
  28: 'The chamber’s temperature is wrong',
  29: 'Cooling the chamber',
  30: 'Paused by the program',
  32: 'Filament covers the nozzle',
  33: 'The cutter has failed',
  34: 'The first layer has a fault',
  35: 'The nozzle is clogged',
};

/** By which words programs ask what was chosen when they were started. */
export const programFlags = {
  bed_levelling: 'g29_before_print_flag',
  flow_cali: 'extrude_cali_flag',
  timelapse: 'timelapse_record_flag',
} as const;

/** Programs that the printer runs to calibrate itself, by a part of their names. */
export const calibrationPrograms = {
  printer: 'auto_cali',
  'flow-ratio': 'flow_cali',
  'pressure-advance': 'pa_cali',
} as const;
export type CalibrationMethod = keyof typeof calibrationPrograms;

/** Which parts of itself a printer calibrates, as bits: lidar 1, levelling 2, vibrations 4, motor noise 8. */
export const printerCalibrationOptions: Readonly<Record<BambuModel, number>> = {
  X1C: 15,
  'A1 mini': 14,
};

/** The first row of a diagnosis: which part of the printer speaks. */
export const diagnosticParts: Readonly<Record<number, string>> = {
  0x03: 'The motion controller',
  0x05: 'The mainboard',
  0x07: 'The AMS',
  0x08: 'The toolhead',
  0x0c: 'The camera',
  0x12: 'The AMS lite',
};
export const helpPages = 'https://wiki.bambulab.com/en/x1/troubleshooting/hmscode/';

/** What the nozzles of both models stand, in degrees Celsius. */
export const hottestNozzle = 300;

export interface MaterialPreset {
  readonly type: string;
  readonly profileId: string;
  readonly nozzle: readonly [minimum: number, maximum: number];
  readonly bed: number;
  readonly flowRatio: number;
  /** Cubic millimetres a second. */
  readonly maximumVolumetricSpeed: number;
}

/** What a person can say that a spool is. */
export const materialPresets: readonly MaterialPreset[] = [
  preset('PLA', 'GFL99', [190, 240], { bed: 55, flowRatio: 0.98, speed: 12 }),
  preset('PETG', 'GFG99', [220, 270], { bed: 70, flowRatio: 0.95, speed: 8 }),
  preset('ABS', 'GFB99', [240, 280], { bed: 90, flowRatio: 0.95, speed: 16 }),
  preset('ASA', 'GFB98', [240, 280], { bed: 90, flowRatio: 0.95, speed: 16 }),
  preset('TPU', 'GFU99', [200, 250], { bed: 35, flowRatio: 1, speed: 3 }),
  preset('PC', 'GFC99', [260, 290], { bed: 100, flowRatio: 0.94, speed: 16 }),
  preset('PA', 'GFN99', [260, 290], { bed: 100, flowRatio: 0.94, speed: 12 }),
  preset('PVA', 'GFS99', [200, 240], { bed: 45, flowRatio: 0.95, speed: 8 }),
];

function preset(
  type: string,
  profileId: string,
  nozzle: MaterialPreset['nozzle'],
  { bed, flowRatio, speed }: { bed: number; flowRatio: number; speed: number },
): MaterialPreset {
  return { type, profileId, nozzle, bed, flowRatio, maximumVolumetricSpeed: speed };
}

/** "PLA-CF" prints much like PLA. */
export function presetOf(materialType: string | undefined): MaterialPreset | undefined {
  const [type] = (materialType ?? '').toUpperCase().split(/[- ]/);
  return materialPresets.find((one) => one.type === type);
}
