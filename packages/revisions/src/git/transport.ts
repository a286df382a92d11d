// Everything that is asked of remotes but large objects, which have their own way there.

import { RevisionPortError } from '../contract/errors.ts';
import type {
  FetchedRef,
  NamedHead,
  PushRequest,
  RefPushOutcome,
  RemoteAddress,
  RevisionPort,
  RevisionRemote,
} from '../contract/port.ts';
import { readCommit } from './commits.ts';
import { fetchWithinLimits } from './download-limits.ts';
import type { AuthorizationFor } from './environment.ts';
import { receivingWithoutPrograms } from './folder-remotes.ts';
import { pushLargeObjects, type LargeObjectPushOptions } from './large-object-push.ts';
import { listRefsWith } from './known-refs.ts';
import { openOwedLargeFiles } from './owed-large-files.ts';
import { parsePushPorcelain, type OfferedRef } from './push-report.ts';
import { putStrayFilesAside } from './put-aside.ts';
import { listRefsBelow } from './refs.ts';
import { plainReason } from './refusals.ts';
import type { RemoteSession } from './relay.ts';
import { outputAtRemote, remoteFailureOf, runAtRemote } from './remote-commands.ts';
import type { GitStore } from './store.ts';
import { findEndlessTree, tooManyFiles } from './tree-sizes.ts';
import { assertTransportValue, hostOf, remoteTrackingRef } from './transport-values.ts';

type Transport = Pick<RevisionPort, 'listRemoteRefs' | 'fetch' | 'push' | 'tryAccess'>;

/**
 * These come from the large object push because push spreads the whole options object into its
 * call to pushLargeObjects.
 */
export interface TransportOptions extends Pick<
  LargeObjectPushOptions,
  'largeObjects' | 'transfer' | 'listRemotes'
> {
  readonly store: GitStore;
  /**
   * Asked only when a caller brings no session of its own. Without it, commands run with no
   * authorization set.
   */
  readonly authorizationFor?: AuthorizationFor | undefined;
}

/**
 * Joins the commands at remotes with the local copies of their refs. Fetch and push both look the
 * remote up first and move its copies last, through noteHeads, so a call that fails on the way
 * doesn't claim a head that was never taken over.
 */
export function createTransport(options: TransportOptions): Transport {
  const { store, listRemotes, authorizationFor } = options;
  const owedLargeFiles = openOwedLargeFiles(store.gitFolder);

  /** Nothing goes to or comes from a remote that only the repository's settings name. */
  const remoteOf = async (name: string): Promise<RevisionRemote> => {
    assertTransportValue(name, 'remote');
    const remote = (await listRemotes()).find((one) => one.name === name);
    // A remote that is listed but has neither flag ends in the same error as one that isn't
    // listed.
    if (remote?.isConnected || remote?.isForPublishing) return remote;
    const message = `This project has no remote ${name} that was connected on this computer.`;
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  };
  const sessionWith = async (
    { name, url }: RemoteAddress,
    { session, isAsked }: Pick<PushRequest, 'session' | 'isAsked'> = {},
  ): Promise<RemoteSession> => {
    // Callers also pass whole remotes, so only the name and URL are taken on into the session.
    const address = { name, url };
    const authorization = session ?? (await authorizationFor?.(address));
    return { address, authorization, isAsked };
  };

  /** Keeps what is known of the remote's refs. */
  const noteHeads = async (remote: string, heads: readonly Partial<NamedHead>[]) => {
    // An entry without a head deletes the copy, one with a head sets it, whatever it was before.
    // Git applies all lines of one update-ref call together or none of them.
    const input = heads.map(({ name = '', head }) => {
      const copy = remoteTrackingRef(remote, name);
      return head === undefined ? `delete ${copy}\n` : `update ${copy} ${head}\n`;
    });
    if (input.length > 0) await store.output(['update-ref', '--stdin'], { input });
  };

  /** Returns where the copies of the remote's refs stand now. */
  const fetchRefs = async (
    remote: RevisionRemote,
    wanted: readonly string[],
    own: readonly NamedHead[],
    signal: AbortSignal | undefined,
  ): Promise<Map<string, string>> => {
    const session = await sessionWith(remote);
    return store.withRefs(own, async (folder) => {
      const options = { remote: { ...session, folder }, ...(signal && { signal }) };
      // The refspecs go in by stdin, one line for each wanted ref, and their plus sign accepts a
      // branch that was rewritten at the remote. The signal given here must stand after the spread
      // options, as it replaces the caller's own with the one that also ends the command at the
      // limits.
      await fetchWithinLimits({ gitFolder: store.gitFolder, remote, signal }, (limited, env) =>
        outputAtRemote(store, [...fetching, remote.url], {
          ...options,
          env,
          signal: limited,
          input: wanted.map((ref) => `+${ref}:${remoteTrackingRef(remote.name, ref)}\n`),
        }),
      );
      // Read with the same folder as the fetch and while withRefs still runs: the new heads are
      // looked up there, and fetch notes them in the repository only after its checks.
      return headsOf(await listRefsWith(store, options));
    });
  };

  return {
    async listRemoteRefs(remote, { signal, isAsked } = {}) {
      signal?.throwIfAborted();
      // A name has to belong to a connected or publishing remote. An address is taken as it is, so
      // one can be listed before it is a remote of the project.
      const address = typeof remote === 'string' ? await remoteOf(remote) : remote;
      assertTransportValue(address.name, 'remote');
      assertTransportValue(address.url, 'url');
      await putStrayFilesAside(address.url);
      const listed = await outputAtRemote(store, ['ls-remote', '--refs', '--', address.url], {
        remote: await sessionWith(address, { isAsked }),
        ...(signal && { signal }),
      });
      return listed
        .toString()
        .split('\n')
        .flatMap((line) => {
          // "ab12…", a tab and "refs/heads/main" become one entry. The empty piece after the last
          // line break has no head and drops out, as does an id of nothing but zeros.
          const [head, name] = line.split('\t');
          const isThere = head && /[^0]/.test(head); // Git lists what it can't read as well
          return isThere && name ? [{ name, head }] : [];
        });
    },

    async fetch({ remote: name, refs, advertised, signal }) {
      const remote = await remoteOf(name);
      for (const ref of refs) assertTransportValue(ref, 'ref');
      let own = await listRefsBelow(store, 'refs');
      // Taken before anything is deleted or fetched, as this is what the results are compared
      // with.
      const before = headsOf(own);
      if (advertised) {
        const there = new Set(advertised.map((ref) => remoteTrackingRef(name, ref.name)));
        // The remote's HEAD is spared because listRemoteRefs leaves it out with --refs, so its
        // absence from the list doesn't mean that it is gone.
        const isGone = ({ name: copy }: NamedHead) =>
          isCopyOf(name, copy) && !there.has(copy) && !copy.endsWith('/HEAD');
        const input = own.filter(isGone).map((ref) => `delete ${ref.name}\n`);
        // Git can't hold a ref "a" beside "a/b". If the remote replaced branch "a" by "a/b", the
        // old copy has to go before the fetch.
        if (input.length > 0) await store.output(['update-ref', '--stdin'], { input });
        own = own.filter((ref) => !isGone(ref)); // they could be in the way of new ones
      }
      const known = new Map(advertised?.map((ref) => [ref.name, ref.head]));
      // A ref is skipped only if its copy stands at the advertised head. With nothing advertised,
      // known is empty and every ref is fetched.
      const wanted = refs.filter((ref) => {
        const head = before.get(remoteTrackingRef(name, ref));
        return head === undefined || head !== known.get(ref);
      });
      // With nothing wanted, the copies from before are the answer, and the remote isn't
      // contacted.
      const now = wanted.length > 0 ? await fetchRefs(remote, wanted, own, signal) : before;
      // A ref without a copy even now is left out of the result. One that came for the first time
      // has no "before", which makes it count as moved below.
      const fetched = refs.flatMap((ref): FetchedRef[] => {
        const copy = remoteTrackingRef(name, ref);
        const [head, last] = [now.get(copy), before.get(copy)];
        return head === undefined
          ? []
          : [{ name: ref, head, ...(last !== undefined && { before: last }) }];
      });
      const moved = fetched.filter((ref) => ref.head !== ref.before);
      // Has to come before noteHeads: if it throws, no copy points to what was just fetched.
      await assertListable(store, remote, moved);
      await noteHeads(name, moved);
      return { refs: fetched };
    },

    async push(request) {
      const { remote: name, isAsked = false, signal } = request;
      const remote = await remoteOf(name);
      if (request.repositoryUrl !== undefined) assertTransportValue(request.repositoryUrl, 'url');
      const { offered, refused } = await offerOf(store, request);
      const owed = await owedLargeFiles.readOf(remote.url);
      // Files that aren't due yet stay out of this push, but are still reported as left if nothing
      // else is to be sent.
      const due = owedLargeFiles.areDue(remote.url, isAsked) ? owed : [];
      if (offered.length === 0 && due.length === 0) return { refs: refused, largeFilesLeft: owed };
      const session = await sessionWith(remote, request);
      const sent = { ...options, session, remote, refs: offered, owed: due, signal };
      const refusedFiles = await pushLargeObjects(sent);
      // Before the refs go, or nobody would know of them after a crash.
      const largeFilesLeft = await owedLargeFiles.note(remote.url, due, refusedFiles);
      // Owed files can be sent without any ref to offer, and then the work ends here.
      if (offered.length === 0) return { refs: refused, largeFilesLeft };
      const url = request.repositoryUrl ?? remote.url;
      await putStrayFilesAside(url); // the drive may have been at it since the backup was last asked
      // Each refspec names the id that offerOf found, so a ref that moves here in the meantime
      // doesn't change what is sent. The lease names the expected head itself, so Git doesn't have
      // to take it from a local copy. The exit code is needed as well as the output, because a
      // push with one rejected ref fails and still reports on the others.
      const { exitCode, stdout, stderr } = await runAtRemote(
        store,
        [
          ...packingOf(offered),
          'push',
          '--progress',
          '--porcelain',
          '--no-verify',
          '--no-follow-tags',
          '--recurse-submodules=no',
          ...(request.atomic ? ['--atomic'] : []),
          ...(await receivingWithoutPrograms(store, remote.url)),
          ...offered.map(({ name: ref, expected = '' }) => `--force-with-lease=${ref}:${expected}`),
          '--',
          url,
          ...offered.map(({ name: ref, head }) => `${head}:${ref}`),
        ],
        { remote: session, ...(signal && { signal }) },
      );
      const printed = stdout.toString();
      // In porcelain output, a line that starts with "!" and a tab is a rejected ref. A failure
      // with such a line is told ref by ref below; one without it concerns the whole push and is
      // thrown.
      if (exitCode !== 0 && !/^!\t/m.test(printed)) {
        throw remoteFailureOf(stderr, session);
      }
      const refs = parsePushPorcelain(printed, stderr, offered).map((outcome) =>
        outcome.status === 'rejected'
          ? { ...outcome, reason: plainReason(outcome.reason, hostOf(remote)) }
          : outcome,
      );
      // A rejected ref didn't move at the remote, so its copy stays where it was.
      await noteHeads(
        name,
        refs.filter((outcome) => outcome.status !== 'rejected'),
      );
      return { refs: [...refs, ...refused], largeFilesLeft };
    },

    async tryAccess({ url, authorization, fetchOnly, signal }) {
      assertTransportValue(url, 'url');
      const [own] = await listRefsBelow(store, 'refs/heads');
      // Many hosts let everybody read, so only a push tells whether they know the person.
      const trial =
        fetchOnly || !own
          ? ['ls-remote', '--refs', '--', url]
          : ['push', '--dry-run', '--no-verify', '--', url, `${own.head}:refs/heads/${own.name}-1`];
      // Nothing is returned: access is there if this doesn't throw. The dry run asks the host as a
      // push does, but updates nothing.
      await outputAtRemote(store, [...withoutOwnPasswords, ...trial], {
        remote: { address: { name: 'remote', url }, authorization },
        ...(signal && { signal }),
      });
    },
  };
}

/**
 * An empty value clears the credential helpers set so far, so a password saved on this computer
 * can't make the trial succeed in place of the given authorization. As an option of Git itself, it
 * must stand before the subcommand.
 */
const withoutOwnPasswords = ['-c', 'credential.helper='];

/**
 * Git compares files of the same name to send one as the difference to another. Chats have the same names and little else in
 * common: for 20 of them that took 60 s in place of 4, and saved nothing.
 */
function packingOf(refs: readonly OfferedRef[]): string[] {
  // Two chats are still compared; from three on, the window of 0 turns the search for differences
  // off for everything in that push.
  const chats = refs.filter(({ name }) => name.startsWith('refs/qiv/chats/'));
  return chats.length > mostCompared ? ['-c', 'pack.window=0'] : [];
}

const mostCompared = 2;

/**
 * The separator has to stay last, since fetchRefs adds the URL right behind it.
 */
const fetching = [
  'fetch',
  '--no-tags', // versions of other devices find their numbers first
  '--no-recurse-submodules',
  '--no-write-fetch-head',
  '--no-auto-maintenance',
  '--progress',
  '--stdin',
  '--',
];

/** Fails where a revision that has just come can't be listed, before any ref leads to it. */
async function assertListable(
  store: GitStore,
  remote: RevisionRemote,
  fetched: readonly NamedHead[],
): Promise<void> {
  if (fetched.length === 0) return;
  const heads = fetched.map(({ head }) => head);
  const list = async (...args: readonly string[]) => {
    const command = ['rev-list', '--format=%H %T', '--no-commit-header', '--stdin', ...args];
    const listed = await store.text(command, { input: heads.map((head) => `${head}\n`) });
    return listed === '' ? [] : listed.split('\n');
  };
  // The copies haven't moved yet, so leaving out what any ref reaches gives just the revisions
  // that are new here, each as its id and its tree's id.
  const fresh = await list('--ignore-missing', `--max-count=${mostLookedAt}`, '--not', '--all');
  // A full list may have been cut off before it came to some of the heads, so these are added by
  // themselves. Below the maximum, nothing was cut.
  const lines = fresh.length < mostLookedAt ? fresh : [...fresh, ...(await list('--no-walk'))];
  // Turned round, "commit tree" becomes a pair with the tree first. Revisions with the same tree
  // share one entry, so it is checked once, and the last of them is named in the message.
  const revisions = new Map(lines.map((line) => line.split(' ').toReversed() as [string, string]));
  const endless = await findEndlessTree(store, [...revisions.keys()]);
  if (endless === undefined) return;
  const id = revisions.get(endless)!.slice(0, 10);
  const message = `Revision ${id} in ${hostOf(remote)} has ${tooManyFiles}, so nothing is taken over from there.`;
  throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
}

/** Of a long history that comes at once, the latest revisions are enough: the others are seldom listed. */
const mostLookedAt = 20_000;

function headsOf(refs: readonly NamedHead[]): Map<string, string> {
  return new Map(refs.map(({ name, head }) => [name, head]));
}

function isCopyOf(remote: string, ref: string): boolean {
  // The slash after the name keeps the copies of a remote "home" apart from those of "home2".
  return ['refs/remotes', 'refs/qiv/remotes'].some((base) => ref.startsWith(`${base}/${remote}/`));
}

interface Offer extends OfferedRef {
  readonly expected?: string | undefined;
}

/**
 * With a lease, Git lets go of everything that the remote has and we don't. So only a ref that contains what the remote is
 * expected to have is offered at all, unless the person wants it replaced.
 */
async function offerOf(
  store: GitStore,
  { refs }: PushRequest,
): Promise<{ readonly offered: readonly Offer[]; readonly refused: readonly RefPushOutcome[] }> {
  const offered: Offer[] = [];
  const refused: RefPushOutcome[] = [];
  // All names are checked before any command runs, so one bad name fails the whole push and not
  // just its ref.
  for (const { name } of refs) assertTransportValue(name, 'ref');
  const heads = headsOf(await listRefsBelow(store, 'refs'));
  for (const { name, expected, replaces } of refs) {
    const known = heads.get(name);
    // Wanting a ref replaced skips the look at its history, but the expected head still goes into
    // the lease.
    if (known !== undefined && (replaces || (await isFollowedBy(store, expected, known)))) {
      offered.push({ name, head: known, expected });
      continue;
    }
    const containing = expected === undefined ? [] : [`--contains=${expected}`];
    const format = '--format=%(objectname)';
    // With an expected head, Git prints the ref only if that revision is somewhere in its history.
    // This finds what isFollowedBy misses, such as a head that is several revisions further.
    const head = await store.textIfAny(['for-each-ref', format, ...containing, '--', name]);
    if (head !== undefined) {
      offered.push({ name, head, expected });
      continue;
    }
    // Tells a ref that is here but lacks the expected revision from one that was deleted.
    const isThere =
      (await store.textIfAny(['rev-parse', '--verify', '--quiet', name])) !== undefined;
    const reason = isThere ? 'leaseLost' : 'It is no longer in this project.';
    refused.push({ status: 'rejected', name, reason });
  }
  return { offered, refused };
}

/** Knows what nearly always holds: the remote has the revision before, or none. Looking any further takes a command. */
async function isFollowedBy(
  store: GitStore,
  expected: string | undefined,
  head: string,
): Promise<boolean> {
  // If nothing is expected at the remote, there is no history to compare with.
  if (expected === undefined || expected === head) return true;
  // A commit that can't be read counts as not following, which leaves the answer to the slower
  // search in offerOf.
  const commit = await readCommit(store, head).catch(() => undefined);
  // Looks one step back only: for A, B, C in a row with C as the head, an expected B is found here
  // and an expected A isn't. For a merge, any of its parents will do.
  return commit?.parents.includes(expected) === true;
}
