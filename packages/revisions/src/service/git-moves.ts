import { after } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { rootOf } from '../saving/places.ts';
import type { RunningProject } from '../workflows/run-project.ts';

const lookMilliseconds = 1000;

interface Standing {
  /** As the port marks the moves of the checkout. */
  readonly mark: string;
  /** How far the list of them went then. */
  readonly position: number;
}

/**
 * Has the checkouts read again once the person's own Git has moved one. Watches of files don't tell of "git switch -c",
 * "git commit --amend" and the like, which change none.
 */
export async function watchGitMoves(
  port: Pick<RevisionPort, 'headMark' | 'headsSince' | 'movesMark'>,
) {
  const standingOf = async (root?: string, position = Infinity) => {
    const mark = await port.movesMark(root);
    await port.headMark(root); // Git lists a commit just before the branch has it, and holds a lock until then
    const since = await port.headsSince(position, root);
    return { mark, position: since.position, isMoved: since.personsMoves.length > 0 };
  };
  const known = new Map<string, Standing>([[liveCheckoutId, await standingOf()]]);

  const hasMoved = async (checkoutId: string, root: string | undefined): Promise<boolean> => {
    const before = known.get(checkoutId);
    if (before && before.mark === (await port.movesMark(root))) return false;
    const { isMoved, ...now } = await standingOf(root, before?.position);
    known.set(checkoutId, now);
    return isMoved;
  };

  return {
    follow(project: Pick<RunningProject, 'send' | 'state'>): () => void {
      let isOver = false;
      let callOff = () => {};
      const look = async () => {
        const looks = project.state.checkouts.map(
          (one) => hasMoved(one.id, rootOf(one)).catch(() => false), // its folder may just be put away
        );
        const moved = await Promise.all(looks);
        if (isOver) return;
        // Qiv's own saves are known, and reading the checkouts after each would delay what comes from other computers.
        if (moved.includes(true)) project.send({ type: 'readBranches' });
        callOff = after(lookMilliseconds, () => void look());
      };
      void look();
      return () => {
        isOver = true;
        callOff();
      };
    },
  };
}
