import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort, RevisionRemote } from '../contract/port.ts';
import { listRefsBelow } from './refs.ts';
import type { GitStore } from './store.ts';
import { assertTransportValue } from './transport-values.ts';

/** The name of the backup in the maker's cloud. */
export const cloudRemoteName = 'qiv';

type Remotes = Pick<RevisionPort, 'listRemotes' | 'setRemote' | 'removeRemote'>;

export function createRemotes(store: GitStore): Remotes {
  const listRemotes = async (): Promise<RevisionRemote[]> => {
    const listed = await store.textIfAny([
      'config',
      '-z',
      '--get-regexp',
      String.raw`^remote\..*\.`,
    ]);
    const remotes = new Map<string, Map<string, string>>();
    for (const record of (listed ?? '').split('\0')) {
      const match = /^remote\.(.*)\.([^.\n]+)\n(.*)$/s.exec(record);
      if (!match) continue;
      const [, name, key, value] = match as unknown as [string, string, string, string];
      remotes.getOrInsertComputed(name, () => new Map()).set(key, value);
    }
    return Array.from(remotes)
      .flatMap(([name, settings]) => remoteOf(name, settings) ?? [])
      .toSorted((one, other) => one.name.localeCompare(other.name));
  };

  /** The person may have remotes of their own, which nobody else may change. */
  const assertOwn = async (name: string) => {
    const known = (await listRemotes()).find((remote) => remote.name === name);
    if (!known || known.isConnected || known.kind === 'qiv') return known;
    const message = `${name} is a remote of your own Git. Qiv doesn’t change it.`;
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  };

  return {
    listRemotes,

    async setRemote({ name, url, provider, repositoryId, fetchOnly, publishOnly }) {
      assertTransportValue(name, 'remote');
      assertTransportValue(url, 'url');
      if (provider === 'github' && !/^\d+$/.test(repositoryId ?? '')) {
        throw new TypeError('A GitHub remote requires a decimal repository id.');
      }
      const known = await assertOwn(name);
      await store.output(['remote', known ? 'set-url' : 'add', '--', name, url]);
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
    },

    async removeRemote(name) {
      assertTransportValue(name, 'remote');
      if (!(await assertOwn(name))) return;
      await store.output(['remote', 'remove', name]);
      const copies = await listRefsBelow(store, `refs/qiv/remotes/${name}`);
      if (copies.length === 0) return;
      const input = copies.map((copy) => `delete ${copy.name}\n`);
      await store.output(['update-ref', '--stdin'], { input });
    },
  };
}

/** Git answers the keys in lower case. */
function remoteOf(name: string, settings: ReadonlyMap<string, string>): RevisionRemote | undefined {
  const url = settings.get('url');
  if (url === undefined) return undefined;
  const repositoryId = settings.get('qivrepositoryid') ?? '';
  const isCloud = name === cloudRemoteName;
  const mark = settings.get('qivconnected'); // earlier versions set none, but nobody else uses their names
  return {
    name,
    url,
    kind: isCloud ? 'qiv' : 'git',
    isConnected: mark === undefined ? isCloud || /^github-\d+$/.test(name) : mark === 'true',
    ...(settings.get('qivprovider') === 'github' && { provider: 'github' }),
    ...(/^\d+$/.test(repositoryId) && { repositoryId }),
    ...(settings.get('qivfetchonly') === 'true' && { fetchOnly: true }),
  };
}
