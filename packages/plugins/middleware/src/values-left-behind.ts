import { fileNameOf, isEqual, isNotFoundError, layOver } from '@zorlen/core';
import {
  parameterEntryPath,
  parameterRecordsFolder,
  requireParameterRecord,
  savedParameterValues,
} from '@zorlen/parameters';
import type { WorkerFileSystem } from '@zorlen/runtime';
import type { KernelIssue, ParameterManifest, ParameterRecord } from '@zorlen/types';

type Files = Pick<WorkerFileSystem, 'readFile' | 'stat' | 'statTree'>;

/**
 * Tells of saved values that stayed behind when somebody moved a model without them, as by a command. They are offered and
 * never taken: the model may have been deleted, and another one made with the same name.
 */
export async function tellValuesLeftBehind(
  files: Files,
  entryPath: string,
  manifest: ParameterManifest,
): Promise<KernelIssue[]> {
  try {
    const found: KernelIssue[] = [];
    for (const path of await formerPathsOf(files, entryPath)) {
      const record = requireParameterRecord(await files.readFile(parameterEntryPath(path)));
      if (changesModel(manifest, record)) found.push(issueOf(path, entryPath));
    }
    return found;
  } catch {
    return []; // there is no such folder yet, or a record that nobody can read
  }
}

/** Where the model may have been before: there are values for a file of its name, and no such file. */
async function formerPathsOf(files: Files, entryPath: string): Promise<string[]> {
  const recordName = `${fileNameOf(entryPath)}.json`;
  const records = await files.statTree(parameterRecordsFolder);
  const namesakes = records.flatMap(({ path, type }) =>
    type === 'file' && fileNameOf(path) === recordName ? path.slice(0, -'.json'.length) : [],
  );
  const areGone = await Promise.all(namesakes.map((path) => isGone(files, path)));
  const gone = namesakes.filter((_, index) => areGone[index]);
  // Where a folder was moved, "b/main.ts" is now "parts/b/main.ts", whatever became of "a/main.ts".
  const most = Math.max(...gone.map((path) => sharedNames(path, entryPath)));
  return gone.filter((path) => sharedNames(path, entryPath) === most);
}

async function isGone(files: Files, path: string): Promise<boolean> {
  try {
    await files.stat(path);
    return false;
  } catch (error) {
    return isNotFoundError(error);
  }
}

/** How many names two paths share at their ends. */
function sharedNames(one: string, other: string): number {
  const [names, others] = [one, other].map((path) => path.split('/').toReversed());
  const count = names!.findIndex((name, index) => name !== others![index]);
  return count === -1 ? names!.length : count;
}

/** Whether the model is another one with any group of these values. */
function changesModel(manifest: ParameterManifest, record: ParameterRecord): boolean {
  return Object.keys(record.groups).some((activeGroup) => {
    const { values } = savedParameterValues(manifest, { ...record, activeGroup });
    return !isEqual(layOver(manifest.defaults, values), manifest.defaults);
  });
}

function issueOf(path: string, entryPath: string): KernelIssue {
  const [from, to] = [path, entryPath].map(parameterEntryPath);
  return {
    message: `The values saved for "${path}" are not used here. That file is gone: if it has become this one, move its record "${from}" to "${to}".`,
    code: 'RUNTIME',
    type: 'runtime',
    severity: 'warning',
    details: { valuesOf: path },
  };
}
