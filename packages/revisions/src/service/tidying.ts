import type { Operations } from '../actors/operations.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { RunningProject } from '../workflows/run-project.ts';

/** Git looks by itself whether there is enough to pack. */
const savesBetweenTidying = 100;

export interface TidyingOptions {
  readonly project: Pick<RunningProject, 'facts'>;
  readonly port: Pick<RevisionPort, 'tidyStore'>;
  readonly operations: Pick<Operations, 'lookAgain'>;
  readonly warn: (message: string, error: unknown) => void;
}

/** Has the history packed now and then, as long as the project is open. */
export function tidyAfterSaves({ project, port, operations, warn }: TidyingOptions): void {
  let saves = 0;
  project.facts.subscribe(({ type }) => {
    if (type !== 'revisionMinted') return;
    saves += 1;
    if (saves % savesBetweenTidying !== 0) return;
    port.tidyStore().catch((error: unknown) => {
      operations.lookAgain();
      warn('The history could not be packed.', error);
    });
  });
}
