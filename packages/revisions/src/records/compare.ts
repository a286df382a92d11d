import { isPlainRecord } from '@zorlen/core';
import { createPace } from '../objects/pace.ts';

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
const version = 2;

/** Files in one line. All at once would hold the thread for a moment, and so would reading them. */
const filesInLine = 1000;

export async function formatCompareRecord({ files, ...record }: CompareRecord): Promise<string> {
  const pace = createPace();
  const lines = [JSON.stringify({ format, version, ...record, count: files.length })];
  for (let start = 0; start < files.length; start += filesInLine) {
    lines.push(JSON.stringify(files.slice(start, start + filesInLine)));
    await pace();
  }
  return `${lines.join('\n')}\n`;
}

/** Returns nothing for what another version wrote, or for a damaged file. */
export async function parseCompareRecord(text: string): Promise<CompareRecord | undefined> {
  const pace = createPace();
  const [first = '', ...lines] = text.trimEnd().split('\n');
  const json = jsonOf(first);
  if (!isPlainRecord(json) || json['format'] !== format || json['version'] !== version) return;
  const files: ComparedFile[] = [];
  for (const line of lines) {
    const listed = jsonOf(line);
    if (!Array.isArray(listed) || !listed.every(isComparedFile)) return undefined;
    for (const file of listed) files.push(file);
    await pace();
  }
  const { rules, head, ignores, ignored, treeId } = json;
  const isText = (value: unknown) => typeof value === 'string';
  const isValid =
    [rules, ignores, treeId].every(isText) &&
    (head === undefined || isText(head)) &&
    Array.isArray(ignored) &&
    ignored.every(isText) &&
    json['count'] === files.length;
  return isValid ? ({ rules, head, ignores, ignored, treeId, files } as CompareRecord) : undefined;
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function isComparedFile(value: unknown): value is ComparedFile {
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
