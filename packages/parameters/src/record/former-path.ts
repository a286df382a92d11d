import { fileNameOf, isNotFoundError, joinRootedPath } from '@zorlen/core';
import type { DirectoryEntry } from '@zorlen/types';
import { parameterEntryPath, parameterRecordsFolder, requireParameterRecord } from './record.ts';

interface Files {
  exists(path: string): Promise<boolean>;
  readdirEntries(path: string): Promise<readonly DirectoryEntry[]>;
  readFile(path: string): Promise<Uint8Array>;
}

/**
 * Finds where a model's file was before, if the values that were set for it are still there. `namesOf` tells the paths that
 * it had, the latest first. That takes the history of old projects a while, so it is asked only where values are left of any
 * such file.
 */
export async function findFormerPath(
  files: Files,
  path: string,
  namesOf: () => Promise<readonly string[]>,
): Promise<string | undefined> {
  if (await files.exists(parameterEntryPath(path))) return undefined;
  const left = await recordsLeft(files, endingOf(path));
  if (left.length === 0) return undefined;
  const former = (await namesOf()).find((name) => left.includes(name));
  return former !== undefined && (await hasValues(files, former)) ? former : undefined;
}

/** The files of a language that are gone, and have values. Their folders are listed, since most projects have few of them. */
async function recordsLeft(files: Files, ending: string, folder = ''): Promise<string[]> {
  const recordsFolder = [parameterRecordsFolder, folder].filter(Boolean).join('/');
  const records = await files.readdirEntries(recordsFolder);
  const entries = await files.readdirEntries(folder).catch(emptyIfGone);
  const names = new Set(entries.map(({ name }) => name));
  const found = records.map(({ name, kind }) => {
    const path = joinRootedPath(folder, name);
    if (kind === 'dir') return recordsLeft(files, ending, path);
    const isLeft = name.endsWith(`${ending}.json`) && !names.has(name.slice(0, -'.json'.length));
    return isLeft ? [path.slice(0, -'.json'.length)] : [];
  });
  return (await Promise.all(found)).flat();
}

/** Of a folder that can't be read for another reason, nobody knows what has gone. */
function emptyIfGone(error: unknown): [] {
  if (isNotFoundError(error)) return [];
  throw error;
}

/** Such as ".scad". Who renames a model leaves it in its language. */
function endingOf(path: string): string {
  return /(?:\.[^.]*)?$/.exec(fileNameOf(path))![0];
}

async function hasValues(files: Files, path: string): Promise<boolean> {
  const { groups } = requireParameterRecord(await files.readFile(parameterEntryPath(path)));
  return Object.values(groups).some(({ values }) => Object.keys(values).length > 0);
}
