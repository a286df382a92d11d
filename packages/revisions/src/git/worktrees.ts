import { readdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { existsAt, stateAt, textAt } from './files.ts';
import { createKnownListing } from './known-listing.ts';
import { knownRefs } from './known-refs.ts';
import type { GitStore } from './store.ts';

/** A folder with files of the repository, as Git lists it. */
export interface Worktree {
  readonly root: string;
  readonly isProject: boolean;
  readonly head?: string;
  /** The full ref. Absent while it is on no branch. */
  readonly branchRef?: string;
}

const knownWorktrees = createKnownListing(stateOfCheckouts, async (store) =>
  parseWorktrees(await store.text(['worktree', 'list', '--porcelain'])),
);

/** The project folder comes first. */
export async function listGitWorktrees(store: GitStore): Promise<Worktree[]> {
  const worktrees = await knownWorktrees(store);
  const heads = new Map((await knownRefs(store)).map(({ name, head }) => [name, head]));
  return worktrees.map(({ head: known, ...worktree }) => {
    // Branches move with each save, and nothing else does.
    const head = worktree.branchRef === undefined ? known : heads.get(worktree.branchRef);
    return { ...worktree, ...(head !== undefined && { head }) };
  });
}

/** A text that changes with all that the listing tells but for the heads of branches. */
async function stateOfCheckouts(store: GitStore): Promise<string | undefined> {
  const { gitFolder } = store;
  if (await existsAt(join(gitFolder, 'reftable'))) return undefined; // it has the branches of checkouts too
  const checkouts = await allCheckouts(store);
  const files = checkouts.flatMap(({ admin }) => [join(admin, 'HEAD'), join(admin, 'gitdir')]);
  const all = [join(gitFolder, 'config'), ...files];
  return JSON.stringify(await Promise.all(all.map(async (path) => [path, await stateAt(path)])));
}

function parseWorktrees(listed: string): Worktree[] {
  return listed.split(/\n\n+/).flatMap((block, index) => {
    const root = fieldOf(block, 'worktree');
    const head = fieldOf(block, 'HEAD');
    const branchRef = fieldOf(block, 'branch');
    if (root === undefined) return [];
    return {
      root,
      isProject: index === 0,
      ...(head !== undefined && !/^0+$/.test(head) && { head }),
      ...(branchRef !== undefined && { branchRef }),
    };
  });
}

function fieldOf(block: string, name: string): string | undefined {
  return new RegExp(`^${name} (.*)$`, 'm').exec(block)?.[1];
}

/** A checkout by what Git keeps of it. */
export interface Checkout {
  /** Git's own folder of the checkout, with its index. */
  readonly admin: string;
  /** What commands on it begin with. */
  readonly place: readonly string[];
}

export function projectCheckout(store: GitStore): Checkout {
  return { admin: store.gitFolder, place: [] };
}

/** Looking at Git's files takes less time than starting it. */
export async function allCheckouts(store: GitStore): Promise<Checkout[]> {
  const linked = join(store.gitFolder, 'worktrees');
  const names = await readdir(linked).catch(() => []);
  return [
    projectCheckout(store),
    ...(await Promise.all(names.map((name) => linkedCheckout(join(linked, name))))),
  ];
}

export async function checkoutsOn(store: GitStore, branchRef: string): Promise<Checkout[]> {
  const checkouts = await allCheckouts(store);
  const heads = await Promise.all(checkouts.map((one) => textAt(join(one.admin, 'HEAD'))));
  return checkouts.filter((_one, index) => heads[index]?.trim() === `ref: ${branchRef}`);
}

async function linkedCheckout(admin: string): Promise<Checkout> {
  const gitFile = (await textAt(join(admin, 'gitdir'))) ?? '';
  return { admin, place: ['-C', dirname(gitFile.trim())] };
}

/** Where Git keeps the index and the state of a checkout. */
export async function adminFolderOf(store: GitStore, root?: string): Promise<string | undefined> {
  if (root === undefined) return store.gitFolder;
  const pointer = (await textAt(join(root, '.git'))) ?? '';
  const named = /^gitdir: (.*)$/m.exec(pointer)?.[1];
  return named === undefined ? undefined : resolve(root, named.trim());
}

/** What a command on this checkout begins with. */
export function placeOf(root?: string): readonly string[] {
  return root === undefined ? [] : ['-C', root];
}
