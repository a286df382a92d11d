/*
 * Turns a package specifier into a module file on disk and a manifest that pins it by digest. An
 * acquisition looks first at recent failures, then at the disk, and only then asks the CDNs in
 * turn until one delivers. The module is stored under the hash of its code and the manifest under
 * the hash of the specifier, so another cache over the same filesystem finds both without shared
 * memory. `ensure` is the way in; after `dispose` nothing new is downloaded to disk.
 */
import { sha256Hex, SingleFlight } from '@zorlen/core';
import type { VmFileSystem } from '../vm-file-system.ts';
import { downloadPackage, packageCdns, type PackageCdn } from './package-cdns.ts';

/** A package as one module, pinned by its digest. */
export interface PackageArtifactIdentity {
  /**
   * The file name is the hash of the code, so two specifiers that yield the same code share one
   * file.
   */
  readonly cachePath: string;
  /**
   * For a range or a tag this is the version that the download turned out to have, not the text
   * that was asked for.
   */
  readonly exactVersion: string;
  /** SHA-256 in lower-case hexadecimal. */
  readonly bytesHash: string;
  readonly resolutionMetadata: {
    readonly requestedSpecifier: string;
    readonly provider: PackageCdn['provider'];
    readonly resolvedUrl: string;
  };
}

const artifactRoot = '.qiv/packages';
const retryDelayMilliseconds = 30_000;
const maximumFailures = 256;
const fetchTimeoutMilliseconds = 60_000; // some libraries have 10 MB, and a CDN may have to build the bundle first

/**
 * The packages of projects that have no lock file. Each is downloaded once, as a module that holds all of
 * it, and stays the same until it is removed from the project's folder.
 */
export class PackageArtifactCache {
  readonly #filesystem: VmFileSystem;
  readonly #cdns: readonly PackageCdn[];
  readonly #acquisitions = new SingleFlight<PackageArtifactIdentity>();
  readonly #disposal = new AbortController();
  /**
   * Lives only in memory, so a new cache tries again at once.
   */
  readonly #failures = new Map<string, { readonly at: number; readonly error: Error }>();

  constructor(filesystem: VmFileSystem, cdns = packageCdns) {
    this.#filesystem = filesystem;
    this.#cdns = cdns;
  }

  async ensure(specifier: string, signal: AbortSignal): Promise<PackageArtifactIdentity> {
    try {
      // The caller's own signal goes to `join` alone. The acquisition gets the flight's signal,
      // joined with that of disposal.
      return await this.#acquisitions.join(specifier, signal, (left) =>
        this.#acquire(specifier, AbortSignal.any([left, this.#disposal.signal])),
      );
    } catch (error) {
      // An abort reason can be any value, such as a string; callers get an Error in each case.
      throw Error.isError(error) ? error : new DOMException('Aborted', 'AbortError');
    }
  }

  /** What is on disk stays valid for the next cache. */
  dispose(): void {
    this.#disposal.abort();
  }

  async #acquire(specifier: string, signal: AbortSignal): Promise<PackageArtifactIdentity> {
    const failure = this.#failures.get(specifier);
    // A failure at 10,000 ms is thrown again until 39,999 ms; at 40,000 ms the disk and the CDNs
    // are asked once more.
    if (failure && Date.now() - failure.at < retryDelayMilliseconds) throw failure.error;
    const hit = await this.#readHit(specifier);
    if (hit) return hit;

    let cause: unknown;
    for (const cdn of this.#cdns) {
      try {
        const identity = await this.#acquireFrom(cdn, specifier, signal);
        this.#failures.delete(specifier);
        return identity;
      } catch (error) {
        // An abort says nothing about the CDN, so it must neither lead to the next one nor be
        // remembered as a failure. The download's timeout is not part of this signal, so a slow
        // CDN does give way to the next.
        signal.throwIfAborted();
        cause = error;
      }
    }
    const error = new Error(`Failed to acquire package '${specifier}'.`, { cause });
    this.#rememberFailure(specifier, error);
    throw error;
  }

  /** Whatever is missing, damaged or changed counts as a miss: the next download puts it right. */
  async #readHit(specifier: string): Promise<PackageArtifactIdentity | undefined> {
    try {
      const text = await this.#filesystem.readFile(requestPathOf(specifier), 'utf8');
      const identity = parseRequestManifest(text);
      // Also covers a manifest that was refused: its missing identity never equals the specifier.
      if (identity?.resolutionMetadata.requestedSpecifier !== specifier) return undefined;
      const artifact = await this.#filesystem.readFile(identity.cachePath);
      return sha256Hex(artifact) === identity.bytesHash ? identity : undefined;
    } catch {
      return undefined;
    }
  }

  async #acquireFrom(
    cdn: PackageCdn,
    specifier: string,
    acquisition: AbortSignal,
  ): Promise<PackageArtifactIdentity> {
    // Made anew for each CDN, so a slow first one takes no time from the second.
    const timeout = AbortSignal.timeout(fetchTimeoutMilliseconds);
    const signal = AbortSignal.any([acquisition, timeout]);
    const { code, exactVersion, resolvedUrl } = await downloadPackage(cdn, specifier, signal);
    const bytesHash = sha256Hex(new TextEncoder().encode(code));
    const identity: PackageArtifactIdentity = {
      cachePath: `${artifactRoot}/artifacts/${bytesHash}.mjs`,
      exactVersion,
      bytesHash,
      resolutionMetadata: {
        requestedSpecifier: specifier,
        provider: cdn.provider,
        resolvedUrl,
      },
    };
    // Checked before each write, so that an aborted acquisition starts no further file. An
    // artifact left without its manifest is simply not found by `#readHit`.
    signal.throwIfAborted();
    await this.#filesystem.writeFile(identity.cachePath, code);
    signal.throwIfAborted();
    // The manifest comes last, so that it never names an artifact that isn't there yet.
    const manifest = JSON.stringify({ schemaVersion: 1, ...identity });
    await this.#filesystem.writeFile(requestPathOf(specifier), manifest);
    return identity;
  }

  #rememberFailure(specifier: string, error: Error): void {
    // A Map lists its keys in the order of their first insertion. At 256 entries the first one
    // goes before the new one is set, so the map never grows beyond that.
    const [oldest] = this.#failures.keys();
    if (this.#failures.size >= maximumFailures && oldest !== undefined) {
      this.#failures.delete(oldest);
    }
    this.#failures.set(specifier, { at: Date.now(), error });
  }
}

function requestPathOf(specifier: string): string {
  const digest = sha256Hex(new TextEncoder().encode(specifier));
  return `${artifactRoot}/requests/${digest}.json`;
}

function parseRequestManifest(text: string): PackageArtifactIdentity | undefined {
  const manifest = JSON.parse(text) as Partial<PackageArtifactIdentity> & {
    schemaVersion: unknown;
  };
  const { schemaVersion, cachePath, exactVersion, bytesHash, resolutionMetadata } = manifest;
  // Without metadata the three fields become undefined and fail the checks below instead of
  // throwing here.
  const { requestedSpecifier, provider, resolvedUrl } = resolutionMetadata ?? {};
  const texts = [cachePath, exactVersion, bytesHash, requestedSpecifier, resolvedUrl];
  const isValid =
    schemaVersion === 1 &&
    texts.every((value) => typeof value === 'string') &&
    packageCdns.some((cdn) => cdn.provider === provider);
  return isValid
    ? ({ cachePath, exactVersion, bytesHash, resolutionMetadata } as PackageArtifactIdentity)
    : undefined;
}
