import { computed } from '@preact/signals';
import { createSerialQueue, fileNameOf, joinRootedPath, type Unsubscribe } from '@zorlen/core';
import type { NodeFsProviderClient } from '@zorlen/filesystem/client';
import {
  parameterEntryPath,
  parameterRecordsFolder,
  requireParameterRecord,
} from '@zorlen/parameters';
import type { ProjectHistory } from '../project/project-history.ts';
import type { Project } from '../project/project.ts';

type Files = Pick<NodeFsProviderClient, 'exists' | 'readdirEntries' | 'readFile'>;

/**
 * Tells where a model's file was before it was renamed, as long as values that were set for it are still there. Only the
 * history knows that files of different names are one. In old projects that takes it a while, so it is asked once, and only
 * where values are left of any such file.
 */
export function followFormerPath(
  path: string,
  project: Pick<Project, 'files' | 'follow'>,
  history: Pick<ProjectHistory, 'ask' | 'status'>,
  tell: (former: string | undefined) => void,
): Unsubscribe {
  let names: readonly string[] = []; // none until the file is saved
  const find = async () => {
    const files = await project.files;
    if (await files.exists(parameterEntryPath(path))) return undefined;
    const left = await recordsLeft(files, endingOf(path));
    if (left.length === 0) return undefined;
    if (names.length === 0) {
      const rows = await history.ask({ type: 'history', path });
      names = rows.flatMap((row) => row.path ?? []);
    }
    const former = names.find((name) => left.includes(name));
    return former !== undefined && (await hasValues(files, former)) ? former : undefined;
  };
  const inOrder = createSerialQueue();
  // Without a history, or a folder of values, there is nothing to tell.
  const look = () => inOrder(() => find().then(tell, () => tell(undefined)));
  const head = computed(() => history.status.value?.headRevisionId);
  const leaveHead = head.subscribe((revisionId) => void (revisionId !== undefined && look()));
  const leaveRecord = project.follow(parameterEntryPath(path), look);
  return () => {
    leaveHead();
    leaveRecord();
  };
}

/** The files of a language that are gone, and have values. Their folders are listed, since most projects have few of them. */
async function recordsLeft(files: Files, ending: string, folder = ''): Promise<string[]> {
  const recordsFolder = [parameterRecordsFolder, folder].filter(Boolean).join('/');
  const records = await files.readdirEntries(recordsFolder);
  const entries = await files.readdirEntries(folder).catch(() => []); // it may be gone, too
  const names = new Set(entries.map(({ name }) => name));
  const found = records.map(({ name, kind }) => {
    const path = joinRootedPath(folder, name);
    if (kind === 'dir') return recordsLeft(files, ending, path);
    const isLeft = name.endsWith(`${ending}.json`) && !names.has(name.slice(0, -'.json'.length));
    return isLeft ? [path.slice(0, -'.json'.length)] : [];
  });
  return (await Promise.all(found)).flat();
}

/** Such as ".scad". Who renames a model leaves it in its language. */
function endingOf(path: string): string {
  return /(?:\.[^.]*)?$/.exec(fileNameOf(path))![0];
}

async function hasValues(files: Files, path: string): Promise<boolean> {
  const { groups } = requireParameterRecord(await files.readFile(parameterEntryPath(path)));
  return Object.values(groups).some(({ values }) => Object.keys(values).length > 0);
}
