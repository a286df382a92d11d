/*
 * Lists, connects and removes the remotes of a project. The listing joins two sources, the
 * repository's `remote.*` settings and the decisions kept apart from them, and a decision counts
 * only while its address is still the one in the settings. Both writing methods go through that
 * listing first, to refuse a name that belongs to the person's own Git. `setRemote` writes Git's
 * settings before the decision, so a failure in between leaves a new address unconnected.
 */
import type { ProjectDecisions } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import type { RemoteSettings, RevisionPort, RevisionRemote } from '../contract/port.ts';
import { listRefsBelow } from './refs.ts';
import type { GitStore } from './store.ts';
import { assertTransportValue } from './transport-values.ts';

/** The name of the backup in the maker's cloud. */
export const cloudRemoteName = 'qiv';

/** Kinds of decisions: remotes that the person connected, by name, and addresses that may give large objects. */
const connected = 'remote';
const largeObjects = 'large-objects';

type Remotes = Pick<
  RevisionPort,
  'listRemotes' | 'setRemote' | 'removeRemote' | 'agreeToLargeObjectsFrom'
>;

/**
 * The remotes stand in the repository's settings, where the person's own Git finds them. A folder from somebody else has
 * settings too, so what the person agreed to is kept apart from them, with the address that it was about.
 */
export function createRemotes(store: GitStore, decisions: ProjectDecisions | undefined): Remotes {
  const listRemotes = async (): Promise<RevisionRemote[]> => {
    const remotes = new Map<string, Map<string, string>>();
    for (const setting of await store.settings()) {
      // The first group is greedy and ends at the last dot, so `remote.my.host.url` gives the name
      // `my.host` and the key `url`. A setting such as `remote.pushdefault` has no second dot and
      // is passed over.
      const [, name, key] = /^remote\.(.*)\.([^.]+)$/s.exec(setting.name) ?? [];
      if (name === undefined || key === undefined) continue;
      // A key that comes up more than once keeps its last value, so a remote with two `url` lines
      // is listed with the second.
      remotes.getOrInsertComputed(name, () => new Map()).set(key, setting.value);
    }
    if (remotes.size === 0) return [];
    const agreed = await decisions?.list(connected);
    const givers = await decisions?.list(largeObjects);
    return Array.from(remotes)
      .flatMap(([name, settings]): RevisionRemote[] => {
        const url = settings.get('url');
        if (url === undefined) return [];
        const decision = agreed?.get(name);
        // The name alone is not enough: if the settings now give another address under a connected
        // name, the decision is ignored and the remote counts as merely found.
        const known = decision?.['url'] === url ? (decision as Partial<RemoteSettings>) : undefined;
        const remote = known ? connectedRemote(name, url, known) : foundRemote(name, url, settings);
        return [{ ...remote, ...(givers?.has(url) && { givesLargeObjects: true }) }];
      })
      .toSorted((one, other) => one.name.localeCompare(other.name));
  };

  /** The person may have remotes of their own, which nobody else may change. */
  const assertOwn = async (name: string) => {
    // Resolves to undefined when the name is not listed. `setRemote` then adds instead of
    // changing, and `removeRemote` has nothing to remove from Git.
    const known = (await listRemotes()).find((remote) => remote.name === name);
    const isOwn = known?.isConnected || known?.isProposed || known?.kind === 'qiv';
    if (!known || isOwn) return known;
    const message = `${name} is a remote of your own Git. Qiv doesn’t change it.`;
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  };

  const keeper = (): ProjectDecisions => {
    if (decisions) return decisions;
    const message = 'This project was opened without a place to keep what is connected.';
    throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
  };

  return {
    listRemotes,

    async setRemote(remote) {
      const { name, url, provider, repositoryId, cloudProjectId, fetchOnly, publishOnly } = remote;
      assertTransportValue(name, 'remote');
      assertTransportValue(url, 'url');
      if (provider === 'github' && !/^\d+$/.test(repositoryId ?? '')) {
        throw new TypeError('A GitHub remote requires a decimal repository id.');
      }
      // Asked for before the first Git command, so a project that can't keep decisions fails with
      // its settings untouched.
      const kept = keeper();
      const known = await assertOwn(name);
      await store.output(['remote', known ? 'set-url' : 'add', '--', name, url]);
      // An undefined value means that the key is unset below, not left alone. Changing a GitHub
      // remote to a plain address thus clears the old provider and repository id.
      const settings = {
        qivConnected: publishOnly ? 'false' : 'true',
        qivProvider: provider,
        qivRepositoryId: provider && repositoryId,
        qivFetchOnly: fetchOnly ? 'true' : undefined,
      };
      for (const [key, value] of Object.entries(settings)) {
        const setting = `remote.${name}.${key}`;
        if (value !== undefined) await store.output(['config', setting, value]);
        else await store.run(['config', '--unset-all', setting]); // fails where there was none
      }
      await kept.record(connected, name, {
        url,
        provider,
        repositoryId,
        cloudProjectId,
        fetchOnly,
        publishOnly,
      });
    },

    async removeRemote(name, { keepsSettings = false } = {}) {
      assertTransportValue(name, 'remote');
      const known = await assertOwn(name);
      // The decision goes before Git's settings do, so the remote is no longer connected even if a
      // later command fails. With `keepsSettings` the remote stays listed, as a proposal if its
      // mark says "true".
      await decisions?.take(connected, name);
      if (!known || keepsSettings) return;
      await store.output(['remote', 'remove', name]);
      const copies = await listRefsBelow(store, `refs/qiv/remotes/${name}`);
      if (copies.length === 0) return;
      // One `update-ref` takes all deletions as a single transaction, so either all copies go or
      // none.
      const input = copies.map((copy) => `delete ${copy.name}\n`);
      await store.output(['update-ref', '--stdin'], { input });
    },

    async agreeToLargeObjectsFrom(url) {
      // The remotes are read afresh, since the address may have changed between the question and
      // the answer.
      if ((await listRemotes()).some((remote) => remote.url === url)) {
        return keeper().record(largeObjects, url);
      }
      throw new RevisionPortError('INVALID_TRANSPORT', 'This project no longer names that place.');
    },
  };
}

/**
 * Takes everything but name and address from the decision, never from the repository's settings.
 * Flags that don't hold are left out, not set to false.
 */
function connectedRemote(
  name: string,
  url: string,
  { provider, repositoryId, cloudProjectId, fetchOnly, publishOnly }: Partial<RemoteSettings>,
): RevisionRemote {
  return {
    name,
    url,
    kind: kindOf(name),
    isConnected: !publishOnly,
    ...(publishOnly && { isForPublishing: true }),
    ...(provider && { provider }),
    ...(provider && repositoryId !== undefined && { repositoryId }),
    ...(cloudProjectId !== undefined && { cloudProjectId }),
    ...(fetchOnly && { fetchOnly }),
  };
}

/** Git answers the keys in lower case. */
function foundRemote(
  name: string,
  url: string,
  settings: ReadonlyMap<string, string>,
): RevisionRemote {
  const repositoryId = settings.get('qivrepositoryid') ?? '';
  const mark = settings.get('qivconnected'); // earlier versions set none, but nobody else uses their names
  // Counts only where there is no mark: `github-42` without one is proposed, but with
  // `qivconnected` set to "false" it is not.
  const isOfEarlier = kindOf(name) === 'qiv' || /^github-\d+$/.test(name);
  const wasConnected = mark === undefined ? isOfEarlier : mark === 'true';
  return {
    name,
    url,
    kind: kindOf(name),
    isConnected: false,
    ...(wasConnected && { isProposed: true }),
    ...(settings.get('qivprovider') === 'github' && { provider: 'github' }),
    ...(/^\d+$/.test(repositoryId) && { repositoryId }),
    ...(settings.get('qivfetchonly') === 'true' && { fetchOnly: true }),
  };
}

function kindOf(name: string): RevisionRemote['kind'] {
  return name === cloudRemoteName ? 'qiv' : 'git';
}
