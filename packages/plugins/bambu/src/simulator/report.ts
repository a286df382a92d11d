// What a simulated printer says of itself.

import type { JsonObject } from '@zorlen/core';
import {
  amsMain,
  calibrationPrograms,
  cancelledError,
  externalSlot,
  pausedByPersonStage,
  reportedNames,
  signatureRequiredBit,
} from '../models/device-values.ts';
import { beginOf } from './follow-program.ts';
import { simulatedSerials } from './serials.ts';
import type { BambuSimulator } from './simulator.ts';
import { trayReport } from './trays.ts';

const simulatorFirmware = 'simulator-2';

/**
 * The name and serial follow the model; a firmware set in the options replaces the simulator's
 * own.
 */
export function versionAnswer({ options }: BambuSimulator): JsonObject {
  const { model, firmware = simulatorFirmware } = options;
  return {
    info: {
      command: 'get_version',
      sequence_id: '0',
      module: [
        {
          name: 'ota',
          sw_ver: firmware,
          hw_ver: 'OTA',
          sn: simulatedSerials[model],
          project_name: reportedNames[model][0]!,
        },
      ],
      result: 'success',
    },
  };
}

export function pushReport(simulator: BambuSimulator, at: number): JsonObject {
  const { nozzle, bed, fans, trays, change, loadedTray, options, hasRefused } = simulator;
  const units = [0, 1, 2, 3].map((tray) => trayReport(tray, trays.get(tray)!));
  // One bit for each tray with a type: trays 0 and 2 give binary 101, sent as the hexadecimal `5`.
  // All four slots must be in the map, even when they are empty.
  const exist = [0, 1, 2, 3].reduce(
    (bits, tray) => bits | (trays.get(tray)!.type === undefined ? 0 : 1 << tray),
    0,
  );
  const { isCancelled = false } = simulator.finished ?? {};
  const isMini = options.model === 'A1 mini';
  // Reads the state without changing it. The A1 mini leaves out the chamber and two of the fans.
  // `ams_status` holds the main state above its low eight bits and the code of the current step
  // within them. The error of a cancelled print disappears as soon as another run starts.
  return {
    command: 'push_status',
    msg: 0,
    ...job(simulator, at),
    nozzle_temper: Math.round(nozzle.temperature(at) * 10) / 10,
    nozzle_target_temper: nozzle.target,
    bed_temper: Math.round(bed.temperature(at) * 10) / 10,
    bed_target_temper: bed.target,
    nozzle_diameter: '0.4',
    nozzle_type: isMini ? 'stainless_steel' : 'hardened_steel',
    cooling_fan_speed: String(fans.part),
    ...(!isMini && {
      chamber_temper: 26,
      big_fan1_speed: String(fans.auxiliary),
      big_fan2_speed: String(fans.chamber),
    }),
    lights_report: [{ node: 'chamber_light', mode: simulator.isLightOn ? 'on' : 'off' }],
    ams: {
      ams: [{ id: '0', humidity: '4', temp: '25.4', tray: units }],
      tray_exist_bits: exist.toString(16),
      tray_now: String(loadedTray),
      tray_tar: String(change?.target ?? loadedTray),
    },
    vt_tray: trayReport(externalSlot, trays.get(externalSlot)!),
    ams_status: change ? (amsMain.change << 8) | (change.steps[change.index]?.code ?? 0) : 0,
    cali_version: simulator.profilesVersion,
    fun: (options.developerMode ? 0n : signatureRequiredBit).toString(16),
    print_error: !simulator.run && isCancelled ? cancelledError : 0,
    hms: hasRefused ? [{ attr: 0x0500_0500, code: 0x0001_0007 }] : [],
  };
}

function job(simulator: BambuSimulator, at: number): JsonObject {
  const { run, finished, calibration } = simulator;
  // A run, going on or finished, is shown before a calibration, which is why starting a
  // calibration clears the finished run.
  if (calibration && !run && !finished) {
    // Progress is plain elapsed time: 225 000 of 900 000 milliseconds give 25 percent, and the
    // 11.25 minutes left are rounded up to 12.
    const { kind, startedAt, duration, ended } = calibration;
    return {
      gcode_state: ended ? 'FINISH' : 'RUNNING',
      print_type: 'system',
      gcode_file: `/usr/etc/print/${calibrationPrograms[kind]}.gcode`,
      subtask_name: '',
      stg_cur: kind === 'printer' ? 1 : 19,
      mc_percent: Math.min(100, Math.round(((at - startedAt) / duration) * 100)),
      mc_remaining_time: Math.max(0, Math.ceil((startedAt + duration - at) / 60_000)),
    };
  }
  // A finished run keeps its last progress and layer on show until something replaces it.
  const shown = run ?? finished?.run;
  if (!shown) {
    return {
      gcode_state: 'IDLE',
      print_type: 'idle',
      gcode_file: '',
      subtask_name: '',
      stg_cur: -1,
    };
  }
  // Only a pause that the program caused names its stage, so a run without one was paused by a
  // person.
  const { name, jobId, program, startedAt, told, pausedStage = pausedByPersonStage } = shown;
  const isHeating = run !== undefined && (run.pausedAt ?? at) < beginOf(run);
  // A pause is shown before heating. A run started at 0 and never paused is in `PREPARE` until 120
  // 000, then `RUNNING`.
  const state = run
    ? run.pausedAt !== undefined
      ? 'PAUSE'
      : isHeating
        ? 'PREPARE'
        : 'RUNNING'
    : finished!.isCancelled
      ? 'FAILED'
      : 'FINISH';
  // Dividing by the speed turns simulated time into real time: at speed 10, a run begun at 600 000
  // started 60 real seconds after the simulator. Percent, minutes and layer are what the program
  // last told, not computed here.
  return {
    gcode_state: state,
    print_type: 'local',
    gcode_file: `/${name}.gcode.3mf`,
    subtask_name: name,
    task_id: jobId,
    gcode_start_time: String(
      Math.round((simulator.startedAt + startedAt / simulator.options.speed) / 1000),
    ),
    stg_cur: state === 'PAUSE' ? pausedStage : isHeating ? 2 : 0,
    mc_percent: told.percent,
    mc_remaining_time: told.minutesLeft,
    layer_num: told.layer,
    total_layer_num: program.layers,
  };
}
