import type { RevisionStatus } from '../channel/status.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import type { CheckoutStatusChanged } from '../workflows/facts.ts';

/** What pages hear of a project that has no checkout but its own folder, and no remote. */
export function revisionStatusOf(
  projectId: string,
  { status, branch, headRevisionId, waitFor }: CheckoutStatusChanged,
): RevisionStatus {
  const checkoutRoot = `/projects/${projectId}`;
  const isDirty = status !== 'clean';
  return {
    projectId,
    checkoutId: liveCheckoutId,
    liveCheckoutId,
    checkoutRoot,
    ...(branch !== undefined && { line: { kind: 'branch', name: branch } }),
    registrySettled: true,
    projectDirty: isDirty,
    dirty: isDirty,
    minting: status === 'minting',
    ...(waitFor && { waiting: waitFor }),
    ...(headRevisionId !== undefined && { headRevisionId }),
    follow: 'live',
    attention: status === 'failed' || status === 'stale' ? 1 : 0,
    restore: { busy: false, mode: 'restore', canUndoRestore: false },
    remote: { kind: 'none', phase: 'none', overQuota: [], fetchOnly: false },
    publish: { phase: 'idle' },
    sync: {
      state: 'noRemote',
      pullPhase: 'idle',
      hasAppliedRemote: false,
      chats: 'ready',
      online: true,
      pendingCount: 0,
    },
    branches:
      branch === undefined
        ? []
        : [
            {
              name: branch,
              ...(headRevisionId !== undefined && { head: headRevisionId }),
              checkoutId: liveCheckoutId,
              checkoutRoot,
              leaseChatIds: [],
            },
          ],
    branchVerb: { busy: false },
    conflicts: [],
  };
}
