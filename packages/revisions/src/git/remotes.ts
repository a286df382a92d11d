import type { RevisionPort, RevisionRemote } from '../contract/port.ts';
import type { GitStore } from './store.ts';

/** The name of the backup in the maker's cloud. */
export const cloudRemoteName = 'qiv';

export function createRemotes(store: GitStore): Pick<RevisionPort, 'listRemotes'> {
  return {
    async listRemotes(): Promise<RevisionRemote[]> {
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
    },
  };
}

/** Git answers the keys in lower case. */
function remoteOf(name: string, settings: ReadonlyMap<string, string>): RevisionRemote | undefined {
  const url = settings.get('url');
  if (url === undefined) return undefined;
  const repositoryId = settings.get('qivrepositoryid') ?? '';
  return {
    name,
    url,
    kind: name === cloudRemoteName ? 'qiv' : 'git',
    ...(settings.get('qivprovider') === 'github' && { provider: 'github' }),
    ...(/^\d+$/.test(repositoryId) && { repositoryId }),
    ...(settings.get('qivfetchonly') === 'true' && { fetchOnly: true }),
  };
}
