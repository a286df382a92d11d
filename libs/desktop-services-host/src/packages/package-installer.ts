import type { InstallAnswer, InstallContext, InstallRequest } from '@zorlen/chat';
import { createKeyedQueue } from '@zorlen/core';
import type { InternalAuthority } from '@zorlen/filesystem';
import { npmRegistryAddress } from '@zorlen/verified-download/npm-registry';

/** A busy computer must not send people's requests to another registry than theirs. */
const REGISTRY_MILLISECONDS = 120_000;

/** Installs packages into project folders, for people and for their agents. */
export class PackageInstaller {
  readonly #files: Pick<InternalAuthority, 'open'>;
  readonly #programsReady: Promise<void>;
  /** Two installations at once would take each other's packages away. */
  readonly #inFolder = createKeyedQueue();
  #registryAddress: Promise<string | undefined> | undefined;

  /** npm, which knows the registry, may be found only once the programs are ready. */
  constructor(files: Pick<InternalAuthority, 'open'>, programsReady: Promise<void>) {
    this.#files = files;
    this.#programsReady = programsReady;
  }

  install(
    folder: string,
    request: InstallRequest,
    context: Omit<InstallContext, 'files' | 'registry'>,
  ): Promise<InstallAnswer> {
    return this.#inFolder(folder, async () => {
      const { createNpmRegistry, installPackages } = await import('@zorlen/chat');
      this.#registryAddress ??= this.#programsReady.then(() =>
        npmRegistryAddress(REGISTRY_MILLISECONDS),
      );
      const registry = createNpmRegistry(await this.#registryAddress);
      const files = this.#files.open(folder);
      return installPackages(request, { ...context, files, registry });
    });
  }
}
