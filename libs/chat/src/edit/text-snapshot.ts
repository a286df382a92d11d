import { refuse, type EditRefusal } from './refusal.ts';

/** The largest file that can be edited, before the edit and after it. */
export const editFileMaxBytes = 256 * 1024;

/** A file as an edit is planned on it. */
export interface TextSnapshot {
  readonly bytes: Uint8Array;
  /** The text without its byte-order mark. */
  readonly content: string;
  /** Whether the file begins with a byte-order mark. */
  readonly bom: boolean;
}

export type Plan = (snapshot: TextSnapshot) => PlanResult;

export type PlanResult = PlannedText | EditRefusal;

export interface PlannedText {
  readonly ok: true;
  readonly content: string;
  readonly occurrences: number;
}

export interface PlannedSnapshot {
  readonly ok: true;
  readonly snapshot: TextSnapshot;
  readonly replacementBytes: Uint8Array;
  readonly plan: PlannedText;
}

export function planSnapshot(bytes: Uint8Array, plan: Plan): PlannedSnapshot | EditRefusal {
  const decoded = decodeClientText(bytes);
  if (!decoded.ok) return decoded;
  const { snapshot } = decoded;
  const planned = plan(snapshot);
  if (!planned.ok) return planned;
  const replacementBytes = new TextEncoder().encode(
    snapshot.bom ? byteOrderMark + planned.content : planned.content,
  );
  return replacementBytes.length > editFileMaxBytes
    ? refuse('resultTooLarge', `Edited file exceeds the ${editFileMaxBytes}-byte limit.`)
    : { ok: true, snapshot, replacementBytes, plan: planned };
}

export function decodeClientText(
  bytes: Uint8Array,
): { readonly ok: true; readonly snapshot: TextSnapshot } | EditRefusal {
  if (bytes.length > editFileMaxBytes) return tooLargeToEdit();
  if (hasForeignByteOrderMark(bytes)) {
    return refuse('unsupportedTextEncoding', 'Only UTF-8 text files are supported.');
  }
  const bom = startsWith(bytes, [0xef, 0xbb, 0xbf]);
  try {
    const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
    const content = decoder.decode(bom ? bytes.subarray(3) : bytes);
    return { ok: true, snapshot: { bytes: bytes.slice(), content, bom } };
  } catch {
    return refuse('invalidTextEncoding', 'Target file is not valid UTF-8.');
  }
}

export function tooLargeToEdit(): EditRefusal {
  return refuse('resultTooLarge', `Target file exceeds the ${editFileMaxBytes}-byte limit.`);
}

/** Whether the bytes say that they are text in UTF-16 or UTF-32. */
export function hasForeignByteOrderMark(bytes: Uint8Array): boolean {
  return foreignByteOrderMarks.some((mark) => startsWith(bytes, mark));
}

const byteOrderMark = '\ufeff';

const foreignByteOrderMarks: readonly (readonly number[])[] = [
  [0xff, 0xfe], // little-endian, also of UTF-32
  [0xfe, 0xff],
  [0x00, 0x00, 0xfe, 0xff],
];

function startsWith(bytes: Uint8Array, start: readonly number[]): boolean {
  return start.every((byte, index) => bytes[index] === byte);
}
