/*
 * Offers the application one object through which native kernels are inspected, prepared,
 * verified, described and cleaned up in a store on disk. Requests are first normalized to a
 * plugin, its dependencies and a key; the closure states then tell what is sealed, and the heavier
 * modules are imported only once there is work for them. Calls of prepare with the same key share
 * one flight, whose id and progress are kept by key so that later callers can follow it. Disposing
 * the host aborts running attempts and makes further calls of prepare throw.
 */
import { mkdir, rm } from 'node:fs/promises';
import { randomUuid, SingleFlight } from '@zorlen/core';
import type { ManagedPreparation } from '../acquisition/settings.ts';
import {
  PreparationError,
  type LaunchState,
  type PreparationPlugin,
  type PreparationProgress,
  type PreparationState,
} from '../contract.ts';
import { storeLayout, type StoreLayout } from '../store/layout.ts';
import { linkEntryOf, readLink } from '../store/links.ts';
import { createStaging } from '../store/staging.ts';
import type { HostIndicators } from '../variants/host-indicators.ts';
import type { runAttempt } from './attempt.ts';
import { ClosureStates, launchReader, receiptReader } from './closure-states.ts';
import { describeDependency, type DependencyDescription } from './describe.ts';
import { collectGarbage, type GarbageSummary } from './garbage.ts';
import { AttemptProgress } from './progress.ts';
import type { VerifyReport } from './repair.ts';
import { declaredVariants } from './resolve.ts';
import { normalize, type NormalizedSelection, type Selection } from './selection.ts';
import type { AcquisitionSources } from './unpack-files.ts';

export interface PreparationHostOptions extends Partial<
  Pick<ManagedPreparation, 'seed' | 'mirror' | 'offline' | 'selection'>
> {
  /** One for each package. */
  readonly plugins: readonly PreparationPlugin[];
  /** The store's folder. */
  readonly store: string;
  /** Where this copy of Qiv is installed. Closures are kept as long as something is there. */
  readonly hostPath?: string;
  /** Closures of other versions are checked before they are used. */
  readonly qivVersion: string;
  readonly fetch?: typeof globalThis.fetch;
  /** What this computer is, if it isn't to be found out. */
  readonly indicators?: HostIndicators;
}

export interface PreparationRequest extends Selection {
  readonly signal: AbortSignal;
  /** Takes files only from this computer. */
  readonly offline?: boolean;
  readonly onProgress?: (progress: PreparationProgress) => void;
}

export interface PreparationSnapshot {
  readonly selection: Required<Selection>;
  /** Grows from snapshot to snapshot of one selection. */
  readonly revision: number;
  readonly state: PreparationState;
}

/**
 * Kept apart from the flight's promise, so that a caller who joins late learns the id and can
 * subscribe to the progress.
 */
interface Attempt {
  readonly id: string;
  readonly progress: AttemptProgress;
}

/**
 * Only the type is imported at the top, which leaves the module itself to be loaded by #run.
 */
type Outcome = Awaited<ReturnType<typeof runAttempt>>;

export function createPreparationHost(options: PreparationHostOptions): PreparationHost {
  return new PreparationHost(options);
}

/** Makes the programs of native kernels ready on this computer, and tells whether they are. */
export class PreparationHost {
  readonly #options: PreparationHostOptions;
  readonly #layout: StoreLayout;
  readonly #hostPath: string;
  readonly #states: ClosureStates;
  /**
   * Aborted once by dispose. Attempts combine it with the signal their callers share.
   */
  readonly #disposal = new AbortController();
  readonly #flights = new SingleFlight<Outcome>();
  /** The latest attempt for each selection. */
  readonly #attempts = new Map<string, Attempt>();
  /**
   * Counts the calls of inspect by selection key, for as long as this host lives.
   */
  readonly #revisions = new Map<string, number>();

  constructor(options: PreparationHostOptions) {
    // Without a hostPath the running executable stands for the installation, and its links are
    // kept under that path.
    const { store, hostPath = process.execPath, qivVersion, indicators, selection = {} } = options;
    this.#options = options;
    this.#layout = storeLayout(store);
    this.#hostPath = hostPath;
    const layout = this.#layout;
    this.#states = new ClosureStates({ layout, hostPath, qivVersion, indicators, selection });
  }

  /** Reads a few rows of each closure, so that the application can ask at each start. */
  async inspectLaunch(selection: Selection): Promise<LaunchState> {
    // This isn't a pure read: when all closures are ready, ofSelection also writes the link that
    // keeps them in use.
    const found = await this.#states.ofSelection(this.#normalize(selection), launchReader);
    // Idle and blocked states already have the form that the caller gets.
    if (found.status !== 'ready') return found;
    const views = found.closures.map(([name, { view }]) => [name, view] as const);
    return { status: 'ready', closures: Object.fromEntries(views) };
  }

  /** Whether this installation has used the dependencies before, and needs no network to prepare them as they are today. */
  async canRenew(selection: Selection): Promise<boolean> {
    const { plugin, dependencies } = this.#normalize(selection);
    const used = await readLink(this.#layout, this.#hostPath);
    // The link is the cheap test and comes first. One dependency without an entry is enough for a
    // no, and the acquisition module is then not loaded.
    if (dependencies.some((name) => used[linkEntryOf(plugin.package, name)] === undefined)) {
      return false;
    }
    const { locallyAvailable } = await import('../acquisition/candidates.ts');
    const ignore = () => undefined;
    const { signal } = this.#disposal;
    // The last argument makes the sources offline, whatever the options say. They are made once,
    // so that all files share the same map of indexes.
    const sources = this.#sourcesIn(this.#layout.staging, plugin, true);
    for (const dependency of dependencies) {
      const resolution = await this.#states.resolve(plugin, dependency);
      // No variant can be chosen today, so there is nothing to renew.
      if (!('variant' in resolution)) return false;
      for (const file of resolution.variant.files) {
        const context = { ...sources, signal, onPhase: ignore, onBytes: ignore };
        if (!(await locallyAvailable(file, context))) return false;
      }
    }
    return true;
  }

  async inspect(selection: Selection): Promise<PreparationSnapshot> {
    const { plugin, dependencies, key } = this.#normalize(selection);
    const found = await this.#states.ofSelection({ plugin, dependencies, key }, receiptReader);
    // Counted after the wait and without another one before it is stored, so that overlapping
    // calls get different numbers in the order they finish: the first 1, the next 2.
    const revision = (this.#revisions.get(key) ?? 0) + 1;
    this.#revisions.set(key, revision);
    const named = { selection: { package: plugin.package, dependencies }, revision };
    if (found.status !== 'ready') return { ...named, state: found };
    const receipts = found.closures.map(([name, { view }]) => [name, view] as const);
    // Only dependencies with another choice today are listed; the field is left out when there are
    // none.
    const better = found.closures.flatMap(([name, state]) =>
      state.better ? [[name, state.better] as const] : [],
    );
    // No attempt lies behind this state, so it gets a fresh id each time.
    const state: PreparationState = {
      status: 'ready',
      attemptId: randomUuid(),
      receipts: Object.fromEntries(receipts),
      ...(better.length > 0 && { betterVariantAvailable: Object.fromEntries(better) }),
    };
    return { ...named, state };
  }

  /** Callers that want the same share one attempt. It ends when the last of them has stopped waiting. */
  async prepare({
    signal,
    offline = false,
    onProgress,
    ...selection
  }: PreparationRequest): Promise<PreparationState> {
    // The reason is the error that dispose made, so the caller reads why nothing is prepared any
    // more.
    if (this.#disposal.signal.aborted) throw this.#disposal.signal.reason;
    const normalized = this.#normalize(selection);
    const { key } = normalized;
    // A caller who has already given up neither starts an attempt nor joins one.
    if (signal.aborted) return { status: 'cancelled', attemptId: randomUuid() };
    // The callback runs only for the caller who starts the flight; others with the same key wait
    // for its outcome. It must have stored the attempt by the time join returns, because the
    // attempt is read right after. The shared signal is what ends the work, not the signal of a
    // single caller.
    const outcome = this.#flights.join(key, signal, (shared) => {
      const id = randomUuid();
      const attempt = { id, progress: new AttemptProgress(id) };
      this.#attempts.set(key, attempt);
      return this.#run(normalized, attempt, { offline, signal: shared });
    });
    // For a caller who joined, this is the attempt already under way, so all who wait report the
    // same id.
    const { id: attemptId, progress } = this.#attempts.get(key)!;
    const unsubscribe = onProgress && progress.subscribe(onProgress);
    try {
      return await outcome;
    } catch (error) {
      // The caller's own signal decides. If one of two callers aborts, that one gets "cancelled"
      // while the other still waits; an error that comes without the caller's abort, such as after
      // dispose, is thrown.
      if (signal.aborted) return { status: 'cancelled', attemptId };
      throw error;
    } finally {
      unsubscribe?.();
    }
  }

  /** Compares what is prepared with its receipts, file by file, and repairs it if asked. */
  async verify({
    repair = false,
    ...request
  }: PreparationRequest & { readonly repair?: boolean }): Promise<VerifyReport[]> {
    const { plugin, dependencies } = this.#normalize(request);
    const reports: VerifyReport[] = [];
    for (const dependency of dependencies) {
      // Dependencies are verified one after another, each with an attempt id, progress and staging
      // folder of its own. An error ends the loop, and the reports so far are not returned.
      reports.push(await this.#verifyDependency(plugin, dependency, { ...request, repair }));
    }
    return reports;
  }

  /** All that the packages declare. */
  describe(): Promise<DependencyDescription[]> {
    // All dependencies are described at the same time, in the order of the plugins; one that fails
    // makes the whole call fail.
    const described = this.#options.plugins.flatMap((plugin) =>
      Object.keys(plugin.deployment.dependencies).map((dependency) =>
        describeDependency(this.#states, plugin, dependency),
      ),
    );
    return Promise.all(described);
  }

  collectGarbage({ signal }: { readonly signal: AbortSignal }): Promise<GarbageSummary> {
    return collectGarbage(this.#layout, signal);
  }

  dispose(): void {
    const message = 'This preparation host was disposed; create another to prepare.';
    this.#disposal.abort(new Error(message));
  }

  async #run(
    selection: NormalizedSelection,
    { id: attemptId, progress }: Attempt,
    { offline, signal }: { readonly offline: boolean; readonly signal: AbortSignal },
  ): Promise<Outcome> {
    const { runAttempt: run } = await import('./attempt.ts'); // a start of the application needs none of it
    // The store may not exist before the first preparation; with recursive, an existing folder is
    // no error.
    await mkdir(this.#layout.root, { recursive: true });
    return run({
      attemptId,
      selection,
      layout: this.#layout,
      hostPath: this.#hostPath,
      qivVersion: this.#options.qivVersion,
      progress,
      signal: AbortSignal.any([signal, this.#disposal.signal]),
      // Going through the states means the host is detected once and then remembered for all
      // dependencies.
      resolve: (dependency) => this.#states.resolve(selection.plugin, dependency),
      // The attempt passes in its staging folder, so the sources can't be made before it has one.
      sourcesIn: (staging) => this.#sourcesIn(staging, selection.plugin, offline),
    });
  }

  async #verifyDependency(
    plugin: PreparationPlugin,
    dependency: string,
    request: PreparationRequest & { readonly repair: boolean },
  ): Promise<VerifyReport> {
    const { signal, repair, offline = false, onProgress } = request;
    const state = await this.#states.ofDependency(plugin, dependency, receiptReader);
    // Both "absent" and "unsupported" end here, before a staging folder is made. The integrity of
    // what would be prepared is added only if a variant can be chosen.
    if (!('view' in state)) {
      const resolution = await this.#states.resolve(plugin, dependency);
      const { closureIntegrity } = 'key' in resolution ? resolution : {};
      return {
        package: plugin.package,
        dependency,
        ...(closureIntegrity !== undefined && { closureIntegrity }),
        status: 'absent',
        dependencyFiles: [],
        files: [],
      };
    }

    // Loaded only now that there is a closure to compare.
    const [{ verifyReceipt }, { SealRefused }, { tellFullDisk }] = await Promise.all([
      import('./repair.ts'),
      import('./build-closure.ts'),
      import('./capacity.ts'),
    ]);
    const attemptId = randomUuid();
    const staging = await createStaging(this.#layout, attemptId);
    const progress = new AttemptProgress(attemptId);
    if (onProgress) progress.subscribe(onProgress);
    // Looked up by the key of the sealed closure and not by today's choice, because a closure in
    // use may differ from what would be chosen now, and a repair has to rebuild the same one.
    const variant = declaredVariants(plugin, dependency).find(({ key }) => key === state.key);
    const { qivVersion } = this.#options;
    const sources = this.#sourcesIn(staging, plugin, offline);
    try {
      return await verifyReceipt({
        plan: variant && { ...variant, plugin, dependency, qivVersion },
        receipt: state.view,
        tools: { sources, progress, signal },
        repair,
      });
    } catch (error) {
      // A refusal by the package's own step keeps its message under EXTRACTION_REFUSED. Other
      // errors pass through unchanged, unless a full disk is among their causes.
      if (!(error instanceof SealRefused)) throw tellFullDisk(error, plugin.package, this.#layout);
      throw new PreparationError('EXTRACTION_REFUSED', error.message, { cause: error });
    } finally {
      // A failed removal is swallowed, since it would otherwise replace the report or the error
      // that is on its way out.
      await rm(staging, { recursive: true, force: true }).catch(() => undefined); // it is collected later
    }
  }

  #normalize(selection: Selection): NormalizedSelection {
    return normalize(this.#options.plugins, selection);
  }

  /**
   * Either side can demand offline, but neither can lift it: a request with false on a host set to
   * offline stays offline. Options that aren't set are left out instead of passed as undefined.
   * Each call makes a new map of indexes, so nothing in it outlives the attempt or check it was
   * made for.
   */
  #sourcesIn(staging: string, plugin: PreparationPlugin, offline: boolean): AcquisitionSources {
    const { seed, mirror, offline: isManagedOffline, fetch = globalThis.fetch } = this.#options;
    return {
      layout: this.#layout,
      staging,
      ...(seed !== undefined && { seed }),
      ...(mirror && { mirror }),
      ...(plugin.directory !== undefined && { directory: plugin.directory }),
      offline: offline || isManagedOffline === true,
      fetch,
      indexes: new Map(),
    };
  }
}
