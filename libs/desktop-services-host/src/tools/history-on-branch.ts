import type { RevisionHistoryView } from '@zorlen/revisions';

/** The history as it is for an agent on a branch of its own. `branch` returns nothing where it works on the person's. */
export function historyOnBranch(
  history: RevisionHistoryView,
  branch: () => string | undefined,
): RevisionHistoryView {
  return {
    async describe() {
      const place = await history.describe();
      const own = branch();
      return own === undefined ? place : { ...place, line: own, branch: own };
    },
    log(options) {
      const own = branch();
      return history.log({ ...(own !== undefined && { branch: own }), ...options });
    },
    formerPaths: (path) => history.formerPaths(path, branch()),
    diff: (from, to) => history.diff(from, to),
    conflict: (revisionId) => history.conflict(revisionId, branch()),
  };
}
