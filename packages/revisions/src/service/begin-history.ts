import { basename } from 'node:path';
import { mintStart, noteStart, type StartOptions } from '../actors/start-revision.ts';
import type { RevisionEvent } from '../channel/status.ts';
import type { RevisionPort } from '../contract/port.ts';
import { repositoryAround } from '../git/files.ts';
import type { StayingFiles } from '../saving/staying-files.ts';

export interface BeginHistoryOptions extends StartOptions {
  readonly port: StartOptions['port'] & Pick<RevisionPort, 'initStore'>;
  readonly workspaceRoot: string;
  readonly hasRepository: boolean;
  readonly stayingFiles: Pick<StayingFiles, 'begin'>;
}

/** Gives a folder that has none its repository and its first revision. Returns what the person should know of it. */
export async function beginHistory(options: BeginHistoryOptions): Promise<RevisionEvent[]> {
  const { workspaceRoot, hasRepository, port, files, stayingFiles } = options;
  // The note outlives a process that ends before the first revision is saved.
  if (!hasRepository) await noteStart(files);
  await port.initStore();
  const around = hasRepository ? undefined : await repositoryAround(workspaceRoot);
  await stayingFiles.begin();
  await mintStart(options);
  return around === undefined ? [] : [tellOfRepositoryAround(around)];
}

function tellOfRepositoryAround(folder: string): RevisionEvent {
  const name = basename(folder);
  const message = `This folder lies in your repository “${name}”, which stays as it is. Qiv keeps the history of this project in a repository of its own. Where the folder is new in “${name}”, “git add” takes it as a link there, and clones have it empty. To avoid that, open “${name}” itself.`;
  return { type: 'toast.ownRepository', message };
}
