// What the commands do to a simulated printer.

import { isPlainRecord, type JsonObject } from '@zorlen/core';
import {
  externalSlot,
  noSlot,
  programFlags,
  slotOf,
  type CalibrationMethod,
} from '../models/device-values.ts';
import type { BambuSimulator } from './simulator.ts';

/**
 * Without `failure` the command has succeeded; an empty object is a plain success.
 */
export interface Outcome {
  readonly failure?: string;
  /** What the answer has besides its result. */
  readonly fields?: JsonObject;
}

interface Command {
  readonly command: string;
  readonly body: JsonObject;
  /** Simulated milliseconds. */
  readonly at: number;
}

type Handler = (simulator: BambuSimulator, command: Command) => Outcome | void;

/**
 * Their handlers only answer with `fields` and leave the simulator as it was.
 */
const reads: ReadonlySet<string> = new Set([
  'extrusion_cali_get',
  'extrusion_cali_get_result',
  'flowrate_get_result',
]);
export const isRead = (command: string) => reads.has(command);

/**
 * Looks the handler up by the command's name. A handler that returns nothing has succeeded, so
 * callers get an outcome in every case.
 */
export function applyCommand(simulator: BambuSimulator, command: Command): Outcome {
  const handler = handlers[command.command];
  return handler ? (handler(simulator, command) ?? {}) : { failure: 'unknown command' };
}

/**
 * Simulated milliseconds between a run's start and its first plastic. A run started at 0 and
 * paused for 30 000 on the way begins to extrude at 150 000.
 */
const PREHEAT = 120_000;
const calibrationDurations: Readonly<Record<CalibrationMethod, number>> = {
  printer: 900_000,
  'flow-ratio': 300_000,
  'pressure-advance': 300_000,
};

const handlers: Readonly<Record<string, Handler>> = {
  project_file(simulator, { body, at }) {
    if (isBusy(simulator)) return { failure: 'the printer is busy' };
    const file = String(body['url']).replace('ftp:///', '');
    const program = simulator.programs.get(file);
    if (!program) return { failure: `there is no file ${file}` };
    // An ended calibration doesn't make the printer busy, so one can still be here. Both are
    // cleared to leave the new run as the one job to report.
    simulator.finished = undefined;
    simulator.calibration = undefined;
    // Only a literal true chooses a flag. The program later asks for these flags by name to decide
    // which of its lines to skip.
    const chosen = Object.entries(programFlags).filter(([member]) => body[member] === true);
    // `next` is the step to follow next, so a run begins with the first. `slots` exists only when
    // the AMS is to be used; without it the program's filament changes do nothing.
    simulator.run = {
      name: String(body['subtask_name']),
      jobId: String(body['task_id']),
      startedAt: at,
      pausedFor: 0,
      preheat: PREHEAT,
      program,
      next: 0,
      flags: new Set(chosen.map(([, flag]) => flag)),
      ...(body['use_ams'] === true && { slots: body['ams_mapping'] as readonly number[] }),
      isChosen: false,
      isSkipping: false,
      told: { percent: 0, minutesLeft: 0, layer: 0 },
    };
    return undefined;
  },

  pause({ run }, { at }) {
    // A run that paused itself for lack of filament has `pausedAt` too, and can't be paused again.
    if (!run || run.pausedAt !== undefined) return { failure: 'nothing is printing' };
    run.pausedAt = at;
    return undefined;
  },

  resume({ run }, { at }) {
    if (run?.pausedAt === undefined) return { failure: 'nothing is paused' };
    // The length of the pause moves every later timed step: paused at 50 000 and resumed at 80
    // 000, they all come 30 000 later. After a pause for lack of filament the same step is tried
    // again, and pauses the run anew if still nothing is loaded.
    run.pausedFor += at - run.pausedAt;
    delete run.pausedAt;
    delete run.pausedStage;
    return undefined;
  },

  // Succeeds even when nothing goes on. A calibration is marked as ended and not removed, so that
  // reports can show it as finished; the mark also keeps a second stop from cooling down again.
  stop(simulator, { at }) {
    simulator.endRun(at, true);
    const { calibration } = simulator;
    if (calibration && !calibration.ended) {
      calibration.ended = true;
      simulator.coolDown(at);
    }
  },

  ams_change_filament(simulator, { body, at }) {
    if (isBusy(simulator)) return { failure: 'the printer is busy' };
    const slot = slotIn(simulator, body);
    // The external spool is accepted without a look at what it holds; any other slot needs a tray
    // with a type.
    const isThere = slot === externalSlot || simulator.trays.get(slot)?.type !== undefined;
    if (!isThere) return { failure: 'the tray is empty' };
    const temperature = Number(body['tar_temp']);
    // A temperature that is missing, not a number or not above zero becomes 220.
    simulator.beginChange(slot, { at, temperature: temperature > 0 ? temperature : 220 });
    return undefined;
  },

  unload_filament(simulator, { at }) {
    if (isBusy(simulator)) return { failure: 'the printer is busy' };
    if (simulator.loadedTray === noSlot) return { failure: 'nothing is loaded' };
    simulator.beginChange(noSlot, { at, temperature: 220 });
    return undefined;
  },

  ams_control(simulator, { body, at }) {
    const { change } = simulator;
    if (!change) return { failure: 'no filament is being changed' };
    // A step without a duration waits for a person's answer, and `done` and `resume` count only
    // then. An abort is taken at any step.
    const isWaiting = change.steps[change.index]?.seconds === undefined;
    switch (body['param']) {
      case 'abort':
        // The change is dropped where it stands: nothing counts as loaded afterwards, and the
        // nozzle starts to cool.
        simulator.change = undefined;
        simulator.loadedTray = noSlot;
        simulator.nozzle.set(0, at);
        return undefined;
      case 'done':
      case 'resume':
        if (!isWaiting) return { failure: 'the printer asks nothing' };
        // From step 3, `done` goes on to step 4 and `resume` goes back to step 2. Either way the
        // step counts from now.
        change.index += body['param'] === 'done' ? 1 : -1;
        change.since = at;
        return undefined;
      default:
        return { failure: 'unknown parameter' };
    }
  },

  ams_filament_setting(simulator, { body }) {
    const slot =
      body['ams_id'] === 255
        ? externalSlot
        : slotOf(Number(body['ams_id']), Number(body['tray_id']));
    const tray = simulator.trays.get(slot);
    if (!tray) return { failure: 'there is no such tray' };
    if (tray.tag !== undefined) return { failure: 'the tray is read by its tag' };
    // The whole tray is replaced, so a profile selected for it earlier is gone.
    simulator.trays.set(slot, {
      type: String(body['tray_type']),
      profileId: String(body['tray_info_idx']),
      color: String(body['tray_color']),
      nozzle: [Number(body['nozzle_temp_min']), Number(body['nozzle_temp_max'])],
    });
    return undefined;
  },

  ams_get_rfid: ({ trays }, { body }) =>
    trays.has(slotOf(Number(body['ams_id']), Number(body['slot_id'])))
      ? undefined
      : { failure: 'there is no such tray' },

  ledctrl(simulator, { body }) {
    simulator.isLightOn = body['led_mode'] === 'on';
  },

  // Knows two shapes of line: `M106 P2 S128` sets fan 2 to 128, and `G28` is accepted without
  // effect.
  gcode_line(simulator, { body }) {
    const line = String(body['param']).trim();
    const [, number, speed] = /^M106 P([123]) S(\d+)$/.exec(line) ?? [];
    if (number === undefined) return line === 'G28' ? undefined : { failure: 'unknown G-code' };
    simulator.setFan(Number(number), Number(speed));
    return undefined;
  },

  calibration: calibrate('printer'),
  flowrate_cali: calibrate('flow-ratio'),
  extrusion_cali: calibrate('pressure-advance'),

  flowrate_get_result: results('flow-ratio'),
  extrusion_cali_get_result: results('pressure-advance'),

  extrusion_cali_get: ({ profiles }) => ({ fields: { filaments: [...profiles.values()] } }),

  extrusion_cali_set(simulator, { body }) {
    // Only the first filament is stored, even if more are sent.
    const [filament] = filamentsOf(body);
    if (!filament) return { failure: 'there is no filament' };
    // One above the highest index in use: 1 and 4 give 5, and an empty table gives 1. The index is
    // written into the profile as well, since listings show only the values.
    const index = Math.max(0, ...simulator.profiles.keys()) + 1;
    simulator.profiles.set(index, { ...filament, cali_idx: index });
    // Reports carry this number as `cali_version`, so a changed table shows without being read.
    simulator.profilesVersion += 1;
    return undefined;
  },

  extrusion_cali_sel(simulator, { body }) {
    const tray = simulator.trays.get(Number(body['tray_id']));
    if (!tray) return { failure: 'there is no such tray' };
    tray.profile = Number(body['cali_idx']);
    return undefined;
  },

  extrusion_cali_del(simulator, { body }) {
    if (!simulator.profiles.delete(Number(body['cali_idx']))) {
      return { failure: 'there is no such profile' };
    }
    simulator.profilesVersion += 1;
    return undefined;
  },
};

/**
 * A paused run keeps the printer busy. A calibration that has ended doesn't, though it stays on
 * the simulator.
 */
const isBusy = ({ run, change, calibration }: BambuSimulator) =>
  run !== undefined || change !== undefined || (calibration && !calibration.ended) === true;

/** Each firmware looks for the slot where it expects it. */
function slotIn({ form }: BambuSimulator, body: JsonObject): number {
  if (form === 'a') return Number(body['target']);
  const unit = Number(body['ams_id']);
  return unit === 255 ? externalSlot : slotOf(unit, Number(body['slot_id']));
}

/**
 * Makes the handler that starts one kind of calibration. Earlier results of that kind are deleted,
 * so asking for them fails until new ones are there. The finished run is cleared because reports
 * would show it in place of the calibration.
 */
function calibrate(kind: CalibrationMethod): Handler {
  return (simulator, { body, at }) => {
    if (isBusy(simulator)) return { failure: 'the printer is busy' };
    simulator.finished = undefined;
    simulator.results.delete(kind);
    simulator.calibration = {
      kind,
      startedAt: at,
      duration: calibrationDurations[kind],
      ended: false,
      filaments: filamentsOf(body),
    };
    simulator.nozzle.set(220, at);
    simulator.bed.set(55, at);
    return undefined;
  };
}

function results(kind: CalibrationMethod): Handler {
  return (simulator) => {
    const filaments = simulator.results.get(kind);
    return filaments ? { fields: { filaments } } : { failure: 'nothing was measured' };
  };
}

/**
 * Anything but an array gives an empty list, and entries that aren't plain records are left out.
 */
const filamentsOf = ({ filaments }: JsonObject): JsonObject[] =>
  Array.isArray(filaments) ? filaments.filter((one): one is JsonObject => isPlainRecord(one)) : [];
