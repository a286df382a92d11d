// Branches that another device has begun. They are in the backup, and here once somebody works with them.

import type { RevisionPort } from '../contract/port.ts';
import type { Operations } from './operations.ts';

type ReadPort = Pick<RevisionPort, 'listRemotes' | 'readRef'>;

/** The branch's head here or, as long as only the backup has the branch, the one there. */
export async function headHereOrInBackup(
  port: ReadPort,
  branch: string,
): Promise<string | undefined> {
  const head = await port.readRef(branch);
  if (head !== undefined) return head;
  const remote = (await port.listRemotes()).find(({ isConnected }) => isConnected);
  return remote && port.readRef(`refs/remotes/${remote.name}/${branch}`);
}

/** Makes the branch here if only the backup has it. Returns its head. */
export async function bringBranch(
  port: ReadPort & Pick<RevisionPort, 'updateRef'>,
  operations: Pick<Operations, 'recordOperation'>,
  branch: string,
): Promise<string | undefined> {
  const head = await headHereOrInBackup(port, branch);
  if (head === undefined || (await port.readRef(branch)) !== undefined) return head;
  const { status } = await port.updateRef({ name: branch, head });
  if (status !== 'updated') return port.readRef(branch);
  void operations.recordOperation(branch, undefined, head);
  return head;
}
