// Many objects in one go.

import { lookUpObjects } from './object-lookup.ts';
import { objectAtHostOnly, unreadableObject } from './object-answers.ts';
import type { GitStore, RunOptions } from './store.ts';

/** The bodies of objects by their ids. All of them have to be there, and of this type. */
export async function readObjects(
  store: GitStore,
  ids: Iterable<string>,
  type: 'blob' | 'commit' | 'tag' | 'tree',
  options?: Pick<RunOptions, 'signal'>,
): Promise<Map<string, Uint8Array>> {
  const wanted = [...new Set(ids)];
  const answers = await lookUpObjects(store, 'contents', wanted, options);
  // From version 2.47 on, Git calls them missing, and doesn't fail with the reason.
  if (answers.includes(undefined) && (await isPartialClone(store))) throw objectAtHostOnly();
  return new Map(
    wanted.map((id, index) => {
      const answer = answers[index];
      if (answer?.id !== id || answer.type !== type) throw unreadableObject();
      return [id, answer.content];
    }),
  );
}

async function isPartialClone(store: GitStore): Promise<boolean> {
  const promises = ['config', '--type=bool', '--get-regexp', String.raw`^remote\..*\.promisor$`];
  return (await store.textIfAny(promises))?.includes('true') === true;
}

/** Which of the ids the store holds. */
export async function presentObjects(store: GitStore, ids: Iterable<string>): Promise<Set<string>> {
  const wanted = [...ids];
  const answers = await lookUpObjects(store, 'info', wanted);
  return new Set(wanted.filter((_id, index) => answers[index]));
}
