// A backup in a folder is data, but Git works there with the settings that it finds, and these can name programs.

import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { existsAt } from './files.ts';
import { settingIn, settingVariables, withoutHooks, type GitSetting } from './settings.ts';
import type { GitStore } from './store.ts';

/** Options for a push that keep programs from being started at its other end, if that is a folder. */
export async function receivingWithoutPrograms(store: GitStore, url: string): Promise<string[]> {
  if (!isFolder(url)) return [];
  const settings = await settingsOf(store, url);
  const variables = Object.entries(settingVariables(withoutHooks(settings)));
  // Git has a shell read this, and passes none of its own variables on.
  const words = variables.map(([name, value = '']) => `${name}=${quoted(value)}`);
  const tidying = settings.some(({ name }) => name === recentObjectsHook)
    ? ['-c', 'receive.autoGC=false']
    : [];
  // Of a save that a drive had to put aside, nobody else may have the files. Some people let Git delete nothing at all.
  const keeping =
    settingIn(settings, 'gc.pruneexpire') === undefined ? ['-c', 'gc.pruneExpire=1.year.ago'] : [];
  const options = [...pinnedForReceiving, ...tidying, ...keeping];
  const command = [...words, 'git', ...options, 'receive-pack'].join(' ');
  return [`--receive-pack=${command}`];
}

/** A program that Git asks before it deletes objects. No setting takes it back. */
export const recentObjectsHook = 'gc.recentobjectshook';

const pinnedForReceiving = [
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false',
  'core.alternateRefsCommand=true',
  'receive.denyCurrentBranch=refuse', // files that are checked out would go through filters
].flatMap((setting) => ['-c', setting]);

function isFolder(url: string): boolean {
  return /^file:/i.test(url) || /^(?:\/|[a-z]:[\\/])/i.test(url);
}

/** Git takes the first of these for the repository that an address means. */
const endings = ['/.git', '', '.git/.git', '.git'];

function pathOf(url: string): string {
  return /^file:/i.test(url) ? fileURLToPath(url) : url;
}

/**
 * Returns the Git folder that an address leads to, if that is on this computer. Whatever else lies in a project isn't Git's,
 * such as a folder "refs" with pictures.
 */
export async function gitFolderAt(url: string): Promise<string | undefined> {
  if (!isFolder(url)) return undefined;
  let path: string;
  try {
    path = pathOf(url);
  } catch {
    return undefined; // Git takes some addresses that Node.js doesn't
  }
  for (const ending of endings) {
    const folder = path + ending;
    const hasHead = await existsAt(join(folder, 'HEAD'));
    if (hasHead && (await isFolderItself(join(folder, 'refs')))) return folder;
  }
  return undefined;
}

/** A backup can come from anybody, with links to folders of the person's own. */
export async function isFolderItself(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined))?.isDirectory() === true;
}

async function settingsOf(store: GitStore, url: string): Promise<GitSetting[]> {
  const path = pathOf(url);
  const settings: GitSetting[] = [];
  for (const ending of endings) {
    if (!(await existsAt(path + ending))) continue;
    settings.push(...(await store.settings(path + ending).catch(() => []))); // it may be no Git folder
  }
  return settings;
}

function quoted(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`;
}
