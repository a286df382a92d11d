/*
 * Numbers the head of every branch that isn't reserved, then picks the one that the project folder
 * is on. Without a matching branch the place has no number or id, only the fallback line.
 */
import type { RevisionPlace } from '../contract/history.ts';
import type { RevisionPort } from '../contract/port.ts';
import { isReservedBranchName } from './branches.ts';
import { firstParentChain, pageOf, rememberNumber } from './numbers.ts';

/** Where the project folder stands, and how far each branch is. */
export async function readRevisionPlace(
  port: Pick<RevisionPort, 'readHead' | 'listRefs' | 'log'>,
): Promise<RevisionPlace> {
  const [live, refs] = await Promise.all([port.readHead(), port.listRefs()]);
  const heads = refs.filter(({ name }) => !isReservedBranchName(name));
  // Read without a limit, because the length of a chain is its head's number only if the chain
  // reaches the first revision.
  const page = pageOf(await port.log({ heads: [...new Set(heads.map(({ head }) => head))] }));
  const branches = heads.map(({ name, head }) => {
    const revisionNumber = [...firstParentChain(page, head)].length;
    rememberNumber(head, revisionNumber);
    return { name, revisionNumber, revisionId: head };
  });
  const here = branches.find(({ name }) => name === live?.branch);
  return Object.freeze({
    ...(live && { branch: live.branch }),
    ...(here && { revisionNumber: here.revisionNumber, revisionId: here.revisionId }),
    branches,
    line: here?.name ?? 'No history yet',
  });
}
