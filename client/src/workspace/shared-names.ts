import { fileNameOf, parentPathOf } from '@zorlen/core';
import type { Workspace } from './workspace.ts';

/** A file's name, with its folder where another file has the same name. */
export interface NameAmongOthers {
  readonly title: string;
  readonly folder?: string;
}

export function nameOfText(path: string, workspace: Workspace): NameAmongOthers {
  return nameAmong(openPaths(workspace), path);
}

/** A model stays in view while files of other folders are read, so it is told from all that are listed. */
export function nameOfModel(path: string, workspace: Workspace): NameAmongOthers {
  const listed = workspace.files.rows.value?.map((row) => row.path) ?? [];
  return nameAmong([...openPaths(workspace), ...listed], path);
}

/** The paths of all texts and models that have a tab. */
function openPaths({ dock, mainModel }: Workspace): string[] {
  const paths = dock.tabs.map((tab) => {
    if (tab.kind === 'model') return tab.path ?? mainModel.value;
    return tab.kind === 'file' ? tab.path : undefined;
  });
  return paths.filter((path) => path !== undefined);
}

function nameAmong(paths: readonly string[], path: string): NameAmongOthers {
  const title = fileNameOf(path);
  const folder = parentPathOf(path);
  const isShared = paths.some((other) => other !== path && fileNameOf(other) === title);
  return isShared && folder !== '' ? { title, folder } : { title };
}
