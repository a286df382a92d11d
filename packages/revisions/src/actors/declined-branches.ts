// Hosts let nobody change some branches. Many refuse everything that comes with one push then, so the rest goes again
// without them.

import type { PushReport, PushRequest, RefPushOutcome, RevisionPort } from '../contract/port.ts';
import { onlyAdds } from '../git/push-report.ts';
import { branchOfRef } from '../git/refs.ts';

/** Somebody has to allow it there first, and hosts lock out whoever is refused again and again. */
const pause = 5 * 60_000; // milliseconds

type Ref = PushRequest['refs'][number];
type Declined = Extract<RefPushOutcome, { readonly status: 'rejected' }>;

const isDeclined = (outcome: RefPushOutcome): outcome is Declined =>
  outcome.status === 'rejected' && outcome.isDeclined === true;

/** Pushes as the port does, and whatever the host declines keeps nothing else back. */
export function createPushesAround(port: Pick<RevisionPort, 'push'>): RevisionPort['push'] {
  /** By remote and ref, what was declined although nothing else was to blame. */
  const known = new Map<string, { readonly outcome: Declined; readonly at: number }>();

  return async (request) => {
    const keyOf = ({ name }: Pick<Ref, 'name'>) => `${request.remote} ${name}`;
    let largeFilesLeft: PushReport['largeFilesLeft'] = [];

    const push = async (refs: readonly Ref[]): Promise<RefPushOutcome[]> => {
      const report = await port.push({ ...request, refs });
      ({ largeFilesLeft } = report);
      const declined = report.refs.filter(isDeclined);
      const others = report.refs.filter((outcome) => !isDeclined(outcome));
      if (declined.length > 1 && !others.some(({ status }) => status === 'updated')) {
        const again = refs.filter(({ name }) => declined.some((outcome) => outcome.name === name));
        const middle = Math.ceil(again.length / 2);
        const first = await push(again.slice(0, middle));
        return [...others, ...first, ...(await push(again.slice(middle)))];
      }
      for (const outcome of declined) known.set(keyOf(outcome), { outcome, at: Date.now() });
      return [...report.refs];
    };

    const suspects = request.refs.filter((ref) => known.has(keyOf(ref)));
    const outcomes = await push(request.refs.filter((ref) => !suspects.includes(ref)));
    for (const ref of suspects) {
      const { outcome, at } = known.get(keyOf(ref))!;
      if (!request.isAsked && Date.now() - at < pause) outcomes.push(outcome);
      else {
        known.delete(keyOf(ref));
        outcomes.push(...(await push([ref])));
      }
    }
    return { refs: outcomes, largeFilesLeft };
  };
}

const aboutBranches =
  /protected|not (?:allowed|permitted)|pull requests?|merge requests?|rule violations|locked|frozen/i;

/** What the person can do about the branches that a host has declined. */
export function wordsOfDeclined(
  host: string,
  declined: readonly Pick<Declined, 'name' | 'reason'>[],
): string {
  const [first] = declined;
  if (!first || !(first.reason === onlyAdds || aboutBranches.test(first.reason)))
    return `${host} says: ${first?.reason}`;
  const names = declined.map(({ name }) => branchOfRef(name) ?? name);
  const last = names.pop()!;
  const branches = names.length > 0 ? `${names.join(', ')} and ${last}` : last;
  return first.reason === onlyAdds
    ? `${host} lets nobody take anything out of ${branches}. Allow it there, or bring it back with “git pull”.`
    : `${host} lets nobody change ${branches}. Allow it there, or go on in a branch of your own.`;
}
