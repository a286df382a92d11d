import type { BambuModel } from './device-values.ts';

/** What tells the two models apart. */
export interface BambuModelFacts {
  /** The ids of candidates begin with it. */
  readonly providerId: string;
  readonly simulatorId: string;
  readonly identity: {
    readonly typeId: string;
    readonly vendor: string;
    readonly model: string;
    readonly displayName: string;
    readonly family: string;
  };
  /** How far each axis moves, in millimetres. */
  readonly travel: number;
  /** The axis that moves the bed. */
  readonly bedAxis: 'y' | 'z';
  readonly camera: 'rtsps' | 'jpeg-tls';
  readonly cameraLabel: string;
  readonly materialLabel: string;
  /** The most AMS units that it takes. */
  readonly amsUnits: number;
  readonly hardenedNozzle: boolean;
  /** Whether the printer is closed, with a thermometer and fans of its own. */
  readonly hasChamber: boolean;
  /** Whether a slot's material can be set while it prints. */
  readonly editsDuringRun: boolean;
  readonly calibrationConsequence: string;
}

const vendor = 'Bambu Lab';

export const manifestFacts: Readonly<Record<BambuModel, BambuModelFacts>> = {
  X1C: {
    providerId: 'bambu.x1c',
    simulatorId: 'bambu.x1c.simulator',
    identity: {
      typeId: 'bambu.x1c',
      vendor,
      model: 'x1c',
      displayName: 'X1 Carbon',
      family: 'X1',
    },
    travel: 256,
    bedAxis: 'z',
    camera: 'rtsps',
    cameraLabel: 'Chamber camera',
    materialLabel: 'AMS and external spool',
    amsUnits: 4,
    hardenedNozzle: true,
    hasChamber: true,
    editsDuringRun: true,
    calibrationConsequence: 'The printer heats, prints test lines on the plate and scans them.',
  },
  'A1 mini': {
    providerId: 'bambu.a1-mini',
    simulatorId: 'bambu.a1-mini.simulator',
    identity: {
      typeId: 'bambu.a1-mini',
      vendor,
      model: 'a1-mini',
      displayName: 'A1 mini',
      family: 'A1',
    },
    travel: 180,
    bedAxis: 'y',
    camera: 'jpeg-tls',
    cameraLabel: 'Camera',
    materialLabel: 'AMS lite and external spool',
    amsUnits: 1,
    hardenedNozzle: false,
    hasChamber: false,
    editsDuringRun: false,
    calibrationConsequence: 'The printer heats and purges filament at the wiper to measure it.',
  },
};
