import { previewMerge } from '../actors/branches.ts';
import { lastChangeOf } from '../actors/undo.ts';
import type { MergePreview, SaveAnswer } from '../channel/requests.ts';
import type { RevisionRow } from '../contract/history.ts';
import type { CutTrigger } from '../contract/provenance.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { firstIgnoreContent } from '../large-objects/generated-blocks.ts';
import { placeOf } from '../saving/places.ts';
import { shownCheckoutIdOf } from '../workflows/project-selection.ts';
import { selectRevisionStatus } from '../workflows/project-status.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import type { RevisionActors } from './actors.ts';
import type { PageView } from './page-view.ts';
import type { SaveCheckout } from './saves.ts';

export interface ShownCheckoutOptions extends Pick<
  RevisionActors,
  'adoption' | 'agentSteps' | 'captures' | 'mergeOptions' | 'operations' | 'port' | 'stayingFiles'
> {
  readonly project: Pick<RunningProject, 'state'>;
  readonly pages: Pick<PageView, 'tellStatus'>;
  readonly saveCheckout: SaveCheckout;
}

/** What the person asks for where they look: in the project folder, or in that of an agent. */
export interface ShownCheckout {
  /** Saves it. The file at the path is about to be replaced, and is saved whoever has written it. */
  save(trigger?: CutTrigger, path?: string): Promise<SaveAnswer>;
  /** Saves, and keeps the large files that the history itself has beside it from now on. */
  adoptLargeFiles(): Promise<SaveAnswer>;
  /** What the person decides about files that rules leave out. Both save. */
  readonly ignoredFiles: {
    /** Takes files in that only stay out as before. */
    save(paths: readonly string[]): Promise<SaveAnswer>;
    /** Says whether files stay in the history that rules name, or all that were asked about. */
    decide(stay: boolean, paths?: readonly string[]): Promise<SaveAnswer>;
  };
  /** Whether the history leaves out what lies at the path in the project folder or below it, as it does with ignored keys. */
  isLeftOut(path: string): Promise<boolean>;
  /** What an undo would take back. */
  lastChange(): Promise<RevisionRow | undefined>;
  /** What merging the branch into this one would change. */
  previewMerge(branch: string): Promise<MergePreview>;
  /** Removes the lock that another program has left on the repository then. */
  removeLock(since: number): Promise<void>;
}

export function createShownCheckout(options: ShownCheckoutOptions): ShownCheckout {
  const { project, port, captures, stayingFiles, saveCheckout } = options;
  const idNow = () => shownCheckoutIdOf(project.state);
  return {
    save(trigger = 'save', path) {
      if (path !== undefined) options.agentSteps.beforeReplacing(idNow(), path);
      return saveCheckout(idNow(), trigger);
    },
    adoptLargeFiles() {
      options.adoption.ask(idNow());
      return saveCheckout(idNow(), 'save');
    },
    ignoredFiles: {
      async save(paths) {
        const checkoutId = idNow();
        await stayingFiles.letIn(await placeOf(port, checkoutId), paths);
        return saveCheckout(checkoutId, 'save');
      },
      async decide(stay, paths) {
        const checkoutId = idNow();
        await stayingFiles.decide(checkoutId, stay, paths);
        captures.lookAgain(checkoutId);
        const answer = await saveCheckout(checkoutId, 'save');
        options.pages.tellStatus();
        return answer;
      },
    },
    async isLeftOut(path) {
      if (captures.isFiltered(liveCheckoutId, path)) return true;
      const { paths } = await port.ignoredPaths(undefined, [path]);
      const below = paths.filter(
        (one) => one.startsWith(`${path}/`) && one.length > path.length + 1,
      );
      if (below.length === 0) return paths.length > 0;
      // Nobody misses what systems leave in each folder that somebody looks at, nor what programs make anew.
      const rules = new Map([['.gitignore', Buffer.from(firstIgnoreContent(undefined))]]);
      return (await port.ignoredWith(rules, below)).length < below.length;
    },
    lastChange: async () => lastChangeOf(options, await placeOf(port, idNow())),
    previewMerge: (branch) =>
      previewMerge(options, branch, selectRevisionStatus(project.state).headRevisionId),
    async removeLock(since) {
      const checkout = project.state.checkouts.find(({ id }) => id === idNow());
      await port.removeIndexLock(since, checkout?.kind === 'linked' ? checkout.root : undefined);
    },
  };
}
