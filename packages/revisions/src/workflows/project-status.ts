// What pages see of a project's revisions. Folders stand where pages get routes.

import type { BranchRow, RevisionStatus } from '../channel/status.ts';
import { isReservedBranchName } from '../history/branches.ts';
import type { ListedBranch, RevisionFacets } from './facts.ts';
import { selectedViewOf, viewOf } from './project-selection.ts';
import type { ProjectState } from './project-state.ts';

/** What is shown in place of machines that aren't there. */
export const absentFacets: RevisionFacets = {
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
  branchVerb: { busy: false },
};

/**
 * Computes the status from the state alone and changes nothing. What describes the selected
 * checkout (`dirty`, `minting`, `failure`) comes from its own last report, while `projectDirty`
 * and `attention` take in the reports of all checkouts. Optional fields that have no value are
 * left out, not set to undefined.
 */
export function selectRevisionStatus(state: ProjectState): RevisionStatus {
  const { projectId, conflicts, facets, follow, registrySettled, reports } = state;
  const view = selectedViewOf(state);
  const report = reports.get(state.selectedCheckoutId ?? '');
  const live = state.checkouts.find(({ kind }) => kind === 'live');
  const statuses = [...reports.values()].map(({ status }) => status);
  // Each stuck checkout and each waiting conflict adds one to `attention`: one failed checkout,
  // one minting and two conflicts give 3.
  const isStuck = (status: string) => status === 'failed' || status === 'stale';
  return {
    projectId,
    ...(view && { checkoutId: view.id, checkoutRoot: view.root }),
    ...(live && { liveCheckoutId: live.id }),
    ...(view?.branch !== undefined && { line: { kind: 'branch', name: view.branch } }),
    registrySettled,
    projectDirty: statuses.some((status) => status !== 'clean'),
    dirty: report !== undefined && report.status !== 'clean',
    ...(report?.isCompared && { isCompared: true }),
    minting: report?.status === 'minting',
    ...(report?.waitFor && { waiting: report.waitFor }),
    ...(report?.reason !== undefined && { failure: report.reason }),
    ...(view?.headRevisionId !== undefined && { headRevisionId: view.headRevisionId }),
    follow,
    attention: statuses.filter(isStuck).length + conflicts.length,
    restore: facets.restore,
    remote: facets.remote,
    publish: facets.publish,
    sync: facets.sync,
    branches: selectBranches(state),
    branchVerb: facets.branchVerb,
    conflicts: conflicts.map((conflict) => {
      const resolution = state.resolutions.get(conflict.revisionId);
      return resolution ? { ...conflict, resolution } : conflict;
    }),
  };
}

/**
 * The branches: those with a folder first, in the registry's order. Conflicts are shown only while they wait for a
 * decision.
 */
export function selectBranches(state: ProjectState): BranchRow[] {
  // By name, so that a checkout's row can take over what the listing knows of its remote side. The
  // head of such a row comes from the checkout's view instead.
  const listed = new Map(state.branches.map((branch) => [branch.name, branch]));
  const rows = new Map<string, BranchRow>();
  for (const checkout of state.checkouts) {
    const { branch: name, headRevisionId: head, id, root, leaseChatIds } = viewOf(state, checkout);
    if (name === undefined) continue;
    // A map keeps the place of a key that is set again, so two checkouts on one branch give a
    // single row, at the first one's place with the last one's values.
    rows.set(name, {
      name,
      ...(head !== undefined && { head }),
      checkoutId: id,
      checkoutRoot: root,
      leaseChatIds,
      ...onRemoteOf(listed.get(name)),
    });
  }
  // Keeps the first conflict's revision for each line, which serves as the head where the branch
  // isn't listed.
  const undecided = new Map<string, string>();
  for (const { line, revisionId } of state.conflicts) {
    if (!undecided.has(line)) undecided.set(line, revisionId);
  }
  const shown = state.branches.filter(
    ({ name }) => !isReservedBranchName(name) || undecided.has(name),
  );
  // These come after the listed branches, so a listed one keeps its own head and the loop skips
  // the repetition.
  const unlisted = [...undecided].map(([name, head]) => ({ name, head }));
  for (const { name, head, ...branch } of [...shown, ...unlisted]) {
    if (rows.has(name)) continue;
    const row = { name, ...(head !== undefined && { head }), leaseChatIds: [] };
    rows.set(name, { ...row, ...onRemoteOf(branch) });
  }
  return [...rows.values()];
}

/**
 * An `onRemote` of false is kept, since false differs from absent, but `isDiscarded` appears only
 * when true. A checkout whose branch isn't listed gets an empty object.
 */
function onRemoteOf({ onRemote, remoteHead, isDiscarded }: Partial<ListedBranch> = {}) {
  return {
    ...(onRemote !== undefined && { onRemote }),
    ...(remoteHead !== undefined && { remoteHead }),
    ...(isDiscarded && { isDiscarded }),
  };
}
