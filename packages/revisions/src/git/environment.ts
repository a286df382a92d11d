import { devNull } from 'node:os';
import { delimiter, dirname } from 'node:path';
import type { RemoteAddress } from '../contract/port.ts';
import type { SettingPairs } from './settings.ts';

/**
 * Holds for every Git command. A repository's own settings could otherwise start programs when it is only read, and by
 * default Git doesn't sync single objects and refs to the disk.
 */
export const pinnedConfiguration: readonly string[] = [
  'core.fsmonitor=false',
  `core.hooksPath=${devNull}`,
  'core.fsync=committed',
  'fetch.fsckObjects=true',
  // Old commits of many well-known repositories have these faults, which harm nobody.
  'fetch.fsck.zeroPaddedFilemode=warn',
  'fetch.fsck.missingSpaceBeforeDate=warn',
  'fetch.fsck.badTimezone=warn',
].flatMap((setting) => ['-c', setting]);

/** Transports are for remotes: a repository may name one to fetch missing objects from, with a program to reach it. */
const withoutTransports = { GIT_ALLOW_PROTOCOL: 'none', GIT_NO_LAZY_FETCH: '1' };

/**
 * Git takes and returns memory for each object that it compresses. By default the C library of Linux hands it back to the
 * system every time, which made a save of 50,000 files take 40 times as long.
 */
const keptMemory = { MALLOC_TRIM_THRESHOLD_: String(64 * 1024 * 1024) };

/**
 * What Git commands on these folders get to know. They find repositories in the folders themselves and never above, they
 * ask nobody for passwords, and they say in English what is wrong.
 */
export function gitEnvironment(folders: readonly string[]): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !/^GIT_/i.test(name));
  return {
    ...Object.fromEntries(inherited),
    ...withoutTransports,
    ...keptMemory,
    GIT_NO_REPLACE_OBJECTS: '1', // an id always names the same bytes
    LC_ALL: 'C',
    LANGUAGE: '',
    GIT_CEILING_DIRECTORIES: folders.map(dirname).join(delimiter),
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    SSH_ASKPASS: '',
  };
}

/** The value of the header that signs the person in at a remote, where their own Git can't. */
export type AuthorizationFor = (remote: RemoteAddress) => Promise<string | undefined>;

/** The transports that commands may use which talk to remotes: none that runs a program which the address names. */
export const transports = { GIT_ALLOW_PROTOCOL: 'file:git:http:https:ssh' };

/** Git would wait for ever on a connection that was lost without a word. Servers that are busy say so every few seconds. */
const stalledConnections = [
  ['http.lowSpeedLimit', '1'], // bytes in a second
  ['http.lowSpeedTime', '120'], // seconds
] as const;

/** Credential helpers would open a window at every try, whatever the person is doing. */
export const withoutSignIn: SettingPairs = [['credential.interactive', 'false']];

/** Settings for commands that talk to the remote. The person's own Git and its credential helpers go on working. */
export function remoteSettings(
  { url }: { readonly url: string },
  authorization: string | undefined,
): SettingPairs {
  const origin = /^https?:/i.test(url) && URL.parse(url)?.origin;
  if (!origin || authorization === undefined) return stalledConnections;
  return [
    ...stalledConnections,
    [`http.${origin}/.extraHeader`, `Authorization: ${authorization}`],
    // Git would take it along wherever the host sends it on to, also without encryption.
    ['http.followRedirects', 'false'],
  ];
}
