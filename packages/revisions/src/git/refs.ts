/*
 * Reads, lists and moves refs, and guards each move against changes made by others. An update
 * passes through a queue for its ref, a check that the new commit is held, and, for a branch, the
 * index refresh, which is handed the actual move as a callback. A ref that isn't where the caller
 * expected it comes back as a conflict, while other failures throw.
 */
import { createKeyedQueue } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { NamedHead, RefUpdate, RefUpdateOutcome, RevisionPort } from '../contract/port.ts';
import { zeroObjectId } from '../objects/object-format.ts';
import { readCommit } from './commits.ts';
import type { IndexRefresh } from './indexes.ts';
import { knownRefs } from './known-refs.ts';
import { engineFailure, type GitStore } from './store.ts';

const branchPrefix = 'refs/heads/';

/** "main" is a branch, and so is "refs/heads/main". */
export function fullRefOf(name: string): string {
  return name.startsWith('refs/') ? name : branchPrefix + name;
}

/**
 * Returns undefined for refs outside refs/heads/, such as tags, which updateRef uses to pass by
 * the indexes.
 */
export function branchOfRef(ref: string): string | undefined {
  return ref.startsWith(branchPrefix) ? ref.slice(branchPrefix.length) : undefined;
}

type RefOperations = Pick<
  RevisionPort,
  'updateRef' | 'readRef' | 'readHead' | 'setHead' | 'listRefs'
>;

export function createRefs(store: GitStore, indexes: IndexRefresh): RefOperations {
  const queueFor = createKeyedQueue();

  const readRef = async (name: string): Promise<string | undefined> => {
    const ref = fullRefOf(name);
    // The callback looks up this one ref alone; the result is still searched by name, as it may
    // hold other refs.
    const refs = await knownRefs(store, async () => {
      const head = await store.textIfAny(['show-ref', '--verify', '--hash', '--', ref]);
      return head === undefined ? [] : [{ name: ref, head }];
    });
    return refs.find((one) => one.name === ref)?.head;
  };

  /** Returns whether the ref was where it was expected. */
  const swap = async ({ name, expectedHead, head }: RefUpdate): Promise<boolean> => {
    const ref = fullRefOf(name);
    // To update-ref, an old value of zeros means that the ref must not exist yet.
    const expected = expectedHead ?? zeroObjectId(await store.format());
    // A deletion compares first, so that deleting an absent ref that was expected to be absent
    // succeeds without running Git.
    if (head === undefined && (await readRef(ref)) !== expectedHead) return false;
    if (head === undefined && expectedHead === undefined) return true;
    const change = head === undefined ? ['-d', ref, expected] : [ref, head, expected];
    const { exitCode, stderr } = await store.run(['update-ref', ...change]);
    if (exitCode === 0) return true;
    // Git says the same when somebody else moved the ref, holds its lock, or when the disk is full.
    if ((await readRef(ref)) !== expectedHead) return false;
    // The ref is still where it was expected, so this is no conflict and must not be reported as
    // one.
    throw engineFailure(`Native Git could not move ${ref}.`, stderr);
  };

  const updateRef = async (update: RefUpdate): Promise<RefUpdateOutcome> => {
    const { name, expectedHead, head } = update;
    if (head !== undefined && !(await readCommit(store, head))) {
      throw new RevisionPortError(
        'UNKNOWN_REVISION',
        'Cannot publish a revision the store does not hold.',
      );
    }
    // The callback returns nothing to moveBranch, so the outcome of the swap travels through this
    // variable.
    let isMoved = false;
    const move = async () => {
      isMoved = await swap(update);
    };
    const ref = fullRefOf(name);
    await (branchOfRef(ref) === undefined
      ? move()
      : indexes.moveBranch({ branchRef: ref, from: expectedHead, to: head }, move));
    return isMoved
      ? { status: 'updated', name, previousHead: expectedHead, head }
      : {
          status: 'conflicted',
          name,
          expectedHead,
          actualHead: await readRef(ref),
          proposedHead: head,
        };
  };

  return {
    readRef,
    // The full name is the key, so "main" and "refs/heads/main" wait in the same queue.
    updateRef: (update) => queueFor(fullRefOf(update.name), () => updateRef(update)),

    async readHead() {
      const ref = await store.textIfAny(['symbolic-ref', '--quiet', 'HEAD']);
      const branch = ref === undefined ? undefined : branchOfRef(ref);
      if (ref === undefined || branch === undefined) return undefined;
      const head = await readRef(ref);
      // A branch without commits has a name but no head yet.
      return head === undefined ? { branch } : { branch, head };
    },

    async setHead(branch, { isAlone } = {}) {
      const branchRef = fullRefOf(branch);
      const move = async () => void (await store.output(['symbolic-ref', 'HEAD', branchRef]));
      // The target's head is read before HEAD moves; moveProject gets the switch as a callback.
      await indexes.moveProject({ branchRef, to: await readRef(branch) }, move, isAlone);
    },

    async listRefs(prefix = ''): Promise<NamedHead[]> {
      const isQualified = prefix.startsWith('refs/');
      // listRefsBelow adds its own slash, so "refs/tags/" becomes "refs/tags" here. An unqualified
      // "feat" searches all branches, and the filter below keeps "feature/x".
      const base = isQualified ? prefix.replace(/\/+$/, '') : 'refs/heads';
      const refs = await listRefsBelow(store, base);
      return refs
        .map(({ name, head }) => ({ name: isQualified ? name : branchOfRef(name)!, head }))
        .filter(({ name }) => name.startsWith(prefix))
        .toSorted((one, other) => one.name.localeCompare(other.name));
    },
  };
}

/** Tags are listed with the ids of their own objects. */
export async function listRefsBelow(store: GitStore, base: string): Promise<NamedHead[]> {
  // The slash keeps "refs/heads" from matching "refs/heads-old/x".
  return (await knownRefs(store)).filter(({ name }) => name.startsWith(`${base}/`));
}
