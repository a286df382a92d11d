import { lstat, readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { codeOf } from '@zorlen/core';
import { parseSegmentFrom, type ParsedSegment } from '../log/segments.ts';

export interface DeviceSegment extends ParsedSegment {
  readonly deviceId: string;
  readonly receivedAt: number;
}

/** Reads the logs that other devices have left in a chat's folder, one file for each. */
export function createSegmentsReader(folder: string): () => Promise<readonly DeviceSegment[]> {
  let known = new Map<string, { readonly mark: string; readonly segment: DeviceSegment }>();
  return async () => {
    const read: typeof known = new Map();
    for (const name of await logsIn(folder)) {
      const path = join(folder, name);
      try {
        const file = await lstat(path);
        if (!file.isFile()) continue;
        const { size, mtimeMs, ctimeMs, ino } = file;
        const mark = `${ino} ${size} ${mtimeMs} ${ctimeMs}`;
        const before = known.get(name);
        if (before?.mark === mark) {
          read.set(name, before);
          continue;
        }
        const parsed = parseSegmentFrom(before?.segment, await readFile(path));
        // Other times of a file can come along with it from the other device.
        const segment = { ...parsed, deviceId: parse(name).name, receivedAt: ctimeMs };
        read.set(name, { mark, segment });
      } catch (error) {
        if (codeOf(error) !== 'ENOENT') throw error; // it was just being replaced
      }
    }
    known = read;
    return Array.from(read.values(), ({ segment }) => segment);
  };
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
