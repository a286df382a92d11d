import type { ParameterSnapshot } from '../changes/snapshot.ts';
import type { ParameterSetContext, ParameterSetReport, Step, WatchTrouble } from './context.ts';
import { holds, reasonOf } from './outcomes.ts';

const watchOutgrown: WatchTrouble = {
  code: 'WATCH_OUTGROWN',
  message: 'The model has files that are not watched yet.',
};

/** Takes over what was loaded, and tells of it when it is new. */
export function loaded(
  { current, watched, diagnostic }: ParameterSetContext,
  found: ParameterSnapshot,
): Step {
  const isNew = !current || !isSameSnapshot(current, found);
  const sources = Object.keys(found.manifest.identity.sourceFiles);
  const isOutgrown = sources.some((path) => !watched.includes(path));
  return {
    context: {
      ...(isNew && { current: found }),
      ...(isOutgrown && {
        watched: [found.path, ...sources],
        diagnostic: diagnostic ?? watchOutgrown,
      }),
    },
    reports: isNew ? [{ type: 'loaded', current: found }] : [],
  };
}

function isSameSnapshot(one: ParameterSnapshot, other: ParameterSnapshot): boolean {
  const isSameContract = one.identity.manifestRevision === other.identity.manifestRevision;
  return isSameContract && holds(one, other.bytes);
}

/** Refuses all requests: none can be planned. The next one, or a change of the files, has the load tried again. */
export function loadFailed(context: ParameterSetContext, error: unknown): Step {
  const { active, pending } = context;
  const requests = [...(active ? [active] : []), ...pending];
  const reports = requests.map(({ request: { requestId } }): ParameterSetReport => ({
    type: 'settled',
    outcome: { status: 'rejected', requestId, ...reasonOf(error, 'LOAD_FAILED') },
  }));
  return { context: { active: undefined, pending: [], refresh: 'manifest' }, reports };
}
