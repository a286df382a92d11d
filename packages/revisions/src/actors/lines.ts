import type { RevisionPort } from '../contract/port.ts';
import type { Conflicts } from './conflicts.ts';
import type { ProjectEffects } from '../workflows/effects.ts';

export function createProjectEffects({
  port,
  conflicts,
}: {
  readonly port: Pick<RevisionPort, 'listRefs'>;
  readonly conflicts: Pick<Conflicts, 'listConflicts'>;
}): ProjectEffects {
  return {
    readLines: async () => ({
      branches: await port.listRefs(),
      conflicts: await conflicts.listConflicts(),
    }),
  };
}
