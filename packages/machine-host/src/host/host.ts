/*
 * Runs the machines of one store: it claims the store, lists the machines recorded there,
 * supervises those that have a driver when a runtime is given, and answers sessions over channels.
 * Helpers for the directory, operations, bindings and jobs do the work and reach each other
 * through callbacks set up in the constructor, around one map of bound machines and one keyed
 * queue. What a supervisor learns goes into the directory, whose commits settle operations and let
 * the jobs look again. Opening has to finish before the host is used, and closing is final, with
 * the claim given back last.
 */
import { createKeyedQueue, isEqual } from '@zorlen/core';
import type { ChannelPort, ChannelServer } from '@zorlen/rpc';
import {
  isLiveRun,
  type MachineAlert,
  type MachineDirectoryEntry,
  type MachineProvider,
} from '@zorlen/runtime/machines';
import type {
  Admitted,
  HostActor,
  HostAdmissionAuthority,
  HostGrant,
  HostSession,
} from '../admission/authority.ts';
import { hostAlertPrefix, MachineDirectory } from '../directory/directory.ts';
import type { JobsHost, MachineJobs } from '../jobs/contract.ts';
import { createNodeMachineJobs } from '../jobs/jobs.ts';
import { MachineError } from '../machine-error.ts';
import {
  MachineBindings,
  type BindingCompletion,
  type BindingOutcome,
} from '../machines/bindings.ts';
import { storedEntryOf } from '../machines/identity.ts';
import { Providers } from '../machines/providers.ts';
import { superviseMachine } from '../machines/supervisor.ts';
import type { BoundMachine } from '../operations/bound-machine.ts';
import { MachineJournal } from '../operations/journal.ts';
import { MachineOperations, requesterOf } from '../operations/operations.ts';
import { assertCurrent, type OperationReport } from '../operations/run.ts';
import type { MachineSecretStore } from '../secrets/secret-store.ts';
import type { MachineRuntime } from '../services/runtime.ts';
import { claimStore, type StoreClaim } from '../store/claim.ts';
import type { MachineRecord } from '../store/machine-record.ts';
import {
  openNodeMachineStore,
  type MachineStore,
  type NewMachine,
  type OperationsLog,
} from '../store/store.ts';
import { serveMachinesChannel, type MachineAnswers, type MachineFeeds } from './channel.ts';
import { Starts } from './starts.ts';
import { captureStill } from './still.ts';

/** The route that sessions are admitted to, and what they are about. */
export const machinesRoute = 'machines';
/**
 * Both issueSession and serve pass this one value, so a session is served under the same workspace
 * it was issued for.
 */
const machinesWorkspace = 'machines';

export interface MachineHostOptions {
  readonly storeRoot: string;
  /** Workspaces whose machines an earlier version kept there. */
  readonly legacyStoreRoots?: readonly string[];
  readonly hostId: string;
  readonly authorityId: string;
  readonly admission: HostAdmissionAuthority;
  /** Gives the drivers, in the order in which they are listed. Who has no machine and looks for none needs none. */
  readonly loadProviders: () => Promise<readonly MachineProvider[]>;
  /**
   * Without it no machine is supervised and stills are refused, but stored machines are still
   * listed and the system clock is used.
   */
  readonly runtime?: MachineRuntime;
  readonly secrets?: MachineSecretStore;
  /**
   * Gets the failures that have no caller to go to, such as those of supervisors and of writes in
   * the background.
   */
  readonly onError: (error: Error) => void;
  readonly onOperation?: (report: OperationReport) => void;
}

export interface StreamingMachine {
  readonly machineId: string;
  readonly name: string;
}

/** The one owner of a person's machines. */
export interface MachineHost {
  issueSession(input: {
    readonly actor: HostActor;
    readonly grants: readonly HostGrant[];
  }): HostSession;
  serve(input: { readonly port: ChannelPort; readonly session: HostSession }): ChannelServer;
  completeBinding(completion: BindingCompletion): Promise<BindingOutcome>;
  /** Settles once nothing is being started, and gives what lets machines be started again. */
  quiesce(input?: { readonly startTimeout?: number }): Promise<() => void>;
  /** The machines whose program needs the host until it ends. */
  streamingMachines(): readonly StreamingMachine[];
  close(): Promise<void>;
}

/**
 * The claim comes first, because the store is opened with it. If the store or the host then fails
 * to open, the claim is released and the error goes on to the caller; after success the host owns
 * the claim and releases it in close.
 */
export async function createNodeMachineHost(options: MachineHostOptions): Promise<MachineHost> {
  const claim = await claimStore(options.storeRoot);
  try {
    const store = await openNodeMachineStore({
      root: options.storeRoot,
      claim,
      now: clockOf(options),
      onError: options.onError,
      legacyRoots: options.legacyStoreRoots,
    });
    const host = new NodeMachineHost(options, store, claim);
    await host.open();
    return host;
  } catch (error) {
    await claim.release();
    throw error;
  }
}

/**
 * Prefers the runtime's clock, so that the host and its runtime agree on the time; the fallback
 * gives an ISO string in UTC. The function is called apart from its clock object, so it can't rely
 * on `this`.
 */
const clockOf = ({ runtime }: MachineHostOptions) =>
  runtime?.discovery.clock.now ?? (() => new Date().toISOString());

class NodeMachineHost implements MachineHost {
  readonly #options: MachineHostOptions;
  readonly #store: MachineStore;
  readonly #claim: StoreClaim;
  readonly #now: () => string;
  readonly #onError: (error: Error) => void;
  /**
   * Shared with operations and jobs. Rebinding, remembering and removing use the key
   * `machine:<id>`, so that for one machine they take turns.
   */
  readonly #queue = createKeyedQueue();
  /**
   * Filled by #enter and emptied by #removeBinding. A new record is set on the same BoundMachine
   * object, so callbacks that hold the object see the newest record.
   */
  readonly #machines = new Map<string, BoundMachine>();
  /**
   * Has no entry for a machine without a driver, or for any machine when there is no runtime.
   */
  readonly #supervisors = new Map<string, { abort: () => void; completion: Promise<void> }>();
  readonly #channels = new Set<ChannelServer>();
  readonly #starts = new Starts();
  readonly #providers: Providers;
  readonly #directory: MachineDirectory;
  readonly #operations: MachineOperations;
  readonly #bindings: MachineBindings;
  readonly #jobs: MachineJobs;
  /**
   * Background writes that no caller waits for; close waits for them before the store is closed.
   */
  readonly #work = new Set<Promise<unknown>>();
  /**
   * Set by the first close and never cleared, so it marks the host as closed while closing is
   * still going on, too.
   */
  #closing: Promise<void> | undefined;

  /**
   * The order matters: the directory is handed to the operations as a value and must exist before
   * them. Whatever comes later or changes is handed over as a function; onStop, for one, reads
   * #jobs, which is assigned last, so it mustn't be called before the constructor ends.
   */
  constructor(options: MachineHostOptions, store: MachineStore, claim: StoreClaim) {
    const { hostId, authorityId, runtime, secrets, onError } = options;
    this.#options = options;
    this.#store = store;
    this.#claim = claim;
    this.#now = clockOf(options);
    this.#onError = onError;
    this.#providers = new Providers(options.loadProviders);
    this.#directory = new MachineDirectory({ identity: { hostId, authorityId }, onError });
    this.#operations = new MachineOperations({
      machine: (machineId) => this.#machines.get(machineId),
      machines: () => this.#machines.values(),
      directory: this.#directory,
      store,
      queue: this.#queue,
      now: this.#now,
      onError,
      onOperation: options.onOperation,
      definitionOf: ({ record }) => this.#providers.definitionOf(record.providerId),
      onStop: (machineId) => this.#jobs.stopping(machineId),
      isClosed: () => this.#closing !== undefined,
      isQuiescing: () => this.#starts.isQuiescing,
      whileStarting: (start) => this.#starts.while(start),
    });
    this.#bindings = new MachineBindings({
      providers: this.#providers,
      runtime,
      secrets,
      records: () => Array.from(this.#machines.values(), ({ record }) => record),
      entry: (machineId) => this.#directory.entry(machineId),
      add: (machine) => this.#addMachine(machine),
      replace: (record) => this.#rebind(record),
      onError,
    });
    this.#jobs = createNodeMachineJobs(this.#jobsHost());
  }

  async open(): Promise<void> {
    // With no stored machine, opening doesn't load the drivers at all.
    if (this.#store.machines.length > 0) await this.#providers.load();
    for (const { record, operations } of this.#store.machines) {
      await this.#enter(record, operations);
    }
    // Comes after the machines are entered, since the job callbacks look them up in the map and
    // the directory, and before supervision, so that no supervisor is changing them during
    // recovery.
    await this.#jobs.recover();
    // Subscribed before the supervisors start, so that the commits they cause are heard. Every
    // commit settles operations, but only a 'change' makes the jobs look again.
    this.#directory.commits.subscribe((commit) => {
      this.#operations.settling.settleAll('none');
      if (commit === 'change') this.#jobs.observe();
    });
    for (const machine of this.#machines.values()) this.#supervise(machine);
  }

  /** Lists a machine as it was last, with what became of its commands. */
  async #enter(record: MachineRecord, log: OperationsLog): Promise<BoundMachine> {
    const { id: machineId, providerId, testing = false } = record;
    const journal = new MachineJournal(log, {
      machineId,
      now: this.#now,
      onError: this.#onError,
      // The directory is updated before the jobs are told, so a job that reacts finds the changed
      // operation already listed.
      onChange: (operation) => {
        this.#directory.update({ machineId, operations: journal.recent() });
        this.#jobs.operationChanged(operation);
      },
    });
    // Has to come before recent() and isUsable are read below, which describe the log once it is
    // opened.
    await journal.open();
    // May find nothing. The machine is listed all the same, and #supervise then gives it an alert
    // instead of a supervisor.
    const provider = this.#providers.find(providerId);
    const machine: BoundMachine = { record, provider, journal };
    this.#machines.set(machineId, machine);
    this.#directory.update({ machineId, testing, operations: journal.recent() });
    // The empty list isn't idle: #tell adds the alert for a damaged log, so it shows even before a
    // supervisor runs.
    this.#tell(machine, []);
    this.#directory.publish(storedEntryOf(record, provider));
    return machine;
  }

  /**
   * Starts a supervisor, unless there is no runtime or driver or the host is closing. An earlier
   * supervisor of the same machine must have been stopped first, as #rebind does; otherwise its
   * map entry would be overwritten and nothing could abort it any more.
   */
  #supervise(machine: BoundMachine): void {
    const { runtime } = this.#options;
    if (!machine.provider) this.#tell(machine, [noDriverAlert]);
    if (!runtime || !machine.provider || this.#closing) return;
    const { id: machineId } = machine.record;
    const lifetime = new AbortController();
    // A supervisor's failure goes to onError and completion still resolves, so those who await it,
    // #unsupervise and #close, learn only that it has ended.
    const completion = superviseMachine(
      machine,
      {
        directory: this.#directory,
        runtime,
        definitionOf: ({ record }) => this.#providers.definitionOf(record.providerId),
        onError: this.#onError,
        tell: (alerts) => this.#tell(machine, alerts),
        onConnected: () => this.#operations.settling.settleAll('all'),
        onReported: (entry) => this.#remember(machine, entry),
        // The holds of this machine are ended before its job is interrupted; close calls endAll
        // without an id instead.
        onLost: async () => {
          await this.#operations.holds.endAll(machineId);
          this.#jobs.interrupt(machineId);
        },
      },
      lifetime.signal,
    ).catch((error: unknown) => this.#onError(error as Error));
    const abort = () => lifetime.abort(new MachineError('MACHINE_SUPERVISOR_STOPPED'));
    this.#supervisors.set(machineId, { abort, completion });
  }

  /**
   * Callers pass only their own alerts, and the one for a damaged log is added while the journal
   * isn't usable. With [noDriverAlert] and such a journal, the directory gets two alerts, the
   * missing driver first.
   */
  #tell({ record, journal }: BoundMachine, alerts: readonly MachineAlert[]): void {
    const known = journal.isUsable ? alerts : [...alerts, damagedLogAlert];
    this.#directory.update({ machineId: record.id, alerts: known });
  }

  /**
   * Returns only when the old supervisor has ended, so that it can't report into what the caller
   * does next. A machine without a supervisor passes straight through.
   */
  async #unsupervise(machineId: string): Promise<void> {
    const supervisor = this.#supervisors.get(machineId);
    this.#supervisors.delete(machineId);
    supervisor?.abort();
    await supervisor?.completion;
  }

  /** Keeps what a machine is, so that it can be listed before it connects again. */
  #remember(machine: BoundMachine, { descriptor, snapshot }: MachineDirectoryEntry): void {
    // What was remembered during this run goes before the stored record, which may lag behind
    // while its write is still queued.
    const known = machine.remembered ?? machine.record.last?.descriptor;
    if (known === descriptor || (known && isSameIdentity(known, descriptor))) return;
    // Set before the write is queued, so that the next report with the same identity doesn't queue
    // another one.
    machine.remembered = descriptor;
    // Operations are left out of the record, because the journal's own log keeps them.
    const { operations: _operations, ...reported } = snapshot;
    const last = { descriptor, snapshot: reported, observedAt: this.#now() };
    this.#track(
      this.#queue(`machine:${machine.record.id}`, async () => {
        if (!this.#machines.has(machine.record.id)) return; // it was removed meanwhile
        // The record is read here, in the machine's turn, and not when the report came in. If a
        // rebind was written in between, its record is kept and only `last` is replaced.
        machine.record = await this.#store.writeMachine({ ...machine.record, last });
      }),
    );
  }

  /**
   * Keeps the promise with its error already handled, so that a failed write is reported once and
   * doesn't make the wait in #close fail. Each entry takes itself out when it settles.
   */
  #track(work: Promise<unknown>): void {
    const settled = work.catch((error: unknown) => this.#onError(error as Error));
    this.#work.add(settled);
    void settled.finally(() => this.#work.delete(settled));
  }

  /**
   * The store creates the record and its log first, so a failure there leaves nothing listed. The
   * new log is then entered like a stored one.
   */
  async #addMachine(machine: NewMachine): Promise<MachineRecord> {
    this.#assertOpen();
    const { record, log } = await this.#store.createMachine(machine);
    this.#supervise(await this.#enter(record, { status: 'open', log }));
    return record;
  }

  /**
   * Swaps the record of a machine that is already bound, and keeps its object, journal and driver.
   * The old supervisor has ended before the record is written, and a new one starts only after the
   * write, so neither works with the other's connection data.
   */
  async #rebind(record: MachineRecord): Promise<void> {
    this.#assertOpen();
    const machine = this.#machines.get(record.id);
    if (!machine) throw new MachineError('MACHINE_DIRECTORY_UNKNOWN_MACHINE');
    await this.#unsupervise(record.id);
    await this.#queue(`machine:${record.id}`, async () => {
      machine.record = await this.#store.writeMachine(record);
    });
    this.#tell(machine, []);
    // Shows the machine as stored again until the new supervisor has something to report.
    this.#directory.publish(storedEntryOf(machine.record, machine.provider));
    this.#supervise(machine);
  }

  /**
   * Everything is checked inside the queue, not before it, because the host may close, the caller
   * may lose admission or the machine may be removed while this waits for its turn.
   */
  #removeBinding(
    machineId: string,
    caller: Admitted,
  ): Promise<{ status: 'removed'; machineId: string }> {
    return this.#queue(`machine:${machineId}`, async () => {
      if (this.#closing) throw new MachineError('MACHINE_BINDING_UNAVAILABLE');
      assertCurrent(caller);
      const machine = this.#machines.get(machineId);
      if (!machine) throw new MachineError('MACHINE_DIRECTORY_UNKNOWN_MACHINE');
      // With a damaged log the busy check is left out, so that the machine can be removed, which
      // is the remedy its alert names.
      if (machine.journal.isUsable && this.#jobs.isBusy(machineId)) {
        throw new MachineError('MACHINE_BINDING_BUSY');
      }
      // Awaited while this holds the machine's turn, so a supervisor mustn't wait for the same
      // turn. #remember keeps to that by tracking its write instead of awaiting it.
      await this.#unsupervise(machineId);
      await this.#store.removeMachine(machineId);
      this.#machines.delete(machineId);
      this.#jobs.forget(machineId);
      this.#directory.remove(machineId);
      // Has to follow the deletion from the map, or the removed machine would itself count as a
      // user of its secret.
      await this.#forgetSecret(machine.record.connection.secretRef);
      return { status: 'removed', machineId };
    });
  }

  /**
   * Machines can share a reference: if two use the same one, removing the first keeps the secret
   * and removing the second forgets it. The reference 'none' is never forgotten. A failure here is
   * only reported, and the removal still counts as done.
   */
  async #forgetSecret(reference: string): Promise<void> {
    const isUsed = [...this.#machines.values()].some(
      ({ record }) => record.connection.secretRef === reference,
    );
    if (reference === 'none' || isUsed) return;
    await this.#options.runtime?.credentials.forget(reference).catch(this.#onError);
  }

  /**
   * One grant for another route refuses the whole request; no session is issued with the remaining
   * grants.
   */
  issueSession({
    actor,
    grants,
  }: {
    readonly actor: HostActor;
    readonly grants: readonly HostGrant[];
  }): HostSession {
    this.#assertOpen();
    if (grants.some(({ route }) => route !== machinesRoute)) {
      throw new TypeError('INVALID_HOST_GRANT');
    }
    const { admission, authorityId } = this.#options;
    const workspaceId = machinesWorkspace;
    return admission.issueTrustedSession({ actor, authorityId, workspaceId, grants });
  }

  /**
   * The route is admitted once for the channel, and each operation is admitted again when it is
   * asked for. The signal from the route's admission disposes the channel, so revoking it also
   * ends a channel that is already open.
   */
  serve({ port, session }: { readonly port: ChannelPort; readonly session: HostSession }) {
    this.#assertOpen();
    const { admission, authorityId } = this.#options;
    const scope = { session, authorityId, workspaceId: machinesWorkspace, route: machinesRoute };
    const { signal } = admission.admitRoute(scope);
    const channel = serveMachinesChannel({
      port,
      admit: (operation) => admission.admit({ ...scope, operation }),
      answers: this.#answers,
      feeds: this.#feeds,
    });
    this.#channels.add(channel);
    const dispose = () => channel.dispose('machine route admission revoked');
    signal.addEventListener('abort', dispose, { once: true });
    channel.onClose(() => {
      this.#channels.delete(channel);
      // Without this, a signal that outlives the channel would keep holding on to it.
      signal.removeEventListener('abort', dispose);
    });
    return channel;
  }

  /**
   * Field initialisers run before the constructor's body, when #bindings, #jobs and #operations
   * aren't set yet. That is why these are functions that look them up at each call, and not bound
   * methods.
   */
  readonly #answers: MachineAnswers = {
    listProviders: () => this.#providers.describe(),
    beginBinding: (input) => this.#bindings.beginBinding(input),
    removeBinding: ({ machineId }, caller) => this.#removeBinding(machineId, caller),
    list: () => this.#directory.snapshot(),
    get: ({ machineId }) => {
      const entry = this.#directory.entry(machineId);
      if (!entry) throw new MachineError('MACHINE_DIRECTORY_UNKNOWN_MACHINE');
      return entry;
    },
    captureStill: ({ machineId }, caller) => {
      if (!this.#options.runtime) throw new MachineError('MACHINE_OPERATION_UNAVAILABLE');
      return captureStill(this.#machines.get(machineId), caller, this.#now);
    },
    checkJob: (input, caller) => this.#jobs.checkJob(input, caller),
    requestJob: (input, caller) => this.#jobs.requestJob(input, caller),
    listJobs: (input, caller) => this.#jobs.listJobs(input, caller),
    resolveJob: (input, caller) => this.#jobs.resolveJob(input, caller),
    withdrawJob: (input, caller) => this.#jobs.withdrawJob(input, caller),
    applyAction: (input, caller) => this.#operations.applyAction(input, caller),
    approveAction: (input, caller) => this.#operations.approveAction(input, caller),
    stop: (input, caller) => this.#operations.stop(input, caller),
    beginHold: (input, caller) => this.#operations.beginHold(input, caller),
    renewHold: (input, caller) => this.#operations.renewHold(input, caller),
    endHold: (input, caller) => this.#operations.endHold(input, caller),
    reconcileOperation: (input, caller) => this.#operations.reconcileOperation(input, caller),
    setTesting: (input, caller) => this.#operations.setTesting(input, caller),
  };

  readonly #feeds: MachineFeeds = {
    discover: (input, caller) => this.#bindings.discover(input, caller),
    // Without a cursor the key is left out altogether, not passed as undefined.
    watch: ({ cursor }, { signal }) => this.#directory.watch({ ...(cursor && { cursor }), signal }),
    watchJobs: (input, caller) => this.#jobs.watchJobs(input, caller),
  };

  /**
   * Gives the jobs functions instead of the state itself, so that a reconnection or a removal
   * shows at their next call.
   */
  #jobsHost(): JobsHost {
    return {
      now: this.#now,
      onError: this.#onError,
      queue: this.#queue,
      entries: () => this.#directory.entries,
      entry: (machineId) => this.#directory.entry(machineId),
      session: (machineId) => this.#machines.get(machineId)?.connected?.session,
      driver: async (machineId) => {
        const { providerId } = this.#require(machineId).record;
        const definition = await this.#providers.definitionOf(providerId);
        return { provider: this.#providers.require(providerId), definition };
      },
      // Gathers the bytes and drops them: the caller learns only whether the artifact could be
      // read to its end. At most the artifact's own length is asked for.
      readProgram: async (artifact, signal) => {
        const files = this.#options.runtime?.connection();
        const request = { artifact, maximumBytes: artifact.length, signal };
        await Array.fromAsync(files?.readArtifact(request) ?? []);
      },
      physicalId: (machineId) => this.#require(machineId).record.physicalId,
      records: {
        jobs: () => this.#store.jobs,
        preparations: () => this.#store.preparations,
        writeJob: (job) => this.#store.writeJob(job),
        writePreparation: (record) => this.#store.writePreparation(record),
      },
      operations: {
        // An operation's id doesn't tell its machine, so the journals are searched one after
        // another until one knows it.
        get: (operationId) => {
          for (const { journal } of this.#machines.values()) {
            const operation = journal.get(operationId);
            if (operation) return operation;
          }
          return undefined;
        },
        run: (request) => this.#operations.runner.run(request),
      },
      requesterOf,
      whileStarting: (start) => {
        // The operations have isQuiescing to ask, but the jobs are given no such callback, so
        // their starts are refused here.
        if (this.#starts.isQuiescing) throw new MachineError('MACHINE_HOST_QUIESCING');
        return this.#starts.while(start);
      },
    };
  }

  #require(machineId: string): BoundMachine {
    const machine = this.#machines.get(machineId);
    if (!machine) throw new MachineError('MACHINE_DIRECTORY_UNKNOWN_MACHINE');
    return machine;
  }

  /**
   * Refuses early. #addMachine and #rebind, which the bindings call back, check again, since the
   * host may begin to close in between.
   */
  completeBinding(completion: BindingCompletion): Promise<BindingOutcome> {
    this.#assertOpen();
    return this.#bindings.completeBinding(completion);
  }

  quiesce({ startTimeout }: { readonly startTimeout?: number } = {}): Promise<() => void> {
    return this.#starts.quiesce(startTimeout);
  }

  streamingMachines(): readonly StreamingMachine[] {
    if (this.#closing) return [];
    return this.#directory.entries
      .filter(({ machineId, snapshot: { run }, freshness }) => {
        // A directory entry counts only while it has no freshness mark; an entry marked 'stale'
        // with a live streamed run isn't enough. What the jobs know counts in either case.
        const reportsIt = !freshness && isLiveRun(run) && run.delivery === 'streamed';
        return reportsIt || this.#jobs.isStreaming(machineId);
      })
      .map(({ machineId, name }) => ({ machineId, name }));
  }

  /**
   * Later calls get the first promise. #close runs up to its first await before #closing is set,
   * so the disposal of the channels still sees an open host.
   */
  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    // Copied, because closing channels take themselves out of the set and their `closed` promises
    // are still needed below.
    const channels = [...this.#channels];
    for (const channel of channels) channel.dispose('node machine host closed');
    // Done before the supervisors are aborted, while machines may still be connected.
    await this.#operations.holds.endAll();
    this.#operations.settling.close();
    // Whatever fails, the rest is closed and the store is given back.
    const failures: unknown[] = [];
    // Collects an error instead of throwing it, whether the step throws at once or rejects later.
    // If closing the store and releasing the claim both fail, one AggregateError carries the two.
    const attempt = async (step: () => Promise<unknown> | void) => {
      try {
        await step();
      } catch (error) {
        failures.push(error);
      }
    };
    // All are aborted before any is awaited, so that they wind down side by side.
    for (const { abort } of this.#supervisors.values()) abort();
    await attempt(() => Promise.all(channels.map(({ closed }) => closed)));
    await attempt(() =>
      Promise.all([...this.#supervisors.values()].map(({ completion }) => completion)),
    );
    // Read only now, because a supervisor that is still running could add another write through
    // #remember.
    await attempt(() => Promise.all(this.#work));
    await attempt(() => this.#jobs.close());
    await attempt(() => this.#directory.close());
    this.#bindings.clear();
    await attempt(() => this.#store.close());
    // Last, so that nobody else can claim the store while this host may still write to it.
    await attempt(() => this.#claim.release());
    if (failures.length > 0) throw new AggregateError(failures, 'MACHINE_HOST_CLOSE_FAILED');
  }

  #assertOpen(): void {
    if (this.#closing) throw new MachineError('NODE_MACHINE_HOST_CLOSED');
  }
}

const noDriverAlert: MachineAlert = {
  code: `${hostAlertPrefix}no-driver`,
  severity: 'warning',
  message: 'This version of Qiv has no driver for this machine.',
  blocks: 'everything',
};

const damagedLogAlert: MachineAlert = {
  code: `${hostAlertPrefix}log-damaged`,
  severity: 'serious',
  message: 'Qiv’s log of this machine is damaged, so it can only be stopped from here.',
  blocks: 'everything',
  remedies: [{ type: 'person', instruction: 'Remove the machine here, then add it again.' }],
};

/** Every session has an incarnation of its own; it doesn't make another machine. */
function isSameIdentity(
  { capabilities: first, ...known }: MachineDirectoryEntry['descriptor'],
  { capabilities: second, ...told }: MachineDirectoryEntry['descriptor'],
): boolean {
  // Capabilities are judged by their revision alone, whatever else in them differs. If all the
  // rest is equal, revisions 'a' and 'a' count as the same machine, while 'a' and 'b' don't, and
  // #remember writes the record again.
  return isEqual(known, told) && first.revision === second.revision;
}
