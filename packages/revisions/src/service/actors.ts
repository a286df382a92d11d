import { join } from 'node:path';
import type { FileSystemProvider } from '@zorlen/types';
import { createCaptures } from '../actors/captures.ts';
import { createFences } from '../actors/fences.ts';
import { createLeases } from '../actors/leases.ts';
import { createOperations } from '../actors/operations.ts';
import type { RevisionIdentity } from '../actors/provenance.ts';
import { createRecording } from '../actors/recording.ts';
import type { CheckoutPlace } from '../contract/port.ts';
import { readGitPerson } from '../git/person.ts';
import type { LocalRevisionPort } from '../git/port.ts';
import { openControlRecord } from '../records/control-record.ts';
import { createOperationLog, recordDevicesOf } from '../records/operation-log.ts';

/** The files of one checkout. */
export interface CheckoutFiles {
  /** Reads and watches them. */
  readonly files: FileSystemProvider;
  readonly writer: FileSystemProvider & Required<Pick<FileSystemProvider, 'writeFileChecked'>>;
}

export interface RevisionActorsOptions {
  readonly workspaceRoot: string;
  readonly port: LocalRevisionPort;
  readonly openFolder: (root: string) => CheckoutFiles;
  readonly warn: (message: string, error: unknown) => void;
}

export type RevisionActors = Awaited<ReturnType<typeof createRevisionActors>>;

/** What the effects of all machines of a project share. */
export async function createRevisionActors(options: RevisionActorsOptions) {
  const { workspaceRoot, port, openFolder, warn } = options;
  const recordOf = (name: string) => join(workspaceRoot, '.git', 'qiv', name);
  const person = await readGitPerson({ repositoryPath: workspaceRoot });
  const identity: RevisionIdentity = { resolve: async () => person, via: 'desktop' };

  const opened = new Map<string, CheckoutFiles>();
  const folderOf = ({ root }: Pick<CheckoutPlace, 'root'>) =>
    opened.getOrInsertComputed(root, openFolder);
  const filesOf = (place: Pick<CheckoutPlace, 'root'>) => folderOf(place).files;
  const writerOf = (place: Pick<CheckoutPlace, 'root'>) => folderOf(place).writer;

  const recording = createRecording(port);
  const devices = openControlRecord(recordOf('devices.json'), recordDevicesOf);
  return {
    port,
    identity,
    warn,
    filesOf,
    writerOf,
    recording,
    captures: createCaptures({ port, recording, filesOf }),
    leases: createLeases(recordOf('leases')),
    operations: createOperations(createOperationLog(port, devices), identity, warn),
    withFence: createFences(),
  };
}
