// What Git runs of a repository when somebody merely looks at its files. Prompts, editors and agents do so wherever they
// work, and a repository may come from anybody.

import { execFile } from 'node:child_process';
import type { Stats } from 'node:fs';
import { lstat, readdir, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, parse, resolve } from 'node:path';
import { codeOf, messageOf } from '@zorlen/core';
import { liesWithin, locate, realPathOf } from '../disk/location.ts';
import { isLookingHook } from '../policy.ts';
import { isRepository } from './control-paths.ts';
import { mayRun, type GitSetting } from './git-settings.ts';

export interface GitPrograms {
  /** What runs as soon as somebody looks, or leads Git to what runs: a line for each. */
  readonly atOnce: readonly string[];
  /** Whether there are hooks besides, for commits or pushes. Those of Git LFS don't count. */
  readonly hasOtherHooks: boolean;
}

/** Judges an entry ".git", or a folder that is a repository by what it holds. */
export async function gitProgramsOf(repository: string, folder: string): Promise<GitPrograms> {
  const { gitDirectory, commonDirectory, isPlain } = await placeOf(repository);
  const files = [join(commonDirectory, 'config'), join(gitDirectory, 'config.worktree')];
  const read = await Promise.all(files.map(settingsIn));
  const settings = read.flatMap((one) => (typeof one === 'string' ? [] : one));
  const valuesOf = (wanted: string) =>
    settings.filter(({ name }) => name === wanted).map(({ value }) => value);

  const within = realPathOf(folder);
  const tops = valuesOf('core.worktree').map((value) => realPathOf(resolve(gitDirectory, value)));
  const isHere =
    isPlain &&
    (liesWithin(commonDirectory, within) ||
      tops.includes(realPathOf(dirname(repository))) ||
      (await isCheckoutOf(gitDirectory, repository)));

  const isEntry = basename(repository).toLowerCase() === '.git';
  const top = tops.at(-1) ?? (isEntry ? dirname(repository) : gitDirectory);
  const own = [within, commonDirectory, dirname(commonDirectory)];
  const named = valuesOf('core.hookspath');
  const hooks = await Promise.all([
    hooksIn(join(commonDirectory, 'hooks'), own),
    ...named.map((path) => hooksIn(resolve(top, path.replace(/^~(?=\/)/, homedir())), own)),
  ]);
  return {
    atOnce: [
      ...(isHere ? [] : [`Follows ${commonDirectory}`]),
      ...tops.filter((path) => !liesWithin(path, within)).map((path) => `core.worktree = ${path}`),
      ...read.filter((one) => typeof one === 'string'),
      ...settings.filter(mayRun).map(({ name, value }) => `${name} = ${value}`),
      ...hooks.flatMap(({ atOnce }) => atOnce),
    ],
    hasOtherHooks: named.length > 0 || hooks.some(({ hasOthers }) => hasOthers),
  };
}

interface Place {
  /** The checkout's own part. */
  readonly gitDirectory: string;
  /** The whole repository's part, with its settings and hooks. */
  readonly commonDirectory: string;
  /** Whether Git itself lays repositories out like this. Others may take their settings from any folder. */
  readonly isPlain: boolean;
}

async function placeOf(repository: string): Promise<Place> {
  const stats = await lstat(repository);
  const text = stats.isFile() ? await textAt(repository) : undefined;
  const [, path] = /^gitdir: ([^\r\n]+)[\r\n]*$/.exec(text ?? '') ?? [];
  const named = resolve(dirname(repository), path ?? repository);
  const found = await placeAt(named);
  const gitDirectory = found ?? named;
  const isEntry = found !== undefined && (stats.isDirectory() || path !== undefined);
  const hasCommon = await exists(join(gitDirectory, 'commondir'));
  const common = await textAt(join(gitDirectory, 'commondir'));
  const commonDirectory = realPathOf(resolve(gitDirectory, common?.replace(/[\r\n]+$/, '') ?? ''));
  const isCheckout = dirname(gitDirectory) === join(commonDirectory, 'worktrees');
  const isUsual = !hasCommon || (isCheckout && (await isRepository(commonDirectory)));
  return { gitDirectory, commonDirectory, isPlain: isEntry && isUsual };
}

/**
 * Where a path really leads, though nothing may be there yet. Nothing for a link that leads nowhere: by "/proc/self/cwd"
 * it may lead Git elsewhere than us.
 */
async function placeAt(path: string): Promise<string | undefined> {
  return locate(path).then(
    ({ realPath }) => realPath,
    () => undefined,
  );
}

/** Whether a repository has the entry as one of its further checkouts. */
async function isCheckoutOf(gitDirectory: string, entry: string): Promise<boolean> {
  const path = (await textAt(join(gitDirectory, 'gitdir')))?.trim();
  return path !== undefined && realPathOf(resolve(gitDirectory, path)) === realPathOf(entry);
}

/** Git itself reads the file: its format has many forms. A text tells why it can't. */
async function settingsIn(path: string): Promise<readonly GitSetting[] | string> {
  const stats = await lstat(path).catch(() => undefined);
  if (!stats) return [];
  if (!isAlone(stats)) return `Follows another file at ${basename(path)}`;
  const words = ['config', '--file', path, '--no-includes', '--list', '-z'];
  const { promise, resolve: answer } = Promise.withResolvers<readonly GitSetting[] | string>();
  const options = { cwd: parse(path).root, maxBuffer: 16 * 1024 * 1024 };
  execFile('git', words, options, (error, listed) => {
    if (codeOf(error) === 'ENOENT') answer([]); // where there is no Git, it runs nothing
    else if (error) answer(`Git can’t read its settings: ${messageOf(error).split('\n')[1] ?? ''}`);
    else answer(listed.split('\0').slice(0, -1).map(settingOf));
  });
  return promise;
}

function settingOf(entry: string): GitSetting {
  const end = entry.indexOf('\n');
  if (end < 0) return { name: entry, value: 'true' };
  return { name: entry.slice(0, end), value: entry.slice(end + 1) };
}

/** Looking runs but one hook, after Git has noted which files are unchanged. */
async function hooksIn(path: string, own: readonly string[]) {
  const folder = await placeAt(path);
  const names = await readdir(path).catch((error: unknown) =>
    ['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '') ? [] : undefined,
  );
  const isLink = (await lstat(path).catch(() => undefined))?.isSymbolicLink() ?? false;
  const isOwn = folder !== undefined && own.some((one) => liesWithin(folder, one));
  if (!isOwn || !names) return { atOnce: [`Runs hooks from ${path}`], hasOthers: true };
  const atOnce: string[] = [];
  let hasOthers = isLink;
  for (const name of names) {
    if (name.endsWith('.sample') || (await isOfLfs(join(path, name)))) continue;
    if (isLookingHook(name)) atOnce.push(`Runs the hook ${name}`);
    else hasOthers = true;
  }
  return { atOnce, hasOthers };
}

async function isOfLfs(hook: string): Promise<boolean> {
  const stats = await lstat(hook).catch(() => undefined);
  return stats !== undefined && isAlone(stats) && lfsHook.test((await textAt(hook)) ?? '');
}

/** As Git LFS writes its hooks. They say what to do where it is missing, in words that have changed. */
const lfsHook =
  /^#!\/bin\/sh\ncommand -v git-lfs >\/dev\/null 2>&1 \|\| \{ (?:echo|printf) >&2(?: "(?:[^"$`\\]|\\n)*")+; exit 2; \}\ngit lfs [a-z-]+ "\$@"\n*$/;

/** Whether the file can be changed under this name only. */
function isAlone(stats: Stats): boolean {
  return stats.isFile() && stats.nlink === 1;
}

async function exists(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined)) !== undefined;
}

const longestText = 65_536; // bytes; what is read here is much shorter

async function textAt(path: string): Promise<string | undefined> {
  try {
    const stats = await stat(path);
    return stats.isFile() && stats.size <= longestText ? await readFile(path, 'utf8') : undefined;
  } catch {
    return undefined;
  }
}
