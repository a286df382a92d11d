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
    'diff' | 'listTree' | 'log' | 'readContents' | 'readRevision' | 'readTree'
  >,
  { branch, ours, theirs }: Readonly<Record<'branch' | 'ours' | 'theirs', string>>,
): Promise<void> {
  // It may have another name by now.
  const decides =
    branch.startsWith(decidingBranches) ||
    (await port.log({ heads: [theirs], without: [ours] })).some(({ conflicted }) => conflicted);
  if (!decides) return;
  const changes = await port.diff({ from: ours, to: theirs });
  const paths = changes.filter(({ kind }) => kind !== 'deleted').map(({ path }) => path);
  const tree = await readPartly(port, theirs, paths);
  const left: string[] = [];
  for (const path of paths) {
    const content = tree && (await withContentsAt(port, tree, [path])).get(path);
    if (hasMarkers(content)) left.push(path);
  }
  if (left.length === 0) return;
  const message = `Both versions still stand between conflict markers in ${left.join(', ')} of ${branch}. Ask the agent again, or choose yourself under “Decisions”.`;
  throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
}
