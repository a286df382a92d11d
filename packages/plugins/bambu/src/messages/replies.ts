/*
 * Tells a printer's replies to commands from its other messages, and reads the calibration data
 * that some replies carry. `parseBambuReply` starts from bytes and `replyOf` from a message
 * already parsed; both give a `BambuReply` whose `body` is still raw. The two calibration readers
 * take such a reply, check that its command is theirs and that it didn't fail, and return
 * undefined otherwise. Within a suitable reply, rows without the values they need are dropped and
 * the rest are kept.
 */
import { externalSlot, slotOf } from '../models/device-values.ts';
import { known } from './materials.ts';
import { finite, integer, list, parseMessage, record, text, type Members } from './values.ts';

/** How the printer answered a command. */
export interface BambuReply {
  readonly family: 'print' | 'system';
  readonly command: string;
  /** The id that the command was sent with. */
  readonly sequence?: string;
  readonly reason?: string;
  readonly result: 'success' | 'fail' | 'none';
  /** The printer takes commands only in Developer Mode. */
  readonly unauthorized: boolean;
  /**
   * The raw members under the family's name, from which the calibration readers take `filaments`.
   */
  readonly body: Members;
}

/** Reads a reply. Returns undefined for other messages, such as reports. For messages that nobody has parsed yet. */
export function parseBambuReply(bytes: Uint8Array): BambuReply | undefined {
  const message = parseMessage(bytes);
  return message && replyOf(message);
}

export function replyOf(message: Members): BambuReply | undefined {
  // 'print' is tried first and wins if both families hold a command. A body that isn't a reply
  // doesn't end the search, so 'system' still gets its turn.
  for (const family of ['print', 'system'] as const) {
    const body = record(message[family]);
    const command = text(body?.['command'], 64);
    if (!body || command === undefined || command === 'push_status') continue;
    const result = resultOf(body['result']);
    const reason = text(body['reason'], 256);
    return {
      family,
      command,
      ...known({ sequence: sequenceOf(body['sequence_id']), reason }),
      result,
      unauthorized: result !== 'success' && /verify failed/i.test(reason ?? ''),
      body,
    };
  }
  return undefined;
}

function resultOf(value: unknown): BambuReply['result'] {
  // No readable word gives 'none', which the calibration readers accept. Any word but 'success',
  // in whatever case, counts as 'fail'.
  const word = text(value, 64)?.toLowerCase();
  if (word === undefined) return 'none';
  return word === 'success' ? 'success' : 'fail';
}

/**
 * An id may come back as a number or as text; 30001 and '30001' must give the same `sequence`.
 */
const sequenceOf = (value: unknown) =>
  typeof value === 'number' ? String(value) : text(value, 64);

/** A pressure-advance profile that the printer keeps. */
export interface BambuCalibrationRow {
  readonly index: number;
  readonly name: string;
  readonly filamentId: string;
  readonly settingId: string;
  readonly pressureAdvance: number;
  readonly nozzleId?: string;
  readonly nozzleDiameter?: string;
}

export function bambuCalibrationTable(reply: BambuReply): BambuCalibrationRow[] | undefined {
  if (reply.command !== 'extrusion_cali_get' || reply.result === 'fail') return undefined;
  return list(reply.body['filaments'], 512).flatMap((value) => {
    const row = record(value) ?? {};
    const index = integer(row['cali_idx'], 1_000_000);
    const pressureAdvance = finite({ value: row['k_value'], minimum: 0, maximum: 10 });
    const filamentId = text(row['filament_id'], 128);
    // A profile needs its index, value and filament to be of use. The name and setting id have
    // stand-by values instead.
    if (index === undefined || pressureAdvance === undefined || filamentId === undefined) return [];
    return {
      index,
      name: text(row['name'], 64) ?? `Profile ${index}`,
      filamentId,
      settingId: text(row['setting_id'], 128) ?? '',
      pressureAdvance,
      ...known({
        nozzleId: text(row['nozzle_id'], 32),
        nozzleDiameter: text(row['nozzle_diameter'], 8),
      }),
    };
  });
}

/** What a calibration has measured for one filament. */
export interface BambuCalibrationResult {
  readonly slot: number;
  readonly filamentId: string;
  readonly settingId: string;
  readonly confidence: (typeof confidences)[number];
  readonly pressureAdvance?: number;
  readonly coefficient?: string;
  readonly flowRatio?: number;
}

/**
 * The order matters: the number in the reply is the index, so 0 is 'good'. A number that is
 * missing or above 2 is read as 2, 'failed', so the lookup always finds a word.
 */
const confidences = ['good', 'uncertain', 'failed'] as const;
const resultCommands: ReadonlySet<string> = new Set([
  'extrusion_cali_get_result',
  'flowrate_get_result',
]);

export function bambuCalibrationResults(reply: BambuReply): BambuCalibrationResult[] | undefined {
  const { command, result, body } = reply;
  // A reply without a `filaments` array gives undefined, whereas an empty array gives an empty
  // list of results.
  if (!resultCommands.has(command) || result === 'fail' || !Array.isArray(body['filaments'])) {
    return undefined;
  }
  return list(body['filaments'], 16).flatMap((value) => {
    const row = record(value) ?? {};
    const filamentId = text(row['filament_id'], 128);
    if (filamentId === undefined) return [];
    return {
      slot: measuredSlot(row),
      filamentId,
      settingId: text(row['setting_id'], 128) ?? '',
      confidence: confidences[integer(row['confidence'], 2) ?? 2]!,
      ...known({
        pressureAdvance: finite({ value: row['k_value'], minimum: 0, maximum: 10 }),
        coefficient: text(row['n_coef'], 16),
        flowRatio: finite({ value: row['flow_ratio'], minimum: 0, maximum: 2 }),
      }),
    };
  });
}

/**
 * Always gives a slot: first from unit and tray, then from the tray id, and at last the external
 * spool, even when the row names no place at all.
 */
function measuredSlot(row: Members): number {
  const unit = integer(row['ams_id'], 255);
  const tray = integer(row['slot_id'], 255);
  // Both must be below 4: unit 1 with tray 2 is slot 6, while unit 255 goes on to the tray id.
  if (unit !== undefined && tray !== undefined && unit < 4 && tray < 4) return slotOf(unit, tray);
  const slot = integer(row['tray_id'], 255);
  // A tray id from 0 to 15 already is a slot number, so 9 stays 9.
  return slot !== undefined && slot <= 15 ? slot : externalSlot;
}
