/*
 * Checks whether an agent may read or write a path, and returns it relative to the folder, with
 * forward slashes. `confine` tests the path as written, then follows its links by way of
 * `nearestExisting` and tests the real place, and only then asks the path policy and the rule for
 * Git. Refusals are thrown as `MaskedPathError`; other file system errors pass through.
 */
import { realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { codeOf, CodedError } from '@zorlen/core';
import { isForGit, qivPathPolicy } from '@zorlen/filesystem';

export class MaskedPathError extends CodedError {
  constructor(message: string) {
    super('WORKSPACE_MASKED_PATH', message);
  }
}

/** Gives a path below the folder as the project names it. Links lead nobody out. An agent writes its own notes. */
export async function confine(
  cwd: string,
  path: string,
  intent: 'read' | 'write',
  ownNotes: readonly string[] = [],
): Promise<string> {
  const outside = new MaskedPathError(`This agent may only read and write inside ${cwd}.`);
  const base = await realpath(cwd);
  const target = resolve(cwd, path);
  // The separator is added so that `/work/ab` doesn't pass as lying below `/work/a`.
  const isBelow = (folder: string) =>
    target === folder || target.startsWith(folder.endsWith(sep) ? folder : folder + sep);
  // The folder may be named as given or by its real path; either will do.
  if (!isBelow(cwd) && !isBelow(base)) throw outside;

  const { ancestor, rest } = await nearestExisting(target);
  const inside = relative(base, join(ancestor, rest));
  // On Windows `relative` gives an absolute path when the drives differ. A name such as `..notes`
  // is no way out and passes.
  if (isAbsolute(inside) || inside === '..' || inside.startsWith(`..${sep}`)) throw outside;
  const confined = inside.split(sep).join('/');
  const { agentAccess, consequence } = qivPathPolicy.classify(confined);
  if (agentAccess === 'hidden') {
    throw new MaskedPathError(`No path under ${path} exists for this agent.`);
  }
  if (intent === 'write' && agentAccess !== 'read-write' && !ownNotes.includes(confined)) {
    const reason =
      consequence === undefined ? 'Qiv records that itself' : 'other programs obey what it says';
    throw new MaskedPathError(`This agent may read but not write ${path}; ${reason}.`);
  }
  if (intent === 'write' && isForGit(confined)) {
    const reason = 'Git finds by that name what it runs';
    throw new MaskedPathError(`This agent may not write a file called ${path}; ${reason}.`);
  }
  return confined;
}

/** The real place of what exists of the path, and the rest of it. */
async function nearestExisting(
  target: string,
): Promise<{ readonly ancestor: string; readonly rest: string }> {
  // Climbs until something exists, as a file about to be written may not. If just `/p` exists,
  // `/p/new/a.txt` gives `/p` and `new/a.txt`. The root is its own parent, which ends the climb.
  for (let existing = target; ; existing = dirname(existing)) {
    try {
      return { ancestor: await realpath(existing), rest: relative(existing, target) };
    } catch (error) {
      if (codeOf(error) !== 'ENOENT' || existing === dirname(existing)) throw error;
    }
  }
}
