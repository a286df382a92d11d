import { join } from 'node:path';
import { codeOf, CodedError, createKeyedQueue, pause } from '@zorlen/core';
import { FileLock } from '@zorlen/filesystem';
import { RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import { checkoutIdOfBranch } from '../git/checkouts.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

export interface BranchPlacesOptions {
  readonly port: Pick<
    RevisionPort,
    | 'describe'
    | 'gitOperation'
    | 'hasDraftCheckout'
    | 'headMark'
    | 'listWorktrees'
    | 'personsFolderOf'
    | 'removeDraftCheckout'
  >;
  /** Where other processes see which branches are getting folders. */
  readonly locksFolder: string;
}

/** Git holds its lock while it changes files. One that a killed Git has left is there for minutes. */
const looksAtLock = 100;
const lockedMilliseconds = 30;

export type BranchPlaces = ReturnType<typeof createBranchPlaces>;

/** Tells in which folder the files of a branch lie, and keeps the answer true until it was used. */
export function createBranchPlaces({ port, locksFolder }: BranchPlacesOptions) {
  /** Fails while another process makes a folder for the branch. */
  const lockFolderOf = async (branch: string): Promise<FileLock> => {
    await makeRepositoryFolder(locksFolder);
    const { objectFormat } = await port.describe();
    const path = join(locksFolder, `${checkoutIdOfBranch(objectFormat, branch)}.lock`);
    return FileLock.take(path).catch((error: unknown) => {
      throw codeOf(error) === 'AUTHORITY_ALREADY_OWNED' ? agentOn(branch) : error;
    });
  };

  const placeOn = async (branch: string): Promise<CheckoutPlace | undefined> =>
    (await port.listWorktrees()).find((place) => place.branch === branch);

  /** Waits for Git in a terminal, which changes files first and tells last to which branch they belong. */
  const outwaitGit = async (root?: string): Promise<boolean> => {
    const isLocked = async () => (await port.gitOperation(root))?.kind === 'locked';
    let isAtWork = await isLocked();
    for (let looks = 1; isAtWork && looks < looksAtLock; looks += 1) {
      await pause(lockedMilliseconds);
      isAtWork = await isLocked();
    }
    await pause(lockedMilliseconds); // it frees the lock before it moves the folder's head
    await port.headMark(root);
    return !isAtWork;
  };

  return {
    /**
     * Runs one operation at a time for each branch. Whoever gives a branch a folder, shows it in the project folder, deletes
     * it, or moves it without a folder, looks and acts in one operation. It may be waited for with the fence of a checkout,
     * so it never waits for a fence itself.
     */
    inOrder: createKeyedQueue(),

    placeOn,

    outwaitGit,

    /**
     * Whether Git in a terminal has taken the project folder to the branch, or may be about to. Whoever has moved the branch
     * meanwhile takes that back: the files there are those from before, and the next save would take the changes out.
     */
    async mayHaveCome(branch: string): Promise<boolean> {
      return !(await outwaitGit()) || (await placeOn(branch)) !== undefined;
    },

    /** Makes a folder for the branch, and has other processes leave that alone until it is done. */
    async whileLocked<Result>(branch: string, make: () => Promise<Result>): Promise<Result> {
      const lock = await lockFolderOf(branch);
      return make().finally(() => lock.remove());
    },

    /**
     * Fails where the branch is open in a folder that is none of the project's checkouts: the files there would no longer be
     * those of the branch, and the next commit would take its changes back.
     */
    async assertNotOpenElsewhere(branch: string): Promise<void> {
      const folder = await port.personsFolderOf(branch);
      if (folder !== undefined) {
        const message = `${branch} is open in ${folder}. Switch to another branch there first.`;
        throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
      }
      if (!(await port.hasDraftCheckout(branch))) return;
      const lock = await lockFolderOf(branch);
      await port.removeDraftCheckout(branch).finally(() => lock.remove()); // its maker was killed
    },
  };
}

/** For whoever wants the branch in the project folder, or gone. */
export function agentOn(branch: string): CodedError {
  const message = `An agent has begun to work on ${branch}. Wait until it is done, or stop it.`;
  return new CodedError('LEASE_UNAVAILABLE', message);
}
