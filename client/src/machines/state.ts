import { computed, effect, signal, untracked } from '@preact/signals';
import { codeOf, isEqual, randomUuid, type JsonObject } from '@zorlen/core';
import { wrapMessagePort } from '@zorlen/rpc';
import {
  createLazyMachineFacet,
  fffProcessOf,
  foldDirectoryFrame,
  isLiveRun,
  type MachineAction,
  type MachineCandidate,
  type MachineDirectoryEntries,
  type MachineDirectoryEntry,
  type MachineEndpoint,
  type MachineJob,
  type MachineOperations,
  type MachineProviderDescriptor,
} from '@zorlen/runtime/machines';
import { reasonOf } from '../reason-of.ts';
import { showConfirmation } from '../notice/state.ts';
import { followService } from '../project/follow-service.ts';
import type { Project } from '../project/project.ts';
import type { Scope } from '../scope.ts';
import { tellFailures } from './failures.ts';
import { MachineHolds } from './holds.ts';
import { MachineJobsState } from './job-state.ts';
import { readPrintSettings, savePrintSettings, type PrintSettings } from './print-settings.ts';
import { recheckWaitingJobs } from './rechecks.ts';
import { MachineSteps } from './steps.ts';
import { MachineStops } from './stops.ts';
import { isOutOfSight } from './words.ts';

const OWNED_MILLISECONDS = 10_000;

/** A machine that was found and isn't the person's yet. */
export interface FoundMachine {
  readonly provider: MachineProviderDescriptor;
  readonly candidate: MachineCandidate;
  /** The address that the person entered, if it was found there. */
  readonly endpoint?: MachineEndpoint;
}

/** What each part of a machine's card gets. */
export interface MachineProps {
  readonly entry: MachineDirectoryEntry;
  readonly state: MachinesState;
}

export interface JobProps extends MachineProps {
  readonly job: MachineJob;
}

/** One that is told again in the same words is another one, so that it comes into view again. */
export interface Refusal {
  readonly reason: string;
}

export interface MachinePicture {
  readonly url: string;
  readonly capturedAt: string;
  readonly forget: () => void;
}

/** What a person enters to add a machine. */
export interface NewMachine {
  readonly name: string;
  readonly accessCode?: string;
  /** What its driver asks for, if anything. */
  readonly configuration: MachineParameters;
}

export type MachineParameters = Parameters<MachineOperations['applyAction']>[0]['parameters'];

/** The person's machines as they are now, and what is done with them. They are the same whatever project is open. */
export class MachinesState {
  /** The person's machines. Undefined until the services answer. */
  readonly entries = signal<MachineDirectoryEntries | undefined>(undefined);
  /** The same by name, so that each keeps its place. */
  readonly machines = computed(() => this.entries.value?.values().toArray().toSorted(byName));
  /** The printers that can be reached, and have said what is loaded: a model is sliced for that. */
  readonly printers = computed(() =>
    (this.machines.value ?? []).filter(
      ({ descriptor, freshness, snapshot }) =>
        !freshness && snapshot.components.length > 0 && fffProcessOf(descriptor.capabilities),
    ),
  );
  /** Whether machines are being looked for, or have just been. */
  readonly search = signal<'off' | 'running' | 'done'>('off');
  /** Why there are no machines at all. */
  readonly problem = signal<string | undefined>(undefined);
  /** Machines that the person says to stand at. They have to say so anew in each window. */
  readonly attended = signal<ReadonlySet<string>>(new Set());
  /** Why the last thing that was asked of a machine wasn't done. */
  readonly refusals = signal<ReadonlyMap<string, Refusal>>(new Map());
  /** The latest picture of each machine's camera. */
  readonly pictures = signal<ReadonlyMap<string, MachinePicture>>(new Map());
  readonly holds: MachineHolds;
  readonly stops: MachineStops;
  readonly jobs: MachineJobsState;
  readonly #found = signal<ReadonlyMap<string, FoundMachine>>(new Map());
  /** Machines that were added while their camera was off, and get it once they are added again. */
  readonly #withoutCamera = signal<ReadonlySet<string>>(new Set());
  readonly found = computed(() => {
    // A machine that is bound and can't be reached may be found at another address.
    const connected = Array.from(this.entries.value?.values() ?? []).filter(
      ({ freshness, machineId }) => !freshness && !this.#withoutCamera.value.has(machineId),
    );
    const known = new Set(connected.map(({ descriptor }) => descriptor.id));
    return [...this.#found.value.values()].filter(
      ({ candidate }) => !known.has(candidate.claimedIdentity.serial ?? candidate.id),
    );
  });
  readonly #steps = new MachineSteps();
  readonly #scope: Scope;
  readonly #project: () => Project;
  readonly #machines: MachineOperations;
  /** All types of machines, once there is a machine or one was looked for: their drivers load slowly. */
  #providers: readonly MachineProviderDescriptor[] = [];

  /** `project` returns the one that is open, for its programs and print settings, or throws. */
  constructor(scope: Scope, project: () => Project) {
    this.#scope = scope;
    this.#project = project;
    const { facet, close } = createLazyMachineFacet(
      {
        available: true,
        connect: async () => wrapMessagePort(await qivPage.connectService('machines', {})),
      },
      'Window',
    );
    if (!facet.available) throw new Error(facet.reason);
    this.#machines = facet;
    scope.own(close);
    this.holds = new MachineHolds(facet, scope, (machineId, refusal) =>
      this.#tell(machineId, refusal),
    );
    this.stops = new MachineStops(facet, this.entries, {
      scope,
      storage: sessionStorage,
      tellStopped: (name) => showConfirmation(`${name} was heard again, and has been stopped.`),
    });
    this.jobs = new MachineJobsState(facet, {
      project,
      providerOf: (entry) => this.#providerOf(entry),
      attempt: (machineId, task) => this.#attempt(machineId, task),
    });
    scope.own(recheckWaitingJobs(this.jobs, this.machines));
    scope.own(this.#forgetOldRefusals());
    scope.own(
      tellFailures(this.jobs.jobs, (id) => {
        const { value: entries } = this.entries;
        return entries && (entries.get(id)?.name ?? 'a machine');
      }),
    );
    this.#follow((signal) => this.#watch(signal));
    this.#follow((signal) => this.jobs.follow(signal));
  }

  #follow(listen: (signal: AbortSignal) => Promise<void>): void {
    void followService(this.#scope.signal, async (signal) => {
      try {
        await listen(signal);
      } catch (error) {
        this.problem.value = problemOf(error);
        // Another Qiv may have the machines for hours.
        if (codeOf(error) !== 'MACHINE_STORE_OWNED_ELSEWHERE') return;
        await new Promise((resolve) => {
          setTimeout(resolve, OWNED_MILLISECONDS);
        });
      }
    });
  }

  async #watch(signal: AbortSignal): Promise<void> {
    try {
      for await (const frame of this.#machines.watch({ signal })) {
        const entries = foldDirectoryFrame(this.entries.value ?? new Map(), frame);
        if (entries.size > 0) await this.#loadProviders(); // what is done with a machine needs its own
        this.entries.value = entries;
        this.problem.value = undefined;
      }
    } finally {
      // Until the services are back, nobody knows how the machines are.
      const known = this.entries.value?.entries().map(([id, entry]) => {
        return [id, { ...entry, freshness: 'stale' as const }] as const;
      });
      this.entries.value = known && new Map(known);
    }
  }

  async #loadProviders(): Promise<void> {
    if (this.#providers.length > 0) return;
    this.#providers = await this.#machines.listProviders({ signal: this.#scope.signal });
  }

  /** Looks for machines of every kind, or at one address. */
  async find(endpoint?: MachineEndpoint): Promise<void> {
    if (this.search.value === 'running') return;
    this.search.value = 'running';
    try {
      await this.#loadProviders();
      const searches = this.#providers
        .filter(({ manifest }) => !endpoint || manifest.connection.transport === endpoint.transport)
        .map((provider) => this.#findOf(provider, endpoint));
      const failures = await Promise.allSettled(searches);
      const failed = failures.find((one) => one.status === 'rejected');
      if (failed && this.#found.value.size === 0) throw failed.reason;
    } catch (error) {
      this.#tell('', problemOf(error));
    }
    this.search.value = 'done';
  }

  async #findOf(provider: MachineProviderDescriptor, endpoint?: MachineEndpoint): Promise<void> {
    const events = this.#machines.discover({
      providerId: provider.id,
      configuration: {},
      ...(endpoint && { endpoint }),
      signal: this.#scope.signal,
    });
    for await (const event of events) {
      const found = new Map(this.#found.value);
      if (event.type === 'lost') found.delete(event.candidateId);
      else {
        const { candidate } = event;
        found.set(candidate.id, { provider, candidate, ...(endpoint && { endpoint }) });
      }
      this.#found.value = found;
    }
  }

  /** Adds a machine, or returns the reason why it can't be added. */
  async add(
    found: FoundMachine,
    { name, accessCode, configuration }: NewMachine,
  ): Promise<string | undefined> {
    try {
      const isPlain = isEqual(configuration, {});
      const candidate = isPlain ? found.candidate : await this.#findWith(found, configuration);
      const begun = await this.#machines.beginBinding({ candidate, name });
      if (begun.status === 'bound') return this.#forgetGuesses(found);
      const { ceremonyId } = begun;
      // The code goes to the shell, never over the machines' own channel.
      const outcome = (await qivPage.completeMachineBinding({
        ceremonyId,
        ...(accessCode && { accessCode }),
      })) as { readonly status?: string; readonly message?: string };
      if (outcome.status !== 'bound') return reasonOf(outcome.message ?? 'It failed.');
      this.#withoutCamera.value = new Set();
      return this.#forgetGuesses(found);
    } catch (error) {
      return problemOf(error);
    }
  }

  /** Each driver offers its machine for an address that the person entered, and now it is known which one is there. */
  #forgetGuesses({ endpoint }: FoundMachine): undefined {
    if (!endpoint) return;
    const others = [...this.#found.value].filter(([, { candidate }]) => !isAt(candidate, endpoint));
    this.#found.value = new Map(others);
  }

  /** Finds a machine again, since it is then that the host takes what its driver asks for. */
  async #findWith(
    { provider, candidate: { id }, endpoint }: FoundMachine,
    configuration: MachineParameters,
  ): Promise<MachineCandidate> {
    const events = this.#machines.discover({
      providerId: provider.id,
      configuration,
      ...(endpoint && { endpoint }),
      signal: this.#scope.signal,
    });
    for await (const event of events) {
      if (event.type === 'found' && event.candidate.id === id) return event.candidate;
    }
    throw new Error('The machine doesn’t answer any more. Look for it again.');
  }

  async remove({ machineId }: MachineDirectoryEntry): Promise<void> {
    await this.#attempt(machineId, () => this.#machines.removeBinding({ machineId }));
  }

  /** Uses a control, or returns the reason why it wasn't used. */
  async apply(
    { machineId, snapshot }: MachineDirectoryEntry,
    { componentId, id, version }: MachineAction,
    parameters: MachineParameters = {},
  ): Promise<string | undefined> {
    return this.#attempt(machineId, async () => {
      const receipt = await this.#machines.applyAction({
        machineId,
        operationId: randomUuid(),
        componentId,
        action: id,
        version,
        expectedRunId: snapshot.run?.runId ?? null,
        parameters,
        attended: this.attended.value.has(machineId),
      });
      if (receipt.status === 'rejected') return receipt.message;
      return receipt.status === 'unknown' ? receipt.reason : undefined;
    });
  }

  /** Moves a machine by an exact length, after the steps that it still has to take. */
  async step(
    entry: MachineDirectoryEntry,
    action: MachineAction,
    parameters: MachineParameters,
  ): Promise<void> {
    await this.#steps.add(entry.machineId, () => this.apply(entry, action, parameters));
  }

  /** What becomes of it is told by `stops`. */
  stop(entry: MachineDirectoryEntry): void {
    this.#steps.callOff();
    this.#tell(entry.machineId, undefined);
    void this.stops.stop(entry);
  }

  /** Shows what the machine's camera sees now. */
  async takePicture({ machineId }: MachineDirectoryEntry): Promise<void> {
    await this.#attempt(machineId, async () => {
      const still = await this.#captureStill(machineId);
      const bytes = Uint8Array.from(still.bytes);
      const url = URL.createObjectURL(new Blob([bytes], { type: still.mediaType }));
      const forget = this.#scope.own(() => URL.revokeObjectURL(url));
      const { capturedAt } = still;
      const pictures = new Map(this.pictures.value);
      pictures.get(machineId)?.forget();
      this.pictures.value = pictures.set(machineId, { url, capturedAt, forget });
    });
  }

  async #captureStill(machineId: string) {
    try {
      return await this.#machines.captureStill({ machineId });
    } catch (error) {
      if (codeOf(error) === 'MACHINE_STILL_UNKNOWN_CAMERA') {
        this.#withoutCamera.value = new Set(this.#withoutCamera.value).add(machineId);
      }
      throw error;
    }
  }

  async letTry({ machineId }: MachineDirectoryEntry, enabled: boolean): Promise<void> {
    await this.#attempt(machineId, () => this.#machines.setTesting({ machineId, enabled }));
  }

  async readPrintSettings(entry: MachineDirectoryEntry): Promise<PrintSettings> {
    return readPrintSettings(this.#project(), entry, this.#providerOf(entry));
  }

  #providerOf({ providerId }: MachineDirectoryEntry): MachineProviderDescriptor {
    const provider = this.#providers.find(({ id }) => id === providerId);
    if (!provider) throw new Error('This version of Qiv doesn’t know the printer any more.');
    return provider;
  }

  async savePrintSettings(
    { machineId }: MachineDirectoryEntry,
    settings: PrintSettings,
    entered: MachineParameters,
  ): Promise<void> {
    await this.#attempt(machineId, () =>
      savePrintSettings(this.#project(), settings, entered as JsonObject),
    );
  }

  attend({ machineId }: MachineDirectoryEntry, isThere: boolean): void {
    const attended = new Set(this.attended.value);
    if (isThere) attended.add(machineId);
    else attended.delete(machineId);
    this.attended.value = attended;
  }

  async #attempt(machineId: string, task: () => Promise<unknown>): Promise<string | undefined> {
    const outcome = await task().catch(problemOf);
    const refusal = typeof outcome === 'string' ? outcome : undefined;
    this.#tell(machineId, refusal);
    return refusal;
  }

  /** Most that isn't done while a machine is out of sight or runs a program is refused for just that, which is wrong afterwards. */
  #forgetOldRefusals(): () => void {
    let former: ReadonlyMap<string, number> = new Map();
    return effect(() => {
      const { value: entries = new Map<string, MachineDirectoryEntry>() } = this.entries;
      const hindrances = new Map(Array.from(entries, ([id, entry]) => [id, hindranceOf(entry)]));
      const freer = [...hindrances.keys()].filter(
        (id) => hindrances.get(id)! < (former.get(id) ?? 0),
      );
      former = hindrances;
      untracked(() => freer.forEach((id) => this.#tell(id, undefined)));
    });
  }

  #tell(machineId: string, refusal: string | undefined): void {
    const refusals = new Map(this.refusals.value);
    if (refusal === undefined) refusals.delete(machineId);
    else refusals.set(machineId, { reason: refusal });
    this.refusals.value = refusals;
  }
}

/** How much keeps a machine from doing what it is asked. */
function hindranceOf(entry: MachineDirectoryEntry): number {
  if (isOutOfSight(entry)) return 2;
  return isLiveRun(entry.snapshot.run) ? 1 : 0;
}

function isAt({ endpoint }: MachineCandidate, entered: MachineEndpoint): boolean {
  return entered.transport === 'network'
    ? endpoint.transport === 'network' && endpoint.address === entered.address
    : endpoint.transport === 'serial' && endpoint.path === entered.path;
}

const byName = (one: MachineDirectoryEntry, other: MachineDirectoryEntry) =>
  one.name.localeCompare(other.name, undefined, { numeric: true }) ||
  one.machineId.localeCompare(other.machineId);

/** What a person can do about it, where the services tell a code alone. */
const problems: Readonly<Record<string, string>> = {
  CHANNEL_CLOSED: 'Qiv is connecting to the machines again.',
  MACHINE_STORE_OWNED_ELSEWHERE:
    'Another Qiv on this computer works with the machines. Close it to use them here.',
  MACHINE_DISCOVERY_LISTENER_FAILED:
    'Another program listens for machines. Close it, or enter the machine’s address.',
  MACHINE_BINDING_CANDIDATE_EXPIRED: 'It was found too long ago. Look for machines again.',
  MACHINE_BINDING_BUSY: 'A program is on its way to this machine. Stop it first.',
  MACHINE_STILL_RATE_LIMITED: 'The camera needs a few seconds between two pictures.',
  MACHINE_STILL_FFMPEG_MISSING: 'Install ffmpeg to see pictures of this camera.',
  MACHINE_STILL_REFUSED: 'The camera refuses the machine’s access code.',
};

const problemOf = (error: unknown) => problems[codeOf(error) ?? ''] ?? reasonOf(error);
