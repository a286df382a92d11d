/*
 * Turns the wish of a chat to work somewhere into a checkout, or into a refusal that says why not.
 * The wish is the id asked for, or else the one in the chat's record. An id the project knows is
 * taken at once; for others the branch behind it is looked up, and its folder is found or opened.
 * No wish at all gives an empty answer, which leaves the choice to the caller.
 */
import { isPlainRecord } from '@zorlen/core';
import { chatFiles, chatsDirectory, type FileSystemProvider, type TurnKey } from '@zorlen/types';
import { bringBranch } from '../actors/backup-branches.ts';
import { listBranches } from '../actors/lines.ts';
import type { Operations } from '../actors/operations.ts';
import type { RevisionPort } from '../contract/port.ts';
import { checkoutIdOfBranch } from '../git/checkouts.ts';
import type { ListedBranch } from '../workflows/facts.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import { attemptIdOf } from '../workflows/turn-keys.ts';
import { admitMessage, type AdmitCode, type PlaceIntent } from './admission.ts';

export interface IntentsOptions {
  readonly project: Pick<RunningProject, 'ask' | 'state'>;
  readonly port: Pick<
    RevisionPort,
    'describe' | 'listRefs' | 'listRemotes' | 'listWorktrees' | 'readRef' | 'updateRef'
  >;
  readonly operations: Pick<Operations, 'isRemoved' | 'recordOperation'>;
  /** The files of the project folder. */
  readonly files: Pick<FileSystemProvider, 'readFile'>;
}

/** How long the files of a branch may take to be written. */
const longestOpening = 30_000; // milliseconds

/** Finds where a chat wants to work, and opens a folder for its branch if that has none. */
export function createIntents({ project, port, operations, files }: IntentsOptions): PlaceIntent {
  // A missing file, broken JSON and an id that is empty or no string all count as no wish, so a
  // damaged record can't keep a chat from working.
  const recordedCheckout = async (chatId: string): Promise<string | undefined> => {
    try {
      const path = `${chatsDirectory}/${chatId}/${chatFiles.record}`;
      const record: unknown = JSON.parse(await files.readFile(path, 'utf8'));
      const checkoutId = isPlainRecord(record) ? record['checkoutId'] : undefined;
      return typeof checkoutId === 'string' && checkoutId !== '' ? checkoutId : undefined;
    } catch {
      return undefined; // most chats have no record
    }
  };
  // An id isn't turned back into a name. It is worked out for each listed branch in the
  // repository's object format until one matches.
  const branchOf = async (checkoutId: string): Promise<ListedBranch | undefined> => {
    const { objectFormat } = await port.describe();
    const branches = await listBranches(port);
    return branches.find(({ name }) => checkoutIdOfBranch(objectFormat, name) === checkoutId);
  };

  /** The folder that has the branch, or else a new one. */
  const open = async (key: TurnKey, branch: string) => {
    // Made from the attempt, so the facts about other checkouts that pass by meanwhile can be told
    // from this answer.
    const requestId = `turn-placement:checkout:${attemptIdOf(key)}`;
    const answer = await project.ask(
      { type: 'addCheckout', requestId, branch },
      (fact) => {
        const isAnswer = fact.type === 'checkoutAdded' || fact.type === 'checkoutFailed';
        return isAnswer && fact.requestId === requestId ? fact : undefined;
      },
      { within: longestOpening },
    );
    if (answer?.type === 'checkoutAdded') return { checkoutId: answer.checkout.id };
    // No answer in time is a problem like any other: after 30000 ms the text names that limit.
    return { problem: answer?.reason ?? `It was not opened within ${longestOpening} ms.` };
  };

  return async (key, asked) => {
    // What is asked for now goes before the record, which isn't even read then.
    const checkoutId = asked ?? (await recordedCheckout(key.chatId));
    if (checkoutId === undefined) return {};
    if (project.state.checkouts.some(({ id }) => id === checkoutId)) return { checkoutId };
    const refuse = (code: AdmitCode, reason = '') => ({
      refusal: { code, message: admitMessage(code, checkoutId, reason) },
    });
    // A branch that has a head counts as there, whatever was recorded about its removal. Only
    // without one are the operations asked.
    const found = await branchOf(checkoutId);
    // The person may have made a deleted branch again with their own Git.
    const isDeleted = found?.head === undefined && (await operations.isRemoved(checkoutId));
    if (isDeleted) return refuse('CHECKOUT_UNKNOWN');
    if (!found) {
      // With a remote the branch may still come from there, so the refusal says it is unavailable,
      // not unknown.
      const mayArrive = (await port.listRemotes()).length > 0;
      return refuse(mayArrive ? 'BRANCH_UNAVAILABLE' : 'CHECKOUT_UNKNOWN');
    }
    const { name: branch } = found;
    await bringBranch(port, operations, branch); // it may be another device's
    const there = (await port.listWorktrees()).find((place) => place.branch === branch);
    // Only a live folder is used again; one of another kind is passed over and a folder is opened.
    if (there?.kind === 'live') return { checkoutId: there.id, branch };
    const opened = await open(key, branch);
    if (opened.checkoutId !== undefined) return { checkoutId: opened.checkoutId, branch };
    return refuse(
      'REVISIONS_UNAVAILABLE',
      opened.problem || `Branch ${branch} could not be opened.`,
    );
  };
}
