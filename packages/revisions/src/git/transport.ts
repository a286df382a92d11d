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
import { remoteEnvironment, type AuthorizationFor } from './environment.ts';
import { pushLargeObjects, type LargeObjectPushOptions } from './large-object-push.ts';
import { parsePushPorcelain, type OfferedRef } from './push-report.ts';
import { listRefsBelow } from './refs.ts';
import { remoteRefusalOf } from './refusals.ts';
import { engineFailure, type GitStore } from './store.ts';
import { assertTransportValue, hostOf, remoteTrackingRef } from './transport-values.ts';

type Transport = Pick<RevisionPort, 'listRemoteRefs' | 'fetch' | 'push'>;

export interface TransportOptions extends Pick<
  LargeObjectPushOptions,
  'largeObjects' | 'transfer'
> {
  readonly store: GitStore;
  readonly listRemotes: () => Promise<RevisionRemote[]>;
  readonly authorizationFor?: AuthorizationFor | undefined;
}

export function createTransport(options: TransportOptions): Transport {
  const { store, listRemotes, authorizationFor } = options;

  const remoteOf = async (name: string): Promise<RevisionRemote> => {
    assertTransportValue(name, 'remote');
    const remote = (await listRemotes()).find((one) => one.name === name);
    if (remote) return remote;
    throw new RevisionPortError('INVALID_TRANSPORT', `This project has no remote ${name}.`);
  };
  const accessTo = async (remote: RemoteAddress, session?: string) => ({
    remote: hostOf(remote),
    env: remoteEnvironment(remote, {
      authorization: session ?? (await authorizationFor?.(remote)),
    }),
  });

  /** Keeps what is known of the remote's refs. */
  const noteHeads = async (remote: string, heads: readonly Partial<NamedHead>[]) => {
    const input = heads.map(({ name = '', head }) => {
      const copy = remoteTrackingRef(remote, name);
      return head === undefined ? `delete ${copy}\n` : `update ${copy} ${head}\n`;
    });
    if (input.length > 0) await store.output(['update-ref', '--stdin'], { input });
  };

  const copiesOf = async (remote: string): Promise<Map<string, string>> => {
    const copies = await listRefsBelow(
      store,
      `refs/remotes/${remote}`,
      `refs/qiv/remotes/${remote}`,
    );
    return new Map(copies.map(({ name, head }) => [name, head]));
  };

  return {
    async listRemoteRefs(remote, { signal } = {}) {
      signal?.throwIfAborted();
      const address = typeof remote === 'string' ? await remoteOf(remote) : remote;
      assertTransportValue(address.name, 'remote');
      assertTransportValue(address.url, 'url');
      const listed = await store.output(['ls-remote', '--refs', '--', address.url], {
        ...(await accessTo(address)),
        ...(signal && { signal }),
      });
      return listed
        .toString()
        .split('\n')
        .flatMap((line) => {
          const [head, name] = line.split('\t');
          return head && name ? [{ name, head }] : [];
        });
    },

    async fetch({ remote: name, refs, advertised, signal }) {
      const remote = await remoteOf(name);
      for (const ref of refs) assertTransportValue(ref, 'ref');
      const before = await copiesOf(name);
      if (advertised) {
        const there = new Set(advertised.map((ref) => remoteTrackingRef(name, ref.name)));
        const gone = [...before.keys()].filter(
          (copy) => !there.has(copy) && !copy.endsWith('/HEAD'),
        );
        const input = gone.map((copy) => `delete ${copy}\n`);
        if (gone.length > 0) await store.output(['update-ref', '--stdin'], { input });
      }
      const known = new Map(advertised?.map((ref) => [ref.name, ref.head]));
      const wanted = refs.filter((ref) => {
        const head = before.get(remoteTrackingRef(name, ref));
        return head === undefined || head !== known.get(ref);
      });
      if (wanted.length > 0) {
        await store.output(fetching(name), {
          ...(await accessTo(remote)),
          input: wanted.map((ref) => `+${ref}:${remoteTrackingRef(name, ref)}\n`),
          ...(signal && { signal }),
        });
      }
      const now = wanted.length > 0 ? await copiesOf(name) : before;
      const fetched = refs.flatMap((ref): FetchedRef[] => {
        const copy = remoteTrackingRef(name, ref);
        const [head, last] = [now.get(copy), before.get(copy)];
        return head === undefined
          ? []
          : [{ name: ref, head, ...(last !== undefined && { before: last }) }];
      });
      return { refs: fetched };
    },

    async push(request) {
      const { remote: name, signal } = request;
      const remote = await remoteOf(name);
      if (request.repositoryUrl !== undefined) assertTransportValue(request.repositoryUrl, 'url');
      const { offered, refused } = await offerOf(store, request);
      if (offered.length === 0) return { refs: refused };
      const access = await accessTo(remote, request.session);
      await pushLargeObjects({ ...options, ...access, remote, refs: offered, signal });
      const { exitCode, stdout, stderr } = await store.run(
        [
          ...packingOf(offered),
          'push',
          '--porcelain',
          '--no-verify',
          '--no-follow-tags',
          '--recurse-submodules=no',
          ...(request.atomic ? ['--atomic'] : []),
          ...(isFolder(remote.url) ? [`--receive-pack=${receivingWithoutPrograms}`] : []),
          ...offered.map(({ name: ref, expected = '' }) => `--force-with-lease=${ref}:${expected}`),
          '--',
          request.repositoryUrl ?? name,
          ...offered.map(({ name: ref, head }) => `${head}:${ref}`),
        ],
        { ...access, ...(signal && { signal }) },
      );
      const printed = stdout.toString();
      if (exitCode !== 0 && !/^!\t/m.test(printed)) {
        throw (
          remoteRefusalOf(stderr, hostOf(remote)) ??
          engineFailure('The remote could not be reached.', stderr)
        );
      }
      const refs = parsePushPorcelain(printed, stderr, offered);
      await noteHeads(
        name,
        refs.filter((outcome) => outcome.status !== 'rejected'),
      );
      return { refs: [...refs, ...refused] };
    },
  };
}

/**
 * Git compares files of the same name to send one as the difference to another. Chats have the same names and little else in
 * common: for 20 of them that took 60 s in place of 4, and saved nothing.
 */
function packingOf(refs: readonly OfferedRef[]): string[] {
  const chats = refs.filter(({ name }) => name.startsWith('refs/qiv/chats/'));
  return chats.length > mostCompared ? ['-c', 'pack.window=0'] : [];
}

const mostCompared = 2;

const fetching = (remote: string) => [
  'fetch',
  '--no-tags', // versions of other devices find their numbers first
  '--no-recurse-submodules',
  '--no-write-fetch-head',
  '--no-auto-maintenance',
  '--quiet',
  '--stdin',
  '--',
  remote,
];

export function isFolder(url: string): boolean {
  return /^file:/i.test(url) || /^(?:\/|[a-z]:[\\/])/i.test(url);
}

/** A backup in a folder is data. Git would start the programs that its hooks and settings name. */
const receivingWithoutPrograms =
  'git -c core.hooksPath=/dev/null -c core.alternateRefsCommand=true receive-pack';

interface Offer extends OfferedRef {
  readonly expected?: string | undefined;
}

/**
 * With a lease, Git lets go of everything that the remote has and we don't. So only a ref that contains what the remote is
 * expected to have is offered at all.
 */
async function offerOf(
  store: GitStore,
  { refs }: PushRequest,
): Promise<{ readonly offered: readonly Offer[]; readonly refused: readonly RefPushOutcome[] }> {
  const offered: Offer[] = [];
  const refused: RefPushOutcome[] = [];
  for (const { name, expected } of refs) {
    assertTransportValue(name, 'ref');
    // One command for what nearly always holds: each takes a moment, and every save waits for them.
    const containing = expected === undefined ? [] : [`--contains=${expected}`];
    const format = '--format=%(objectname)';
    const head = await store.textIfAny(['for-each-ref', format, ...containing, '--', name]);
    if (head !== undefined) {
      offered.push({ name, head, expected });
      continue;
    }
    const isThere =
      (await store.textIfAny(['rev-parse', '--verify', '--quiet', name])) !== undefined;
    const reason = isThere ? 'leaseLost' : 'It is no longer in this project.';
    refused.push({ status: 'rejected', name, reason });
  }
  return { offered, refused };
}
