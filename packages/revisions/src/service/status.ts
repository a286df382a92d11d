/*
 * Writes routes over checkoutRoot in a status and its branches: the project's route for the live
 * checkout, one by id for others.
 */
import type { RevisionStatus } from '../channel/status.ts';

/** The status as pages get it: they never learn folders. */
export function withRoutes(status: RevisionStatus): RevisionStatus {
  const { projectId, liveCheckoutId, checkoutId, branches } = status;
  const routeOf = (id: string | undefined) => {
    if (id === undefined) return {};
    return {
      checkoutRoot: id === liveCheckoutId ? `/projects/${projectId}` : `/checkouts/${id}`,
    };
  };
  // Routes come last, so they win over a checkoutRoot already there.
  return {
    ...status,
    ...routeOf(checkoutId),
    branches: branches.map((branch) => ({ ...branch, ...routeOf(branch.checkoutId) })),
  };
}
