/*
 * Finds out who a printer is from its answer to get_version. The bytes are parsed, the envelope is
 * checked, and the first "ota" module with a valid serial number and a firmware version gives the
 * result. Without one, BAMBU_VERSION_INVALID is thrown.
 */
import { isSerial, normalizeBambuModel, type BambuModel } from '../models/device-values.ts';
import { BambuProtocolError } from './error.ts';
import { list, parseMessage, record, text, type Members } from './values.ts';

/** Who the printer says it is. */
export interface BambuVersion {
  readonly serial: string;
  readonly firmware: string;
  readonly model?: BambuModel;
}

/** Reads an answer that nobody has parsed yet. */
export function parseBambuVersionPayload(bytes: Uint8Array): BambuVersion {
  // Unreadable bytes become an empty message, which versionOf refuses with the same error as a
  // wrong answer.
  return versionOf(parseMessage(bytes) ?? {});
}

export function versionOf(message: Members): BambuVersion {
  const info = record(message['info']);
  const result = info?.['result'];
  // A missing result passes, and sequence_id may be the number 0 or the text "0".
  const isAnswer =
    info?.['command'] === 'get_version' &&
    String(info['sequence_id']) === '0' &&
    (typeof result !== 'string' || result.toLowerCase() === 'success');
  if (!isAnswer) throw new BambuProtocolError('BAMBU_VERSION_INVALID');
  for (const entry of list(info['module'], 64)) {
    const part = record(entry) ?? {};
    const serial = text(part['sn'], 64);
    const firmware = text(part['sw_ver'], 64);
    const isWhole = serial !== undefined && isSerial(serial) && firmware !== undefined;
    if (part['name'] !== 'ota' || !isWhole) continue;
    const model = normalizeBambuModel(text(part['project_name'], 64));
    // A name that fits no model leaves `model` out.
    return { serial, firmware, ...(model && { model }) };
  }
  throw new BambuProtocolError('BAMBU_VERSION_INVALID');
}
