import type { RevisionPort } from '../contract/port.ts';
import type { ProjectEffects } from '../workflows/effects.ts';

export function createProjectEffects({
  port,
}: {
  readonly port: Pick<RevisionPort, 'listRefs'>;
}): ProjectEffects {
  return {
    readLines: async () => ({ branches: await port.listRefs(), conflicts: [] }),
  };
}
