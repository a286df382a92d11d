// The printer as its reports tell it.

import type { MachineAlert } from '@zorlen/runtime/machines';
import { printerAlerts } from '../messages/alerts.ts';
import {
  materialSetup,
  type BambuMaterialUnit,
  type BambuTrayMaterial,
} from '../messages/materials.ts';
import { finite, integer, list, record, text, type Members } from '../messages/values.ts';
import {
  amsMain,
  calibrationPrograms,
  externalSlot,
  placeOf,
  signatureRequiredBit,
  type CalibrationMethod,
} from '../models/device-values.ts';

export interface BambuTemperature {
  readonly now?: number | undefined;
  readonly target?: number | undefined;
}

type Maybe<Shape> = { readonly [Name in keyof Shape]?: Shape[Name] | undefined };

export interface BambuPrinterStatus extends Maybe<{
  /** The printer's word for its job, in upper case. */
  gcodeState: string;
  stageId: number;
  printType: string;
  runName: string;
  /** The file that runs; the printer's own routines are files, too. */
  programFile: string;
  providerRunId: string;
  /** Seconds since 1970. */
  startTime: number;
  /** Percent. */
  progress: number;
  remainingSeconds: number;
  currentLayer: number;
  totalLayers: number;
  /** Changes with the printer's pressure-advance profiles; absent when it keeps none. */
  calibrationVersion: number;
  /** Millimetres. */
  nozzleDiameter: number;
  nozzleType: string;
  /** What the filament system does: `amsMain` in the upper byte, a step in the lower one. */
  amsStatus: number;
  /** The printer takes only commands that its maker has signed. */
  signatureRequired: boolean;
  currentMaterialSlot: number;
  targetMaterialSlot: number;
  light: 'on' | 'off' | 'unknown';
  nozzle: number;
  nozzleTarget: number;
  bed: number;
  bedTarget: number;
  chamber: number;
  /** The fan's speed from 0 to 1. */
  partFan: number;
  auxiliaryFan: number;
  chamberFan: number;
}> {
  readonly alerts: readonly MachineAlert[];
  /** What the slots hold, by slot number. */
  readonly materials: ReadonlyMap<number, BambuTrayMaterial>;
  readonly materialUnits: ReadonlyMap<number, BambuMaterialUnit>;
}

const nothingYet: BambuPrinterStatus = {
  alerts: [],
  materials: new Map(),
  materialUnits: new Map(),
};

const within = (minimum: number, maximum: number) => (value: unknown) =>
  finite({ value, minimum, maximum });
const whole = (maximum: number) => (value: unknown) => integer(value, maximum);
const upTo = (maximum: number) => (value: unknown) => text(value, maximum);
const temperature = within(-50, 500);
/** Fans have steps from 0 to 15. */
const fan = (value: unknown) => {
  const step = integer(value, 15);
  return step === undefined ? undefined : step / 15;
};

/** Which member of a report tells what, and how it is read. */
const readers = {
  gcode_state: ['gcodeState', (value) => text(value, 64)?.toUpperCase()],
  stg_cur: ['stageId', within(-1, 10_000)],
  print_type: ['printType', upTo(64)],
  subtask_name: ['runName', upTo(512)],
  gcode_file: ['programFile', upTo(1024)],
  task_id: ['providerRunId', (value) => (value === '0' ? undefined : text(value, 64))],
  gcode_start_time: ['startTime', (value) => whole(253_402_300_799)(value) || undefined],
  mc_percent: ['progress', within(0, 100)],
  mc_remaining_time: [
    'remainingSeconds',
    (value) => {
      const minutes = within(0, 1_000_000)(value);
      return minutes === undefined ? undefined : minutes * 60;
    },
  ],
  layer_num: ['currentLayer', whole(1_000_000)],
  total_layer_num: ['totalLayers', whole(1_000_000)],
  cali_version: ['calibrationVersion', whole(0xffff_ffff)],
  nozzle_diameter: ['nozzleDiameter', within(0.1, 2)],
  nozzle_type: ['nozzleType', upTo(64)],
  ams_status: ['amsStatus', whole(0xffff)],
  fun: [
    'signatureRequired',
    (value) => {
      const digits = text(value, 16);
      if (digits === undefined || !/^[0-9a-f]+$/i.test(digits)) return undefined;
      return (BigInt(`0x${digits}`) & signatureRequiredBit) !== 0n;
    },
  ],
  lights_report: ['light', lightState],
  nozzle_temper: ['nozzle', temperature],
  nozzle_target_temper: ['nozzleTarget', temperature],
  bed_temper: ['bed', temperature],
  bed_target_temper: ['bedTarget', temperature],
  chamber_temper: ['chamber', temperature],
  cooling_fan_speed: ['partFan', fan],
  big_fan1_speed: ['auxiliaryFan', fan],
  big_fan2_speed: ['chamberFan', fan],
} satisfies Record<string, [keyof BambuPrinterStatus, (value: unknown) => unknown]>;

/**
 * Takes a report into what is known. Some printers report only what changed: what a report leaves out stays as it
 * was, and what it tells in a form that doesn't read isn't known any more.
 */
export function foldReport(
  before: BambuPrinterStatus = nothingYet,
  report: Members,
): BambuPrinterStatus {
  const told: Record<string, unknown> = {};
  for (const [member, [field, read]] of Object.entries(readers)) {
    if (member in report) told[field] = read(report[member]);
  }
  const {
    materials = [],
    externalMaterial,
    materialUnits = [],
    connectedUnits,
    ...slots
  } = materialSetup(report);
  const trays = externalMaterial ? [...materials, externalMaterial] : materials;
  const isConnected = (unit: number) => connectedUnits?.includes(unit) ?? true;
  return {
    ...before,
    ...told,
    ...slots,
    alerts: printerAlerts(report) ?? before.alerts,
    materials: new Map(
      [...before.materials, ...trays.map((one) => [one.slot, one] as const)].filter(
        ([slot]) => slot === externalSlot || isConnected(placeOf(slot).unit),
      ),
    ),
    materialUnits: new Map(
      [...before.materialUnits, ...materialUnits.map((one) => [one.unit, one] as const)].filter(
        ([unit]) => isConnected(unit),
      ),
    ),
  };
}

export function lightState(rows: unknown): 'on' | 'off' | 'unknown' | undefined {
  const light = list(rows, 16)
    .map(record)
    .find((row) => row?.['node'] === 'chamber_light');
  if (!light) return undefined;
  const mode = text(light['mode'], 16)?.toLowerCase();
  return mode === 'on' || mode === 'off' ? mode : 'unknown';
}

const startingStates: ReadonlySet<string | undefined> = new Set(['PREPARE', 'SLICING', 'INIT']);
export const isStarting = ({ gcodeState }: BambuPrinterStatus) => startingStates.has(gcodeState);

/** Whether a program is on its way, also while it is paused. */
export const isLive = (status: BambuPrinterStatus) =>
  isStarting(status) || status.gcodeState === 'RUNNING' || status.gcodeState === 'PAUSE';

const restingStates: ReadonlySet<string | undefined> = new Set(['IDLE', 'FINISH', 'FAILED']);

/** Whether the printer says that nothing runs. In a state without a known word, something may. */
export const isAtRest = ({ gcodeState }: BambuPrinterStatus) => restingStates.has(gcodeState);

export const mainOf = ({ amsStatus = 0 }: BambuPrinterStatus) => amsStatus >> 8;
export const stepOf = ({ amsStatus = 0 }: BambuPrinterStatus) => amsStatus & 0xff;

/** Whether filament is being changed, identified or measured. Helping a print along is nothing to wait for. */
export const isFilamentBusy = (status: BambuPrinterStatus) =>
  [amsMain.change, amsMain.identify, amsMain.calibrate].some((main) => main === mainOf(status));

/** Nothing runs, and no filament moves. */
export const isStopped = (status: BambuPrinterStatus) =>
  isAtRest(status) && !isFilamentBusy(status);

/** Which of the printer's own calibrations runs, or ran last. */
export function calibrationKindOf({
  programFile = '',
}: BambuPrinterStatus): CalibrationMethod | undefined {
  const methods = Object.keys(calibrationPrograms) as CalibrationMethod[];
  return methods.find((method) => programFile.includes(calibrationPrograms[method]));
}

/** Names the run, the same in every report and after a new connection. */
export function runIdOf({ providerRunId, runName, startTime }: BambuPrinterStatus): string {
  if (providerRunId !== undefined) return providerRunId;
  return `${runName ?? 'run'}@${startTime ?? 0}`.slice(0, 256);
}
