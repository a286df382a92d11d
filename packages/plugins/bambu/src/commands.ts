// The messages that printers take, without any connection.

import type { JsonObject } from '@zorlen/core';
import {
  externalSlot,
  placeOf,
  type MaterialPreset,
  type WireForm,
} from './models/device-values.ts';

export type CommandMessage = JsonObject;

/**
 * The envelope of all messages here but the two requests below and bambuLight. Fields are spread
 * last, so a command or sequence_id among them would replace the one given.
 */
const print = (sequence: string, command: string, fields: JsonObject = {}): CommandMessage => ({
  print: { command, sequence_id: sequence, ...fields },
});

/**
 * This and the next request have a fixed sequence_id, so they can be constants and be sent
 * repeatedly.
 */
export const fullReportRequest = { pushing: { command: 'pushall', sequence_id: '0' } };
export const versionRequest = { info: { command: 'get_version', sequence_id: '0' } };

/**
 * The verb is the command itself here, whereas bambuAmsControl sends it as param.
 */
export const bambuRunCommand = (sequence: string, verb: 'pause' | 'resume' | 'stop') =>
  print(sequence, verb, { param: '' });

/** "done" and "resume" answer the printer's question, "abort" ends a change of filament. */
export const bambuAmsControl = (sequence: string, verb: 'done' | 'resume' | 'abort') =>
  print(sequence, 'ams_control', { param: verb });

export interface FilamentLoad {
  readonly slot: number;
  readonly currentTemperature: number;
  readonly targetTemperature: number;
  /**
   * Decides which fields name the slot. Form 'a' has neither ams_id nor slot_id, the others have
   * both.
   */
  readonly form: WireForm;
}

/**
 * Builds the change to another filament. Both kinds of slot send the whole slot number as target,
 * and the form adds the unit and tray beside it.
 */
export function bambuLoad(
  sequence: string,
  { slot, currentTemperature, targetTemperature, form }: FilamentLoad,
): CommandMessage {
  const isExternal = slot === externalSlot;
  // For the external spool in form 'c', both temperatures are sent as -1 and the caller's values
  // are dropped. In other cases they go out unchanged.
  const isPrintersChoice = isExternal && form === 'c';
  return print(sequence, 'ams_change_filament', {
    curr_temp: isPrintersChoice ? -1 : currentTemperature,
    tar_temp: isPrintersChoice ? -1 : targetTemperature,
    ...(isExternal ? bambuExternalSpoolFields(form) : { ...amsFields(slot, form), target: slot }),
  });
}

export const bambuUnload = (sequence: string) => print(sequence, 'unload_filament');

const amsFields = (slot: number, form: WireForm): JsonObject => {
  const { unit, tray } = placeOf(slot);
  // Form 'a' adds nothing, so target alone names the slot there.
  return form === 'a' ? {} : { ams_id: unit, slot_id: tray };
};

/**
 * The external spool has the fixed pair 255 and 0, which doesn't come from placeOf.
 */
const bambuExternalSpoolFields = (form: WireForm): JsonObject =>
  form === 'a' ? { target: externalSlot } : { ams_id: 255, slot_id: 0, target: externalSlot };

/** How settings and calibrations name a slot. */
function calibrationAddress(slot: number, form: WireForm): JsonObject & { tray_id: number } {
  // Holds for the external spool too, so this has to be tested first.
  if (form === 'a') return { tray_id: slot };
  if (slot === externalSlot) return { tray_id: externalSlot, ams_id: 255, slot_id: 0 };
  const { unit, tray } = placeOf(slot);
  // tray_id stays the number of the whole slot, unlike in bambuSlotSetting, where it is the tray
  // within its unit.
  return { tray_id: slot, ams_id: unit, slot_id: tray };
}

export interface CalibratedFilament {
  readonly slot: number;
  readonly bedTemperature: number;
  readonly filamentId: string;
  readonly settingId: string;
  readonly nozzleTemperature: number;
  /**
   * Sent by the flow-ratio run alone. The pressure-advance run leaves it out.
   */
  readonly flowRatio: number;
  readonly maximumVolumetricSpeed: number;
}

/**
 * One nozzle diameter and one form hold for all filaments of the run.
 */
export interface CalibrationRun {
  readonly method: 'flow-ratio' | 'pressure-advance';
  readonly nozzleDiameter: number;
  readonly form: WireForm;
  readonly filaments: readonly CalibratedFilament[];
}

/**
 * Both methods send a list with one entry per filament, in the given order, but under different
 * commands and with different fields. Temperatures go out as numbers; the diameter, flow ratio and
 * volumetric speed go out as text.
 */
export function bambuCalibrationRun(
  sequence: string,
  { method, nozzleDiameter, form, filaments }: CalibrationRun,
): CommandMessage {
  const nozzle_diameter = bambuNozzleDiameter(nozzleDiameter);
  if (method === 'flow-ratio') {
    // The top-level tray_id repeats that of the first filament and is 0 for an empty list. A flow
    // ratio of 0.98 is sent as "0.980000".
    return print(sequence, 'flowrate_cali', {
      tray_id: filaments[0] ? calibrationAddress(filaments[0].slot, form).tray_id : 0,
      nozzle_diameter,
      filaments: filaments.map((filament) => ({
        ...calibrationAddress(filament.slot, form),
        bed_temp: filament.bedTemperature,
        filament_id: filament.filamentId,
        setting_id: filament.settingId,
        nozzle_temp: filament.nozzleTemperature,
        def_flow_ratio: filament.flowRatio.toFixed(6),
        max_volumetric_speed: String(filament.maximumVolumetricSpeed),
        extruder_id: 0,
      })),
    });
  }
  // Pressure advance: there is no top-level tray_id, but a mode, and each filament names its
  // nozzle by id and diameter.
  return print(sequence, 'extrusion_cali', {
    nozzle_diameter,
    mode: 0,
    filaments: filaments.map((filament) => ({
      ...calibrationAddress(filament.slot, form),
      extruder_id: 0,
      bed_temp: filament.bedTemperature,
      filament_id: filament.filamentId,
      setting_id: filament.settingId,
      nozzle_temp: filament.nozzleTemperature,
      nozzle_id: bambuNozzleId(nozzleDiameter),
      nozzle_diameter,
      max_volumetric_speed: String(filament.maximumVolumetricSpeed),
    })),
  });
}

/**
 * Always one decimal, as text: 0.4 gives "0.4" and 1 gives "1.0". Requests and runs share this, so
 * they name a nozzle alike.
 */
const bambuNozzleDiameter = (millimetres: number) => millimetres.toFixed(1);
/**
 * 0.4 gives "HS00-0.4". The front part is the same for every nozzle.
 */
const bambuNozzleId = (millimetres: number) => `HS00-${bambuNozzleDiameter(millimetres)}`;

/** Asks for what was measured. */
export const bambuCalibrationResultsRequest = (
  sequence: string,
  method: CalibrationRun['method'],
  nozzleDiameter: number,
) =>
  print(sequence, method === 'flow-ratio' ? 'flowrate_get_result' : 'extrusion_cali_get_result', {
    nozzle_diameter: bambuNozzleDiameter(nozzleDiameter),
  });

/** Asks for the pressure-advance profiles that the printer keeps. */
export const bambuCalibrationTableRequest = (sequence: string, nozzleDiameter: number) =>
  print(sequence, 'extrusion_cali_get', {
    filament_id: '',
    nozzle_diameter: bambuNozzleDiameter(nozzleDiameter),
  });

/**
 * Names a stored profile and the slot that is to use it. bambuProfileDeletion takes the same type
 * without slot and form.
 */
export interface ProfileChoice {
  readonly slot: number;
  /** -1: the printer's own value. */
  readonly index: number;
  readonly filamentId: string;
  readonly nozzleDiameter: number;
  readonly form: WireForm;
}

/**
 * The index goes out unchanged as cali_idx, and so does -1.
 */
export const bambuProfileSelection = (
  sequence: string,
  { slot, index, filamentId, nozzleDiameter, form }: ProfileChoice,
) =>
  print(sequence, 'extrusion_cali_sel', {
    ...calibrationAddress(slot, form),
    cali_idx: index,
    filament_id: filamentId,
    nozzle_diameter: bambuNozzleDiameter(nozzleDiameter),
  });

export interface NewProfile {
  readonly slot: number;
  readonly name: string;
  readonly filamentId: string;
  readonly settingId: string;
  /**
   * Becomes k_value with six decimals: 0.02 is sent as "0.020000".
   */
  readonly pressureAdvance: number;
  readonly nozzleDiameter: number;
  readonly form: WireForm;
}

/**
 * Saves one profile per message, though the field is a list. The diameter stands both beside the
 * list and in its entry, made from the same number.
 */
export const bambuProfileSave = (sequence: string, profile: NewProfile) =>
  print(sequence, 'extrusion_cali_set', {
    nozzle_diameter: bambuNozzleDiameter(profile.nozzleDiameter),
    filaments: [
      {
        ...calibrationAddress(profile.slot, profile.form),
        extruder_id: 0,
        filament_id: profile.filamentId,
        setting_id: profile.settingId,
        name: profile.name,
        k_value: profile.pressureAdvance.toFixed(6),
        nozzle_id: bambuNozzleId(profile.nozzleDiameter),
        nozzle_diameter: bambuNozzleDiameter(profile.nozzleDiameter),
      },
    ],
  });

/**
 * The index, filament and nozzle name the profile. No slot is involved, so no form is needed
 * either.
 */
export const bambuProfileDeletion = (
  sequence: string,
  { index, filamentId, nozzleDiameter }: Omit<ProfileChoice, 'slot' | 'form'>,
) =>
  print(sequence, 'extrusion_cali_del', {
    cali_idx: index,
    filament_id: filamentId,
    nozzle_diameter: bambuNozzleDiameter(nozzleDiameter),
  });

/**
 * The option is passed on as the number that the caller composed.
 */
export const bambuPrinterCalibration = (sequence: string, option: number) =>
  print(sequence, 'calibration', { option });

export interface SlotSetting {
  readonly slot: number;
  readonly preset: MaterialPreset;
  /** "#RRGGBB" */
  readonly color: string;
  readonly form: WireForm;
}

/**
 * Tells the printer which material a slot holds. The color loses its first character and gains an
 * opaque alpha, so "#ff8800" is sent as "FF8800FF"; it has to start with "#" and have no alpha of
 * its own.
 */
export function bambuSlotSetting(
  sequence: string,
  { slot, preset, color, form }: SlotSetting,
): CommandMessage {
  const isExternal = slot === externalSlot;
  // Also runs for the external spool, but the fixed numbers below then take the place of its
  // result.
  const { unit, tray } = placeOf(slot);
  // tray_id counts within the unit here, and slot_id repeats it in forms other than 'a'. Spreading
  // false adds no field, which keeps slot_id out of form 'a'.
  return print(sequence, 'ams_filament_setting', {
    ams_id: isExternal ? 255 : unit,
    tray_id: isExternal ? externalSlot : tray,
    ...(form !== 'a' && { slot_id: isExternal ? 0 : tray }),
    tray_info_idx: preset.profileId,
    setting_id: '',
    tray_type: preset.type,
    tray_color: `${color.slice(1).toUpperCase()}FF`,
    nozzle_temp_min: preset.nozzle[0],
    nozzle_temp_max: preset.nozzle[1],
  });
}

/**
 * Sends unit and tray whatever the form, so it takes none.
 */
export function bambuTagReading(sequence: string, slot: number): CommandMessage {
  const { unit, tray } = placeOf(slot);
  return print(sequence, 'ams_get_rfid', { ams_id: unit, slot_id: tray });
}

/**
 * Adds the line break, so callers pass the line without one.
 */
export const bambuGcodeLine = (sequence: string, line: string) =>
  print(sequence, 'gcode_line', { param: `${line}\n` });

/**
 * Uses the system envelope, not print. The times and counts are the same for on and off; led_mode
 * alone makes the difference.
 */
export const bambuLight = (sequence: string, isOn: boolean): CommandMessage => ({
  system: {
    command: 'ledctrl',
    sequence_id: sequence,
    led_node: 'chamber_light',
    led_mode: isOn ? 'on' : 'off',
    led_on_time: 500,
    led_off_time: 500,
    loop_times: 0,
    interval_time: 0,
  },
});

export interface ProgramStart {
  readonly remoteName: string;
  readonly runName: string;
  /** The printer gives it back with its reports. */
  readonly jobId: string;
  /**
   * May come in either case, since it is sent in capitals.
   */
  readonly md5: string;
  readonly bedType: string;
  readonly bedLeveling: boolean;
  readonly flowCalibration: boolean;
  readonly timelapse: boolean;
  /**
   * Slot numbers. Their order is kept in ams_mapping.
   */
  readonly amsMapping: readonly number[];
}

export function bambuProgramStart(sequence: string, start: ProgramStart): CommandMessage {
  // The external spool becomes -1 in the mapping. Slots 0 and external give [0, -1] and use_ams
  // true; the external spool alone, or an empty mapping, gives use_ams false.
  const trays = start.amsMapping.map((slot) => (slot === externalSlot ? -1 : slot));
  // param names the program inside the container, while url names the container itself. jobId
  // fills both task_id and subtask_id. Vibration calibration and layer inspection are off for
  // every start.
  return print(sequence, 'project_file', {
    param: 'Metadata/plate_1.gcode',
    url: `ftp:///${start.remoteName}`,
    md5: start.md5.toUpperCase(),
    bed_type: start.bedType,
    bed_levelling: start.bedLeveling,
    flow_cali: start.flowCalibration,
    vibration_cali: false,
    layer_inspect: false,
    timelapse: start.timelapse,
    use_ams: trays.some((slot) => slot >= 0),
    ams_mapping: trays,
    subtask_name: start.runName,
    project_id: '0',
    profile_id: '0',
    task_id: start.jobId,
    subtask_id: start.jobId,
  });
}
