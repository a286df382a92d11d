// Grok keeps what the person has allowed for good in a file of its own. It is read to see whether an answer has landed
// there: the file belongs to another program, may change at any moment, and may be anything.

import { execFile } from 'node:child_process';
import { constants, type BigIntStats } from 'node:fs';
import { lstat, open, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import { after, codeOf, onAbort } from '@zorlen/core';
import { parse } from 'smol-toml';
import type { PermissionHandle } from '../dialect.ts';

/**
 * Names folders below `sessions` in `home`. `directory` is tried first, and `legacy` only when no
 * file is found there.
 */
export interface GrokPermissionLocation {
  /** Grok's own folder. */
  readonly home: string;
  /** The name of the project's folder there. */
  readonly directory: string;
  /** The name for the working folder, where that lies inside a repository. */
  readonly legacy?: string;
}

interface Decisions {
  readonly allowed: readonly string[];
  readonly denied: readonly string[];
}

/**
 * The two empty states differ in weight: `missing` counts as nothing allowed and can be compared,
 * while `unknown` rules out any comparison.
 */
export type PermissionSnapshot =
  | { readonly state: 'present'; readonly mcp: Decisions; readonly shell: Decisions }
  | { readonly state: 'missing' | 'unknown' };

const MAX_BYTES = 65_536;
/**
 * Applies separately to the git call and to each snapshot, whose one or two reads share it.
 */
const PROBE_MILLISECONDS = 2000;

const run = promisify(execFile);

/**
 * Finds where the permission file for a folder would be, without checking that it exists.
 * Undefined covers every doubt: Windows, relative paths, a missing home, a failed git call or an
 * aborted signal.
 */
export async function resolveLocation(
  folder: string,
  environment: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<GrokPermissionLocation | undefined> {
  const { HOME, GROK_HOME } = environment;
  if (process.platform === 'win32' || !isAbsolute(folder) || !HOME || !isAbsolute(HOME)) {
    return undefined;
  }
  try {
    const personal = await realpath(HOME);
    // The folder's name in Grok's home is derived from the path text, so a path that runs through
    // a link would yield another name. Only a path that is already resolved goes on.
    if ((await realpath(folder)) !== folder) return undefined;
    const scope = await scopeOf(folder, personal, environment, signal);
    // With `||`, an empty GROK_HOME falls back to the default folder too.
    const grokHome = GROK_HOME || join(personal, '.grok');
    if (signal.aborted || !isAbsolute(grokHome)) return undefined;
    const home = await realpath(grokHome);
    // For a folder `/w/app/lib` in a repository `/w/app`, `directory` is `%2Fw%2Fapp` and `legacy`
    // is `%2Fw%2Fapp%2Flib`. Where both would be equal, `legacy` is left out.
    const legacy = scope === folder ? {} : { legacy: sessionFolderName(folder) };
    return { home, directory: sessionFolderName(scope), ...legacy };
  } catch {
    return undefined;
  }
}

/** The repository around the folder, unless that is the home folder. */
async function scopeOf(
  folder: string,
  personal: string,
  environment: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<string> {
  // The C locale keeps git's messages in English, which the pattern below relies on, and the
  // person's and the system's git settings are kept out of the answer.
  const env = {
    ...environment,
    LC_ALL: 'C',
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: '/dev/null',
  };
  const limits = { env, signal, timeout: PROBE_MILLISECONDS, maxBuffer: 4096 };
  try {
    const { stdout } = await run('git', ['-C', folder, 'rev-parse', '--show-toplevel'], limits);
    // Removes just the newline that git appends, as a path may itself end in white space.
    const top = await realpath(stdout.replace(/\n$/, ''));
    return top === personal ? folder : top;
  } catch (error) {
    const { stderr = '' } = error as { readonly stderr?: string };
    // Only this message proves that there is no repository. A missing git, a timeout or any other
    // error is thrown on, and `resolveLocation` then gives undefined.
    const isOutside =
      /^fatal: not a git repository \(or any (?:of the parent directories\): \.git|parent up to mount point )/m;
    if (isOutside.test(stderr)) return folder;
    throw error;
  }
}

function sessionFolderName(path: string): string {
  // Escapes the slashes, so a whole path fits into one folder name.
  return encodeURIComponent(path);
}

/** What the file allows now. Never fails. */
export async function snapshot(
  { home, directory, legacy }: GrokPermissionLocation,
  signal: AbortSignal,
): Promise<PermissionSnapshot> {
  const read = await bounded(async () => {
    const first = await readSettings(home, directory);
    // Falls back only when the first file is missing. An unreadable first file stays unknown, or
    // the older file could answer in its place.
    return first.state === 'missing' && legacy !== undefined ? readSettings(home, legacy) : first;
  }, signal);
  return read ?? { state: 'unknown' };
}

/** Gives up waiting after a while, with undefined; nobody hears how the operation ends then. */
export async function bounded<Result>(
  operation: (signal: AbortSignal) => Promise<Result>,
  signal: AbortSignal,
): Promise<Result | undefined> {
  if (signal.aborted) return undefined;
  const deadline = new AbortController();
  // Settles with undefined as soon as the time is up or the caller's signal aborts, whichever
  // comes first.
  const { promise: late, resolve } = Promise.withResolvers<undefined>();
  const end = () => {
    deadline.abort();
    resolve(undefined);
  };
  const callOff = after(PROBE_MILLISECONDS, end);
  const forget = onAbort(signal, end);
  try {
    // The race does not stop the operation; that happens only if it heeds the signal it is given.
    // A rejection before the deadline reaches the caller, while a later one is swallowed by the
    // race.
    return await Promise.race([operation(deadline.signal), late]);
  } finally {
    // Runs on every outcome, so neither the timer nor the listener outlives the call.
    callOff();
    forget();
  }
}

/**
 * Reads the file once and accepts the content only if file and folders were the same before and
 * after. Any sign of a change gives `unknown`, so half-written content is not taken for an answer.
 */
export async function readSettings(home: string, directory: string): Promise<PermissionSnapshot> {
  const folders = [home, join(home, 'sessions'), join(home, 'sessions', directory)];
  const path = join(folders.at(-1)!, 'permission.toml');
  // Device and inode tell whether a path still leads to the same folder; big integers keep large
  // inode numbers exact.
  const identify = async () => {
    const found = await Promise.all(folders.map((folder) => stat(folder, { bigint: true })));
    return found.map(({ dev, ino }) => `${dev}:${ino}`).join(' ');
  };
  let file: Awaited<ReturnType<typeof open>> | undefined;
  try {
    const before = await identify();
    // Neither a link nor a pipe may lead the read elsewhere or hold it up.
    const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
    file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    const first = await file.stat({ bigint: true });
    // Opening without blocking lets a pipe get this far, and this check turns it away before
    // anything is read.
    if (!first.isFile() || first.size > MAX_BYTES) return { state: 'unknown' };
    // The spare byte reveals growth: a file of 65,536 bytes that gains one while being read gives
    // 65,537, which no longer equals the first size.
    const buffer = Buffer.alloc(MAX_BYTES + 1);
    const { bytesRead } = await file.read(buffer, 0, buffer.length, 0);
    const last = await file.stat({ bigint: true });
    // The open handle keeps pointing at the old file if another takes its place, so the path has
    // to be looked up again by name.
    const named = await lstat(path, { bigint: true });
    const isSteady =
      BigInt(bytesRead) === first.size &&
      isSame(first, last) &&
      isSame(last, named) &&
      !named.isSymbolicLink() &&
      before === (await identify());
    if (!isSteady) return { state: 'unknown' };
    // With `fatal`, invalid UTF-8 throws and ends as `unknown` instead of slipping in replacement
    // characters.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(buffer.subarray(0, bytesRead));
    return settingsIn(parse(text));
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '');
    // Not found means missing only if the file never opened. If it disappears after that, the read
    // was disturbed and the state is unknown.
    return { state: !file && isMissing ? 'missing' : 'unknown' };
  } finally {
    await file?.close();
  }
}

/**
 * Includes the change time in nanoseconds, so a rewrite of equal length is noticed as well.
 */
function isSame(one: BigIntStats, other: BigIntStats): boolean {
  const names = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;
  return names.every((name) => one[name] === other[name]);
}

/**
 * An absent list counts as empty, but a single entry that isn't a string makes the whole file
 * unknown.
 */
function settingsIn(table: Readonly<Record<string, unknown>>): PermissionSnapshot {
  const lists = [
    'allowed_mcp_tools',
    'disallowed_mcp_tools',
    'allowed_bash_commands',
    'disallowed_bash_commands',
  ].map((name) => table[name] ?? []);
  const isList = (list: unknown): list is string[] =>
    Array.isArray(list) && list.every((item) => typeof item === 'string');
  if (!lists.every(isList)) return { state: 'unknown' };
  const [allowedMcp, deniedMcp, allowedShell, deniedShell] = lists as [
    string[],
    string[],
    string[],
    string[],
  ];
  return {
    state: 'present',
    mcp: { allowed: allowedMcp, denied: deniedMcp },
    shell: { allowed: allowedShell, denied: deniedShell },
  };
}

/** Compares the file with how it was before the person was asked. */
export async function preparePermissionHandle(
  location: GrokPermissionLocation,
  signal: AbortSignal,
): Promise<PermissionHandle | undefined> {
  const before = await snapshot(location, signal);
  // Without a known starting point a later count would prove nothing, so there is no handle.
  if (before.state === 'unknown') return undefined;
  return {
    // Has three answers: true when more is allowed than before, false when not, undefined when the
    // file can't be read now or the signal has aborted.
    async isPersisted() {
      const now = await snapshot(location, signal);
      if (now.state === 'unknown') return undefined;
      // Compares numbers, not entries: from a missing file to one entry is 0 to 1 and gives true,
      // while one entry swapped for another gives false.
      return countAllowed(now) > countAllowed(before);
    },
  };
}

function countAllowed(settings: PermissionSnapshot): number {
  return settings.state === 'present'
    ? settings.mcp.allowed.length + settings.shell.allowed.length
    : 0;
}
