import { changeBranches } from '../project/history-notices.ts';
import type { ProjectHistory } from '../project/project-history.ts';

/** Stands in place of everything else while the files are on no branch, as after a look at an old commit with Git. */
export function NoBranch({ history }: { readonly history: ProjectHistory }) {
  const { branches = [], branchVerb, waiting } = history.status.value ?? {};
  const begin = () => {
    const names = new Set(branches.map(({ name }) => name));
    const branch = freeNameLike(waiting?.branch ?? 'work', names);
    return changeBranches(history, { type: 'createBranch', branch });
  };
  return (
    <section class="no-branch">
      <p>{history.words.value.long}</p>
      <button type="button" class="main" disabled={branchVerb?.busy} onClick={() => void begin()}>
        Begin a branch
      </button>
    </section>
  );
}

/** Such as "main-2". People can rename it later. */
function freeNameLike(name: string, taken: ReadonlySet<string>): string {
  let number = 2;
  while (taken.has(`${name}-${number}`)) number += 1;
  return `${name}-${number}`;
}
