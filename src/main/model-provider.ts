import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Provider } from '@zorlen/agent-host/provider-setup';
import { codeOf, messageOf } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { SecretVault } from '@zorlen/machine-host/secret-vault';
import { z } from 'zod';
import type { Settings } from './settings.ts';

const storedProvider = z.object({
  providerKind: z.string().min(1),
  /** As the person typed it. */
  address: z.url(),
  /** Where calls were found to go. */
  baseUrl: z.url(),
  callsAtRoot: z.literal(true).optional(),
});
type StoredProvider = z.infer<typeof storedProvider>;

/** Where model calls go, with what pays for them. */
export type ModelGateway = Pick<StoredProvider, 'baseUrl' | 'callsAtRoot'> & {
  readonly key?: string | undefined;
};

/** Who answers the agent's model calls, as the person has decided it. */
export interface ModelProvider {
  /** Settles once the stored provider was read, found or not. */
  readonly ready: Promise<void>;
  /** Whether the environment names the provider, which can't be changed here then. */
  readonly isFixed: boolean;
  gateway(): ModelGateway | undefined;
  /** The provider's kind and address as they were given, without the key. */
  described(): (Pick<StoredProvider, 'address'> & Partial<StoredProvider>) | undefined;
  /** The key that is known for this address, if any. It never goes to another server. */
  keyFor(address: string): Promise<string | undefined>;
  /** Keeps a provider that was found to answer. */
  save(provider: StoredProvider & Pick<Provider, 'key'>): Promise<void>;
}

export interface ModelProviderOptions {
  readonly settings: Pick<Settings, 'userData' | 'modelGateway' | 'modelKey'>;
  readonly vault: SecretVault;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  /** The address of the environment leads to another place than was thought at first. */
  readonly onFound: () => void;
}

export function openModelProvider(options: ModelProviderOptions): ModelProvider {
  const { modelGateway, modelKey } = options.settings;
  return modelGateway === undefined
    ? createStoredProvider(options)
    : createFixedProvider({ address: modelGateway, key: modelKey }, options.onFound);
}

/** Nobody waits for the server at each start, so calls go to the usual place until it was asked. */
function createFixedProvider(
  { address, key }: Pick<Provider, 'address' | 'key'>,
  onFound: () => void,
): ModelProvider {
  let gateway: ModelGateway = { baseUrl: address, key };
  const find = async () => {
    const { findModels } = await import('@zorlen/agent-host/provider-setup');
    const found = await findModels({ providerKind: 'other', address, key });
    if ('at' in found) return;
    gateway = { baseUrl: found.baseUrl, callsAtRoot: found.callsAtRoot, key };
    onFound();
  };
  void find().catch(() => undefined); // calls will tell what is wrong there
  return {
    ready: Promise.resolve(),
    isFixed: true,
    gateway: () => gateway,
    described: () => ({ address }),
    keyFor: async (asked) => (originOf(asked) === originOf(address) ? key : undefined),
    save: async () => undefined,
  };
}

function createStoredProvider({
  settings: { userData },
  vault,
  log,
}: ModelProviderOptions): ModelProvider {
  const path = join(userData, 'provider.json');
  let stored: StoredProvider | undefined;
  let key: string | undefined;
  const keyFor = async (address: string) => {
    const origin = originOf(address);
    return origin && vault.read(secretNameOf(origin));
  };
  const read = async () => {
    try {
      stored = storedProvider.parse(JSON.parse(await readFile(path, 'utf8')));
      key = await keyFor(stored.address);
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return;
      log.log('warn', 'main.model-provider-unread', { reason: messageOf(error) });
    }
  };
  return {
    ready: read(),
    isFixed: false,
    gateway: () => stored && { baseUrl: stored.baseUrl, callsAtRoot: stored.callsAtRoot, key },
    described: () => stored,
    keyFor,
    async save({ key: newKey, ...provider }) {
      const origin = originOf(provider.address)!;
      const before = stored && originOf(stored.address);
      if (newKey) {
        const label = `Qiv: ${new URL(origin).host}`;
        await vault.write(secretNameOf(origin), newKey, { label, facts: {} });
      }
      await writeFileAtomic(path, `${JSON.stringify(provider, null, 2)}\n`);
      stored = provider;
      key = newKey;
      if (before !== undefined && before !== origin) await vault.remove(secretNameOf(before));
    },
  };
}

/** Each server has a key of its own, so that none is sent to another one. */
function secretNameOf(origin: string): string {
  return `model-provider/${encodeURIComponent(origin)}`;
}

function originOf(address: string): string | undefined {
  return URL.parse(address)?.origin;
}
