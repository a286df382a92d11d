// An agent that decides begins with a branch whose texts have both sides between markers. No model reads those.

import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { readPartly, withContentsAt } from '../merge/deferred.ts';
import { decodeText } from '../merge/text.ts';

/** The branches on which agents decide. */
export const decidingBranches = 'decide/';

const marker = /^(?:<{7}|>{7}) /m;

export function hasMarkers(content: Uint8Array | undefined): boolean {
  return content !== undefined && marker.test(decodeText(content) ?? '');
}

/** Fails where the branch would bring texts in which both sides still stand. */
export async function assertNoMarkersLeft(
  port: Pick<
    RevisionPort,
    'conflicts' | 'diff' | 'listTree' | 'log' | 'readContents' | 'readRevision' | 'readTree'
  >,
  { branch, ours, theirs }: Readonly<Record<'branch' | 'ours' | 'theirs', string>>,
): Promise<void> {
  const isLeftIn = branch.startsWith(decidingBranches)
    ? hasMarkers
    : await markersOfConflicts(port, ours, theirs);
  if (!isLeftIn) return;
  const changes = await port.diff({ from: ours, to: theirs });
  const paths = changes.filter(({ kind }) => kind !== 'deleted').map(({ path }) => path);
  const tree = await readPartly(port, theirs, paths);
  const left: string[] = [];
  for (const path of paths) {
    const content = tree && (await withContentsAt(port, tree, [path])).get(path);
    if (isLeftIn(content)) left.push(path);
  }
  if (left.length === 0) return;
  const message = `Both versions still stand between conflict markers in ${left.join(', ')} of ${branch}. Ask the agent again, or choose yourself under “Decisions”.`;
  throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
}

/** The agent's branch may have another name by now. Other branches may have texts that tell of markers, which are no conflict. */
async function markersOfConflicts(
  port: Pick<RevisionPort, 'conflicts' | 'log'>,
  ours: string,
  theirs: string,
): Promise<typeof hasMarkers | undefined> {
  const brought = await port.log({ heads: [theirs], without: [ours] });
  const conflicts = brought.filter(({ conflicted }) => conflicted);
  if (conflicts.length === 0) return undefined;
  const labels = await Promise.all(conflicts.map(({ id }) => port.conflicts(id)));
  const lines = new Set(
    labels.flatMap((one) => one && [`<<<<<<< ${one.labels[0]}`, `>>>>>>> ${one.labels[2]}`]),
  );
  return (content) =>
    hasMarkers(content) &&
    decodeText(content!)!
      .split(/\r?\n/)
      .some((line) => lines.has(line));
}
