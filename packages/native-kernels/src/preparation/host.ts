import { mkdir, rm } from 'node:fs/promises';
import { randomUuid, SingleFlight } from '@zorlen/core';
import type { ManagedPreparation } from '../acquisition/settings.ts';
import {
  PreparationError,
  type LaunchState,
  type LaunchView,
  type PreparationPlugin,
  type PreparationProgress,
  type PreparationRefusal,
  type PreparationState,
  type VariantTarget,
} from '../contract.ts';
import { readLaunch, readReceipt, type StoredReceipt } from '../store/closures.ts';
import { storeLayout, type StoreLayout } from '../store/layout.ts';
import { linkEntryOf, readLink, writeLink, type LinkedClosures } from '../store/links.ts';
import { createStaging } from '../store/staging.ts';
import { detectHostIndicators, type HostIndicators } from '../variants/host-indicators.ts';
import { runAttempt } from './attempt.ts';
import { SealRefused } from './build-closure.ts';
import { dependencyState, type DependencyState, type Sealed } from './dependency-state.ts';
import { collectGarbage, type GarbageSummary } from './garbage.ts';
import { AttemptProgress } from './progress.ts';
import { verifyReceipt, type VerifyReport } from './repair.ts';
import { declaredVariants, downloadBytes, resolveDependency, type Resolution } from './resolve.ts';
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
  readonly offline?: boolean;
  readonly onProgress?: (progress: PreparationProgress) => void;
}

export interface DependencyDescription {
  readonly package: string;
  readonly dependency: string;
  readonly state: 'ready' | 'stale' | 'absent' | 'unsupported';
  readonly closureIntegrity?: string;
  readonly target?: VariantTarget;
  /** What a preparation downloads at most. */
  readonly byteLength?: number;
  readonly betterVariantAvailable?: VariantTarget;
}

export interface PreparationSnapshot {
  readonly selection: Required<Selection>;
  /** Grows from snapshot to snapshot of one selection. */
  readonly revision: number;
  readonly state: PreparationState;
}

interface Attempt {
  readonly id: string;
  readonly progress: AttemptProgress;
}

type Outcome = Awaited<ReturnType<typeof runAttempt>>;
type ReadSealed<View> = (key: string) => Promise<Sealed<View> | undefined>;
type SealedState<View> = Extract<DependencyState<View>, { readonly view: View }>;

export function createPreparationHost(options: PreparationHostOptions): PreparationHost {
  return new PreparationHost(options);
}

/** Makes the programs of native kernels ready on this computer, and tells whether they are. */
export class PreparationHost {
  readonly #options: PreparationHostOptions;
  readonly #layout: StoreLayout;
  readonly #hostPath: string;
  readonly #disposal = new AbortController();
  readonly #flights = new SingleFlight<Outcome>();
  readonly #attempts = new Map<string, Attempt>();
  readonly #revisions = new Map<string, number>();
  #indicators: Promise<HostIndicators | undefined> | undefined;

  constructor(options: PreparationHostOptions) {
    this.#options = options;
    this.#layout = storeLayout(options.store);
    this.#hostPath = options.hostPath ?? process.execPath;
  }

  /** Quick enough for each start of the application: reads a few rows of each closure. */
  async inspectLaunch(selection: Selection): Promise<LaunchState> {
    const found = await this.#readSelection<LaunchView>(
      this.#normalize(selection),
      async (key) => {
        const sealed = await readLaunch(this.#layout, key);
        return sealed && { view: sealed.launch, qivVersion: sealed.qivVersion };
      },
      { wantsBetter: false },
    );
    if (found.status !== 'ready') return found;
    const closures = found.states.map(([name, { view }]) => [name, view] as const);
    return { status: 'ready', closures: Object.fromEntries(closures) };
  }

  async inspect(selection: Selection): Promise<PreparationSnapshot> {
    const normalized = this.#normalize(selection);
    const { plugin, dependencies, key } = normalized;
    const found = await this.#readSelection(normalized, this.#readReceipt, { wantsBetter: true });
    const revision = (this.#revisions.get(key) ?? 0) + 1;
    this.#revisions.set(key, revision);
    return {
      selection: { package: plugin.package, dependencies },
      revision,
      state: found.status === 'ready' ? readyStateOf(found.states) : found,
    };
  }

  /** Callers that want the same share one attempt. It ends when the last of them has stopped waiting. */
  async prepare({
    signal,
    offline = false,
    onProgress,
    ...selection
  }: PreparationRequest): Promise<PreparationState> {
    if (this.#disposal.signal.aborted) throw this.#disposal.signal.reason;
    const normalized = this.#normalize(selection);
    const { key } = normalized;
    if (signal.aborted) return { status: 'cancelled', attemptId: randomUuid() };
    const outcome = this.#flights.join(key, signal, (shared) => {
      const id = randomUuid();
      const attempt = { id, progress: new AttemptProgress(id) };
      this.#attempts.set(key, attempt);
      return this.#run(normalized, attempt, { offline, signal: shared });
    });
    const { id: attemptId, progress } = this.#attempts.get(key)!;
    const unsubscribe = onProgress ? progress.subscribe(onProgress) : () => undefined;
    try {
      return await outcome;
    } catch (error) {
      if (signal.aborted) return { status: 'cancelled', attemptId };
      throw error;
    } finally {
      unsubscribe();
    }
  }

  /** Compares what is prepared with its receipts, file by file, and repairs it if asked. */
  async verify({
    repair = false,
    ...request
  }: PreparationRequest & { readonly repair?: boolean }): Promise<VerifyReport[]> {
    const selection = this.#normalize(request);
    const reports: VerifyReport[] = [];
    for (const dependency of selection.dependencies) {
      reports.push(await this.#verifyDependency(selection, dependency, { ...request, repair }));
    }
    return reports;
  }

  /** All that the packages declare. */
  describe(): Promise<DependencyDescription[]> {
    const declared = this.#options.plugins.flatMap((plugin) =>
      Object.keys(plugin.deployment.dependencies).map((dependency) => ({ plugin, dependency })),
    );
    return Promise.all(
      declared.map(({ plugin, dependency }) => this.#describeDependency(plugin, dependency)),
    );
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
    await mkdir(this.#layout.root, { recursive: true });
    return runAttempt({
      attemptId,
      selection,
      layout: this.#layout,
      hostPath: this.#hostPath,
      qivVersion: this.#options.qivVersion,
      progress,
      signal: AbortSignal.any([signal, this.#disposal.signal]),
      resolve: (dependency) => this.#resolve(selection.plugin, dependency),
      sourcesIn: (staging) => this.#sourcesIn(staging, selection.plugin, offline),
    });
  }

  async #readSelection<View>(
    { plugin, dependencies }: NormalizedSelection,
    read: ReadSealed<View>,
    { wantsBetter }: { readonly wantsBetter: boolean },
  ): Promise<
    | { readonly status: 'ready'; readonly states: (readonly [string, SealedState<View>])[] }
    | { readonly status: 'idle' }
    | ({ readonly status: 'blocked'; readonly attemptId: string } & PreparationRefusal)
  > {
    const linked = await readLink(this.#layout, this.#hostPath);
    const ready: (readonly [string, SealedState<View>])[] = [];
    for (const dependency of dependencies) {
      const state = await this.#stateOf(plugin, dependency, { linked, read, wantsBetter });
      if (state.status === 'unsupported') {
        return { status: 'blocked', attemptId: randomUuid(), ...state.refusal };
      }
      if (state.status === 'ready') ready.push([dependency, state]);
    }
    if (ready.length < dependencies.length) return { status: 'idle' };
    const used = ready.map(([name, { key }]) => [linkEntryOf(plugin.package, name), key] as const);
    await writeLink(this.#layout, this.#hostPath, Object.fromEntries(used));
    return { status: 'ready', states: ready };
  }

  async #stateOf<View>(
    plugin: PreparationPlugin,
    dependency: string,
    options: {
      readonly linked: LinkedClosures;
      readonly read: ReadSealed<View>;
      readonly wantsBetter: boolean;
    },
  ): Promise<DependencyState<View>> {
    const { qivVersion } = this.#options;
    const resolve = () => this.#resolve(plugin, dependency);
    return dependencyState({ plugin, dependency, qivVersion, resolve, ...options });
  }

  async #verifyDependency(
    { plugin }: NormalizedSelection,
    dependency: string,
    {
      signal,
      repair,
      offline = false,
      onProgress,
    }: Omit<PreparationRequest, 'package'> & { readonly repair: boolean },
  ): Promise<VerifyReport> {
    const linked = await readLink(this.#layout, this.#hostPath);
    const state = await this.#stateOf(plugin, dependency, {
      linked,
      read: this.#readReceipt,
      wantsBetter: false,
    });
    if (!('view' in state)) {
      const { package: owner } = plugin;
      const resolution = await this.#resolve(plugin, dependency);
      const known = 'key' in resolution && { closureIntegrity: resolution.closureIntegrity };
      const report = { package: owner, dependency, ...known, dependencyFiles: [], files: [] };
      return { ...report, status: 'absent' };
    }

    const attemptId = randomUuid();
    const staging = await createStaging(this.#layout, attemptId);
    const progress = new AttemptProgress(attemptId);
    if (onProgress) progress.subscribe(onProgress);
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
      if (!(error instanceof SealRefused)) throw error;
      throw new PreparationError('EXTRACTION_REFUSED', error.message, { cause: error });
    } finally {
      await rm(staging, { recursive: true, force: true }).catch(() => undefined);
    }
  }

  async #describeDependency(
    plugin: PreparationPlugin,
    dependency: string,
  ): Promise<DependencyDescription> {
    const linked = await readLink(this.#layout, this.#hostPath);
    const named = { package: plugin.package, dependency };
    const state = await this.#stateOf(plugin, dependency, {
      linked,
      read: this.#readReceipt,
      wantsBetter: true,
    });
    if (state.status === 'unsupported') return { ...named, state: 'unsupported' };
    const resolution = await this.#resolve(plugin, dependency);
    const selected = 'key' in resolution ? resolution : undefined;
    const byteLength = selected && downloadBytes(selected.variant);
    const size = byteLength !== undefined && { byteLength };
    if ('view' in state) {
      const { closureIntegrity, target } = state.view;
      const better = state.better && { betterVariantAvailable: state.better };
      return { ...named, state: state.status, closureIntegrity, target, ...size, ...better };
    }
    const { closureIntegrity, variant } = selected!;
    return { ...named, state: 'absent', closureIntegrity, target: variant.target, ...size };
  }

  readonly #readReceipt = async (key: string): Promise<Sealed<StoredReceipt> | undefined> => {
    const receipt = await readReceipt(this.#layout, key);
    return receipt && { view: receipt, qivVersion: receipt.qivVersion };
  };

  #normalize(selection: Selection): NormalizedSelection {
    return normalize(this.#options.plugins, selection);
  }

  async #resolve(plugin: PreparationPlugin, dependency: string): Promise<Resolution> {
    const { indicators, selection = {} } = this.#options;
    this.#indicators ??= indicators ? Promise.resolve(indicators) : detectHostIndicators();
    return resolveDependency(plugin, dependency, await this.#indicators, selection);
  }

  #sourcesIn(staging: string, plugin: PreparationPlugin, offline: boolean): AcquisitionSources {
    const {
      seed,
      mirror,
      offline: isManagedOffline = false,
      fetch = globalThis.fetch,
    } = this.#options;
    return {
      layout: this.#layout,
      staging,
      ...(seed !== undefined && { seed }),
      ...(mirror && { mirror }),
      ...(plugin.directory !== undefined && { directory: plugin.directory }),
      offline: offline || isManagedOffline,
      fetch,
      indexes: new Map(),
    };
  }
}

function readyStateOf(
  states: readonly (readonly [string, SealedState<StoredReceipt>])[],
): PreparationState {
  const better = states.flatMap(([name, state]) =>
    state.better ? [[name, state.better] as const] : [],
  );
  return {
    status: 'ready',
    attemptId: randomUuid(),
    receipts: Object.fromEntries(states.map(([name, { view }]) => [name, view])),
    ...(better.length > 0 && { betterVariantAvailable: Object.fromEntries(better) }),
  };
}
