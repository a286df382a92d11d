import { isPlainRecord } from '@zorlen/core';

const publicApi = 'https://api.github.com';

export interface GitHubRepository {
  readonly url: string;
  /** Stays the same when the repository gets another name. */
  readonly repositoryId: string;
}

/** Finds "ada/plate" in what people copy: the name itself, the address of a page, or one for Git. */
export function repositoryNameIn(text: string): string | undefined {
  const [, owner, name] =
    /^(?:(?:https:\/\/|ssh:\/\/git@|git@)?github\.com[/:])?([\w-]+)\/([\w.-]+?)(?:\.git)?(?:\/.*)?$/i.exec(
      text.trim(),
    ) ?? [];
  return owner && name ? `${owner}/${name}` : undefined;
}

/** Asks GitHub which repository that is. It answers anybody, for public ones only. */
export async function findRepository(text: string, api = publicApi): Promise<GitHubRepository> {
  const name = repositoryNameIn(text);
  if (name === undefined) throw new Error('Enter the repository as “owner/name”.');
  const response = await fetch(`${api}/repos/${name}`, { credentials: 'omit' }).catch(() => {
    throw new Error('GitHub could not be reached. Try again later.');
  });
  if (response.status === 404) {
    throw new Error(
      `GitHub shows no public repository “${name}”. Make it there first; a private one can be used as a Git host.`,
    );
  }
  const answer: unknown = await response.json().catch(() => undefined);
  const id = isPlainRecord(answer) ? answer['id'] : undefined;
  if (!response.ok || !Number.isSafeInteger(id)) {
    throw new Error(
      `GitHub doesn’t answer for “${name}” now (${response.status}). Try again later.`,
    );
  }
  // Whoever signs in with a key has given the address for that.
  const isForKey = /^(?:ssh:\/\/)?git@/i.test(text.trim());
  const url = isForKey ? text.trim() : `https://github.com/${name}.git`;
  return { url, repositoryId: String(id) };
}
