import { isPlainRecord } from '@zorlen/core';

/** What the disk said of a file, and when the file was read. All times are milliseconds since 1970. */
export type ComparedFile = readonly [
  path: string,
  size: number,
  /** The later one of the times of its bytes and of its other facts, such as its mode. */
  changedAt: number,
  readAt: number,
];

/** Tells without reading them again which tree the files of a checkout make, as long as none has changed. */
export interface CompareRecord {
  /** A digest of all that decides how files are recorded. */
  readonly rules: string;
  readonly head?: string | undefined;
  /** The ignore context, and what the rules leave out. */
  readonly ignores: string;
  readonly ignored: readonly string[];
  readonly files: readonly ComparedFile[];
  readonly treeId: string;
}

const format = 'qiv-compare';
const version = 1;

export function formatCompareRecord(record: CompareRecord): string {
  return `${JSON.stringify({ format, version, ...record })}\n`;
}

/** Returns nothing for what another version wrote, or for a damaged file. */
export function parseCompareRecord(text: string): CompareRecord | undefined {
  const json = jsonOf(text);
  if (!isPlainRecord(json) || json['format'] !== format || json['version'] !== version) return;
  const { rules, head, ignores, ignored, files, treeId } = json;
  const isText = (value: unknown) => typeof value === 'string';
  const isValid =
    [rules, ignores, treeId].every(isText) &&
    (head === undefined || isText(head)) &&
    Array.isArray(ignored) &&
    ignored.every(isText) &&
    Array.isArray(files) &&
    files.every(isComparedFile);
  return isValid ? (json as unknown as CompareRecord) : undefined;
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function isComparedFile(value: unknown): boolean {
  if (!Array.isArray(value) || value.length !== 4) return false;
  const [path, ...numbers] = value as readonly unknown[];
  return typeof path === 'string' && numbers.every(Number.isFinite);
}

/** A file that was read this soon after it was written may have been written again without a new time. */
const settledAfter = 2000; // milliseconds

/** Whether exactly the recorded files are there, as they were when they were read. */
export function isAsCompared(
  { files }: Pick<CompareRecord, 'files'>,
  now: ReadonlyMap<string, Pick<FileNow, 'size' | 'changedAt'>>,
): boolean {
  return files.length === now.size && files.every((file) => isSameFile(file, now.get(file[0])));
}

/** Whether the file is as it was when it was read. */
export function isSameFile(
  [, size, changedAt, readAt]: ComparedFile,
  now: Pick<FileNow, 'size' | 'changedAt'> | undefined,
): boolean {
  const isSame = now?.size === size && now.changedAt === changedAt;
  return isSame && readAt - changedAt > settledAfter;
}

/** What the disk tells of a file. */
export interface FileNow {
  readonly size: number;
  readonly mtimeMs: number;
  readonly ctimeMs: number;
  /** The later one of its times. */
  readonly changedAt: number;
}
