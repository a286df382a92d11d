import { lstat, readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { codeOf, untilAborted } from '@zorlen/core';
import { parseSegmentFrom, type ParsedSegment } from '../log/segments.ts';

export interface DeviceSegment extends ParsedSegment {
  readonly deviceId: string;
  readonly receivedAt: number;
  readonly unreadAt?: number;
}

/** Milliseconds. A disk that doesn't answer keeps nobody from the chat for longer. */
const READ_BOUND = 10_000;

/**
 * Reads the logs that other devices have left in a chat's folder, one file for each. Where one can't be read now, it
 * is given as it was before, and says so.
 */
export function createSegmentsReader(
  folder: string,
  readBound = READ_BOUND,
): () => Promise<readonly DeviceSegment[]> {
  let known: ReadonlyMap<string, KnownSegment> = new Map();
  let isHanging = false;
  const read = async () => {
    known = await readAll(folder, known);
    isHanging = false;
    return known;
  };
  return async () => {
    const found = isHanging
      ? undefined
      : await untilAborted(read(), AbortSignal.timeout(readBound)).catch(() => undefined);
    isHanging = !found;
    const segments = Array.from((found ?? known).values(), ({ segment }) => segment);
    return found ? segments : [...segments, unreadSegment('', Date.now())];
  };
}

interface KnownSegment {
  /** Tells whether the file has changed since. */
  readonly mark: string;
  readonly segment: DeviceSegment;
}

async function readAll(
  folder: string,
  known: ReadonlyMap<string, KnownSegment>,
): Promise<Map<string, KnownSegment>> {
  const read = new Map<string, KnownSegment>();
  let names: readonly string[];
  try {
    names = await logsIn(folder);
  } catch {
    const segment = unreadSegment('', await changeTimeOf(folder));
    return new Map([...known, ['', { mark: '', segment }]]);
  }
  for (const name of names) {
    const before = known.get(name);
    const path = join(folder, name);
    try {
      const found = await readSegment(path, before);
      if (found) read.set(name, found);
    } catch (error) {
      if (codeOf(error) === 'ENOENT') continue; // it was just being replaced
      const segment = before?.segment ?? unreadSegment(parse(name).name, 0);
      read.set(name, { mark: '', segment: { ...segment, unreadAt: await changeTimeOf(path) } });
    }
  }
  return read;
}

async function readSegment(
  path: string,
  before: KnownSegment | undefined,
): Promise<KnownSegment | undefined> {
  const file = await lstat(path);
  if (!file.isFile()) return undefined;
  const { size, mtimeMs, ctimeMs, ino } = file;
  const mark = `${ino} ${size} ${mtimeMs} ${ctimeMs}`;
  if (before?.mark === mark) return before;
  const parsed = parseSegmentFrom(before?.segment, await readFile(path));
  // Other times of a file can come along with it from the other device.
  return { mark, segment: { ...parsed, deviceId: parse(path).name, receivedAt: ctimeMs } };
}

async function logsIn(folder: string): Promise<string[]> {
  try {
    const names = await readdir(folder);
    return names.filter((name) => name.endsWith('.jsonl')).toSorted();
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  }
}

async function changeTimeOf(path: string): Promise<number> {
  const found = await lstat(path).catch(() => undefined);
  return found?.ctimeMs ?? Date.now();
}

function unreadSegment(deviceId: string, unreadAt: number): DeviceSegment {
  const nothing = { bytes: new Uint8Array(), rows: [], events: [], validByteLength: 0 };
  return { ...nothing, deviceId, receivedAt: unreadAt, unreadAt };
}
