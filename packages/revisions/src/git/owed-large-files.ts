// Large files that couldn't go to a remote with their revisions. Once these are there, nothing else tells of the files.

import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import type { LargeFile } from '../contract/port.ts';
import { openControlRecord } from '../records/control-record.ts';

/** A remote may take them some day, and asking it is slow. */
const pauseMilliseconds = 5 * 60_000;

type OwedFiles = Readonly<Record<string, readonly LargeFile[]>>;

/** Remotes are known by their addresses here, since another one may get the name. */
export function openOwedLargeFiles(gitFolder: string) {
  const record = openControlRecord(join(gitFolder, 'qiv', 'large-files-owed.json'), owedFilesOf);
  const askedAt = new Map<string, number>();
  return {
    readOf: async (url: string): Promise<readonly LargeFile[]> => (await record.read())[url] ?? [],

    areDue: (url: string, isAsked: boolean): boolean =>
      isAsked || Date.now() - (askedAt.get(url) ?? -Infinity) >= pauseMilliseconds,

    /** Returns all that is owed now. */
    async note(
      url: string,
      tried: readonly LargeFile[],
      refused: readonly LargeFile[],
    ): Promise<readonly LargeFile[]> {
      if (refused.length > 0) askedAt.set(url, Date.now());
      const all = await record.read();
      const before = all[url] ?? [];
      if (tried.length === 0 && refused.length === 0) return before;
      const done = new Set([...tried, ...refused].map(({ oid }) => oid));
      const owed = [...before.filter(({ oid }) => !done.has(oid)), ...refused];
      await record.write({ ...all, [url]: owed });
      return owed;
    },
  };
}

function owedFilesOf(json: unknown): OwedFiles {
  const remotes = Object.entries(isPlainRecord(json) ? json : {});
  return Object.fromEntries(
    remotes.map(([url, files]) => [url, Array.isArray(files) ? files.filter(isLargeFile) : []]),
  );
}

function isLargeFile(value: unknown): value is LargeFile {
  if (!isPlainRecord(value)) return false;
  const { path, oid, size } = value;
  const isObject = typeof oid === 'string' && /^[0-9a-f]{64}$/.test(oid);
  return isObject && typeof path === 'string' && typeof size === 'number';
}
