/*
 * Takes a program from a request through a person's decision to its run on a machine, holding each
 * job in memory beside its written form. A request prepares the program and leaves the job
 * waiting; an acceptance prepares it again, compares both results, then transfers and starts it,
 * or starts it straight away. Changes to a job run in a queue of its own, so each decision sees
 * the state that the one before it left, and they all pass through one method that writes, indexes
 * and emits the job. The answer to a sent step and the notice that an operation changed both lead
 * to the operation log, from which the job is advanced. After that, observations of the machine
 * carry it on.
 */
import {
  CodedError,
  every,
  isEqual,
  randomUuid,
  Topic,
  untilAborted,
  type JsonValue,
} from '@zorlen/core';
import {
  interlockRefusal,
  isLiveRun,
  type MachineArtifactReference,
  type MachineCheck,
  type MachineDirectoryEntry,
  type MachineJob,
  type MachineJobDecision,
  type MachineOperationReceipt,
  type MachineReceipt,
  type MachineRefusal,
  type MachineRequester,
  type PreparedJobRecord,
} from '@zorlen/runtime/machines';
import type { Admitted } from '../admission/authority.ts';
import type { MachineOperation } from '../operations/operation.ts';
import { assertCurrent } from '../operations/run.ts';
import {
  advanceJob,
  endForgottenRun,
  isFollowed,
  isRunning,
  isUnderWay,
  observeJobRun,
  type JobChange,
} from './advance.ts';
import type { JobsHost, MachineJobs } from './contract.ts';
import { failureOf, ownConfiguration, prepareProgram, recordOfPreparation } from './preparation.ts';
import { watchJobs } from './watch.ts';

const MAX_LISTED = 10_000;
const LOOK_AGAIN_MILLISECONDS = 10_000;

type AcceptDecision = Extract<MachineJobDecision, { decision: 'accept' }>;
type ChangeDecision = Extract<MachineJobDecision, { decision: 'change' }>;

/** What a person accepted, as long as it isn't done. It isn't kept: after a restart nothing starts by itself. */
interface Acceptance {
  /**
   * Comes from the second preparation, made during the acceptance, whose setup and configuration
   * digests equal those the person saw. The start takes its configuration and provider data from
   * here, not from the job.
   */
  readonly record: PreparedJobRecord;
  readonly approvedBy: MachineRequester;
  readonly attended: boolean;
  /** Aborts when the machine is stopped, and when the host closes. */
  readonly halt: AbortController;
}

/** The programs that people and the agent ask machines to run. */
export function createNodeMachineJobs(host: JobsHost): MachineJobs {
  return new NodeMachineJobs(host);
}

class NodeMachineJobs implements MachineJobs {
  readonly #host: JobsHost;
  /**
   * Replaced only after a job was written, so it doesn't run ahead of the records.
   */
  readonly #jobs = new Map<string, MachineJob>();
  /** The ids of jobs, by those of their transfers and starts. */
  readonly #byOperation = new Map<string, string>();
  /** The ids of jobs that machines may still report about. */
  readonly #followed = new Set<string>();
  /** The latest preparation of each job. */
  readonly #records = new Map<string, PreparedJobRecord>();
  /**
   * An entry lasts until a commit finds the job no longer under way, or the machine is forgotten.
   * Without one, neither a transfer nor a start can be sent.
   */
  readonly #accepted = new Map<string, Acceptance>();
  /** How often each machine was stopped. */
  readonly #stops = new Map<string, number>();
  readonly #commits: Topic<MachineJob>;
  /**
   * Work that nobody awaits. It is kept here so that closing can wait for it.
   */
  readonly #work = new Set<Promise<unknown>>();
  readonly #lifetime = new AbortController();
  readonly #stopLooking: () => void;

  constructor(host: JobsHost) {
    this.#host = host;
    // A machine at rest reports nothing new, while the time in which its run had to show goes by.
    this.#stopLooking = every(LOOK_AGAIN_MILLISECONDS, () => this.observe());
    this.#commits = new Topic({ name: 'MachineJobs', onError: (e) => host.onError(e as Error) });
    // This fills the indexes too, so a notice about an operation from before a restart still finds
    // its job.
    for (const job of host.records.jobs()) this.#remember(job);
  }

  /**
   * Run this before other calls touch the jobs, since the first change is decided outside the
   * queue and then applied as it is. The second is judged on the job that the first one left. The
   * host must already know its machines: without an entry, #feeds answers false and a streamed run
   * isn't marked as interrupted.
   */
  async recover(): Promise<void> {
    for (const job of this.#jobs.values()) {
      const change = this.#afterRestart(job);
      if (change) await this.#change(job.jobId, () => change);
      await this.#change(job.jobId, (now) => this.#interruptionOf(now));
    }
  }

  #afterRestart(job: MachineJob): JobChange | undefined {
    const fail = (message: string): JobChange => ({
      state: 'failed',
      failure: { code: 'MACHINE_UNAVAILABLE', message },
    });
    if (job.state === 'preparing') return fail('Qiv was closed while the program was checked.');
    // Whoever accepted it may be gone by now, so it isn't started late.
    if (job.state === 'transferring') return fail('Qiv was closed while the program was sent.');
    const { startOperationId: start } = job;
    // An operation in the log may have reached the machine, so its job is advanced from the log. A
    // start that has no entry there was not sent, and can be failed with certainty.
    const wasSent = start !== undefined && this.#host.operations.get(start) !== undefined;
    if (job.state === 'starting' && !wasSent) {
      return fail('Qiv was closed before the program was started.');
    }
    return advanceJob(job, this.#host.operations.get);
  }

  /**
   * Prepares a program without making a job, so nothing is committed or recorded. Failures of the
   * preparation come back as a refusal. A caller that isn't current or a machine that isn't
   * connected makes it throw, because both are checked before the try.
   */
  async checkJob(
    { machineId, artifact, configuration }: Parameters<MachineJobs['checkJob']>[0],
    caller: Admitted,
  ): ReturnType<MachineJobs['checkJob']> {
    assertCurrent(caller);
    this.#requireEntry(machineId);
    try {
      const { signal } = caller;
      const asked = { machineId, artifact, configuration: ownConfiguration(configuration), signal };
      const checked = await prepareProgram(this.#host, asked);
      const { preparation } = checked;
      if (preparation.status === 'refused') {
        const { code, message } = preparation;
        return { status: 'refused', code, message };
      }
      const { status, program, checks } = preparation;
      return { status, program, checks, configuration: checked.configuration };
    } catch (error) {
      // A caller who gave up gets the abort itself, not a refusal that would read like the
      // machine's answer.
      caller.signal.throwIfAborted();
      return { status: 'refused', ...failureOf(error) };
    }
  }

  /**
   * The caller chooses the job id, which makes a request repeatable: the same id with an equal
   * machine, artifact and configuration returns the job as it stands now, whatever its state. The
   * configuration compared is the job's present one, which a person may have changed since the
   * first request. The program's name and the requester aren't compared.
   */
  requestJob(
    input: Parameters<MachineJobs['requestJob']>[0],
    caller: Admitted,
  ): Promise<MachineJob> {
    const { jobId, machineId, artifact, program } = input;
    return this.#inOrder(jobId, async () => {
      assertCurrent(caller);
      // Cloned in the same way as the stored value, so that like is compared with like.
      const configuration = ownConfiguration(input.configuration);
      const known = this.#jobs.get(jobId);
      if (known) {
        const isSame =
          known.machineId === machineId &&
          isEqual(known.artifact, artifact) &&
          isEqual(known.configuration, configuration);
        if (isSame) return known;
        throw new CodedError(
          'MACHINE_OPERATION_ID_CONFLICT',
          'This job id was already used for another program.',
        );
      }
      this.#requireEntry(machineId);
      const now = this.#host.now();
      // The last segment that isn't empty names the job: “parts/lid.gcode” and “parts/lid.gcode/”
      // both give “lid.gcode”, and “/” gives “program”. A name in the request wins, as it is
      // spread over this one.
      const name = artifact.path.split('/').findLast((segment) => segment !== '') ?? 'program';
      // Committed before the machine is asked, so that watchers see the job at once, and a restart
      // in the meantime finds it in 'preparing' and fails it.
      const job = await this.#commit({
        version: 1,
        jobId,
        machineId,
        artifact,
        configuration,
        requestedBy: this.#host.requesterOf(caller, input.requestedBy),
        state: 'preparing',
        createdAt: now,
        updatedAt: now,
        program: { name, facts: { process: 'other' }, ...program },
        checks: [],
      });
      // The queue is held until the preparation ends, so a decision about this job has to wait for
      // the result.
      return this.#commit({ ...job, ...(await this.#prepare(job, caller.signal)) });
    });
  }

  /** Has the machine look at the job's program, and keeps what it found for whoever decides. */
  async #prepare(job: MachineJob, signal: AbortSignal): Promise<JobChange> {
    // Failures are returned as a 'failed' change instead of being thrown, which leaves their
    // meaning to the caller: a new request commits them, while a changed configuration throws them
    // and keeps the job as it was.
    const { machineId, artifact, configuration } = job;
    try {
      const { preparation, configuration: settled } = await prepareProgram(this.#host, {
        machineId,
        artifact,
        configuration,
        signal,
      });
      if (preparation.status === 'refused') {
        const { code, message } = preparation;
        // If the file itself has changed or gone, that explains more than the driver's refusal, so
        // it takes its place.
        const failure = (await this.#changeOf(artifact, signal)) ?? { code, message };
        return { state: 'failed', failure };
      }
      // The record gets the settled configuration, with defaults filled in, while the job keeps
      // the one that was asked for. Preparing again therefore starts from the person's own values.
      const record = recordOfPreparation({
        entry: this.#requireEntry(machineId),
        physicalMachineId: this.#host.physicalId(machineId),
        artifact,
        preparation,
        configuration: settled,
        now: this.#host.now(),
      });
      // Written before the job is committed, so a stored job doesn't refer to a preparation that
      // was never stored.
      await this.#host.records.writePreparation(record);
      this.#records.set(job.jobId, record);
      const { program, checks } = preparation;
      // What the driver found goes over what the request said, and facts are merged one by one: a
      // process of 'other' from the request stays if the driver names none.
      return {
        state: 'awaiting-approval',
        program: {
          ...job.program,
          ...program,
          name: job.program.name, // drivers only know the file, and slicers may name all theirs alike
          facts: { ...job.program.facts, ...program.facts },
        },
        checks,
        prepared: record.prepared,
      };
    } catch (error) {
      const failure = (await this.#changeOf(artifact, signal)) ?? failureOf(error);
      return { state: 'failed', failure };
    }
  }

  /** Tells that a program was changed or deleted. Drivers only know that they couldn't read it. */
  async #changeOf(
    artifact: MachineArtifactReference,
    signal: AbortSignal,
  ): Promise<MachineJob['failure']> {
    try {
      // The read itself is the test. Its contents are dropped, and only a failure counts.
      await this.#host.readProgram(artifact, signal);
      return undefined;
    } catch (error) {
      // An aborted read says nothing about the file, so the caller falls back on the failure it
      // already has.
      return signal.aborted ? undefined : failureOf(error);
    }
  }

  /**
   * The state is checked inside the job's queue. Of two decisions that arrive together, the second
   * sees what the first one left, and is turned away unless the job still waits.
   */
  resolveJob(
    { jobId, resolution, resolvedBy }: Parameters<MachineJobs['resolveJob']>[0],
    caller: Admitted,
  ): Promise<MachineJob> {
    return this.#inOrder(jobId, async () => {
      assertCurrent(caller);
      const job = this.#require(jobId);
      const person = this.#host.requesterOf(caller, resolvedBy);
      if (person.kind !== 'user') throw personRequired('Only a person can decide this job.');
      if (job.state !== 'awaiting-approval') throw notAwaiting();
      if (resolution.decision === 'decline') {
        return this.#commit({ ...job, state: 'withdrawn', resolvedBy: person });
      }
      if (resolution.decision === 'change') return this.#reconfigure(job, resolution, caller);
      const accepted = await this.#accept(job, resolution, { caller, person });
      // Not awaited, because #carryOut enters this job's queue at its end and would wait for the
      // task that is running here. The person gets the job back while it is still on its way.
      this.#track(this.#carryOut(accepted));
      return accepted;
    });
  }

  /** Values that the machine refuses leave the job as it was. */
  async #reconfigure(
    job: MachineJob,
    { configuration }: ChangeDecision,
    { signal }: Admitted,
  ): Promise<MachineJob> {
    const asked = { ...job, configuration: ownConfiguration(configuration) };
    const prepared = await this.#prepare(asked, signal);
    // Thrown before the commit, so the person learns the reason while the job goes on waiting with
    // its old values.
    if (prepared.failure) throw new CodedError(prepared.failure.code, prepared.failure.message);
    return this.#commit({ ...asked, ...prepared });
  }

  /** Looks once more, since minutes may have passed: what starts is what the person saw, on the machine as it was. */
  async #accept(
    job: MachineJob,
    { preparedDigest, attestations, attended = false }: AcceptDecision,
    { caller, person }: { readonly caller: Admitted; readonly person: MachineRequester },
  ): Promise<MachineJob> {
    const { jobId, machineId, prepared } = job;
    // The digest ties the decision to one preparation. If the job was prepared again since the
    // person looked, the digests differ and they have to look again.
    if (!prepared || prepared.preparedDigest !== preparedDigest) throw changed(job);
    const entry = this.#requireEntry(machineId);
    // Nobody accepts what can't start: they only want to know whether it can by now.
    const wasBlocked = job.checks.some(isBlocked);
    // What the host already knows is asked first, which spares the machine from reading the
    // program in vain. Confirmations aren't demanded for a job that was blocked, since that case
    // ends in a throw below in any event.
    const refusal =
      this.#refusalOf(entry, job) ??
      (wasBlocked ? undefined : unconfirmed(entry, attestations, attended));
    if (refusal) throw new CodedError(refusal.code, refusal.message);

    // A stop during the second preparation has nothing to abort yet, as the acceptance is only
    // stored further down. The count reveals it: if it was 1 before the wait and is 2 after it,
    // the acceptance fails.
    const stops = this.#stops.get(machineId);
    const again = await this.#prepare(job, caller.signal);
    assertCurrent(caller); // a page that is gone can't see what comes of it
    if (this.#stops.get(machineId) !== stops) throw new CodedError(stopped.code, stopped.message);
    // The preparedDigest can't serve here, because it covers a new id and new times on each
    // preparation. The setup and configuration digests stay equal as long as their contents do.
    // Times are compared as text, so the host's clock must give the same UTC form as toISOString.
    const isSame =
      !wasBlocked &&
      prepared.expiresAt > this.#host.now() &&
      again.prepared?.setupDigest === prepared.setupDigest &&
      again.prepared.configurationDigest === prepared.configurationDigest;
    const blocked = again.checks?.find(isBlocked);
    if (!isSame || blocked) {
      // The new findings are committed before the throw, so that the next look shows the fresh
      // checks and digest. A job that was blocked comes through here even when nothing blocks it
      // any more, and then has to be accepted anew.
      const now = await this.#commit({ ...job, ...again });
      if (now.failure) throw new CodedError(now.failure.code, now.failure.message);
      throw blocked
        ? new CodedError('MACHINE_ACTION_PRECONDITION_FAILED', blocked.detail ?? blocked.label)
        : changed(job);
    }

    // The record is there: a preparation that failed has no digests, so it was turned away above,
    // and one that succeeded has just stored its record.
    const record = this.#records.get(jobId)!;
    const halt = new AbortController();
    // Stored before the commit, so that a stop can already abort it while the job is being
    // written. Both states below have to count as under way, or #commit would drop the acceptance
    // again.
    this.#accepted.set(jobId, { record, approvedBy: person, attended, halt });
    const isStored = this.#host.session(machineId)?.jobs;
    // The operation's id is written with the job before anything is sent. That is how a later
    // notice, or a restart, gets from the operation to the job and back.
    const begins: JobChange =
      isStored?.type === 'supported' && isStored.delivery === 'stored'
        ? { state: 'transferring', transferOperationId: randomUuid() }
        : { state: 'starting', startOperationId: randomUuid() };
    // The order of the spreads matters: the second preparation brings 'awaiting-approval' with it,
    // which the first step's state has to replace.
    return this.#commit({ ...job, ...again, ...begins, resolvedBy: person });
  }

  /** Why the machine can't take a program now. */
  #refusalOf(entry: MachineDirectoryEntry, job: MachineJob): MachineRefusal | undefined {
    // Asked when a person accepts and again just before sending, since the machine may have
    // changed in between. The first reason found is the one given, and undefined means that there
    // is none.
    const { name, snapshot, descriptor } = entry;
    const { capabilities } = descriptor;
    if (capabilities.jobs.type !== 'supported') {
      return { code: 'MACHINE_JOB_UNSUPPORTED', message: `${name} takes no programs.` };
    }
    const { run } = snapshot;
    if (isLiveRun(run)) {
      // Its job bears the name that people know, and the machine that of a file.
      const own = this.#ofMachine(job.machineId).find((one) => one.run?.runId === run.runId);
      const program = own?.program ?? run.program;
      const what = program ? `“${program.name}”` : 'a program';
      return { code: 'MACHINE_ACTION_RUN_ACTIVE', message: `${name} is running ${what}.` };
    }
    // The job itself is left out, because by the time it is sent it is under way and would stand
    // in its own way.
    const other = [...this.#jobs.values()].find(
      (one) => one.jobId !== job.jobId && one.machineId === job.machineId && isUnderWay(one),
    );
    if (other) {
      const message = `“${other.program.name}” is on its way to ${name}.`;
      return { code: 'MACHINE_ACTION_BUSY', message };
    }
    const now = Date.parse(this.#host.now());
    // Expired readings are dropped, so that the interlocks don't judge by old values. A reading
    // that ends at this very moment still counts, and one without an end doesn't expire.
    const components = snapshot.components.filter(
      ({ validUntil }) => validUntil === undefined || Date.parse(validUntil) >= now,
    );
    return interlockRefusal({ components }, capabilities, capabilities.jobs.safety.interlocks);
  }

  /** Sends what is accepted, then starts it. Its steps come back by `operationChanged` as well. */
  async #carryOut(job: MachineJob): Promise<void> {
    // Runs one step at a time. When a transfer has succeeded, #advance calls this again with the
    // job in 'starting'.
    const { jobId, state } = job;
    try {
      const receipt = await (state === 'transferring' ? this.#transfer(job) : this.#start(job));
      await this.#inOrder(jobId, () => this.#settle(jobId, receipt));
    } catch (error) {
      await this.#change(jobId, (now) => {
        // A notice may have moved the job on before this error got its turn in the queue. Then the
        // error no longer decides anything.
        if (!isUnderWay(now)) return undefined;
        const { startOperationId: start } = now;
        // A job that is still transferring has no start id, so it counts as not sent and fails.
        const wasSent = start !== undefined && this.#host.operations.get(start) !== undefined;
        if (!wasSent) return { state: 'failed', failure: failureOf(error) };
        // It may run, and only couldn't be written down.
        return advanceJob(now, this.#host.operations.get) ?? { state: 'unknown' };
      });
    }
  }

  /** A refusal before anything was sent is in no log. */
  async #settle(jobId: string, receipt: MachineOperationReceipt): Promise<void> {
    const job = this.#jobs.get(jobId);
    // When the operation is in the log, the log decides, and the receipt is merely the occasion to
    // read it. A rejected receipt without an entry is the only trace of the refusal, so it is
    // stored with the job.
    if (!job || this.#host.operations.get(receipt.operationId)) return this.#advance(jobId);
    if (receipt.status !== 'rejected' || !isUnderWay(job)) return;
    const { code, message } = receipt;
    const state = receipt.kind === 'start' ? 'rejected' : 'failed';
    await this.#commit({ ...job, state, receipt, failure: { code, message } });
  }

  /** Call it in the job's queue. */
  async #advance(jobId: string): Promise<void> {
    const job = this.#jobs.get(jobId);
    const change = job && advanceJob(job, this.#host.operations.get);
    if (!change) return;
    // The commit below takes the job out of 'transferring', so a second notice about the same
    // transfer doesn't lead to a second start.
    const isToStart = job.state === 'transferring' && change.state === 'starting';
    const next = await this.#commit({
      ...job,
      ...change,
      ...(isToStart && { startOperationId: randomUuid() }),
    });
    // Tracked rather than awaited, since this runs in the queue that #carryOut needs later. After
    // other changes the machine is looked at right away, as it may already show the run.
    if (isToStart) this.#track(this.#carryOut(next));
    else this.#observe(next);
  }

  #transfer(job: MachineJob): Promise<MachineOperationReceipt> {
    const { machineId, artifact, transferOperationId: operationId = '' } = job;
    const { record, halt } = this.#acceptanceOf(job);
    const { remoteName = '' } = record.prepared;
    const { signal } = halt;
    return this.#run(job, {
      kind: 'transfer',
      operationId,
      intent: { jobId: job.jobId, digest: artifact.digest, remoteName },
      // The session is looked up at the moment of sending, since the connection may have changed
      // while the operation waited.
      send: () => {
        const jobs = this.#host.session(machineId)?.jobs;
        return jobs?.type === 'supported' && jobs.delivery === 'stored'
          ? jobs.transfer({ operationId, artifact, remoteName, signal })
          : undefined;
      },
    });
  }

  #start(job: MachineJob): Promise<MachineOperationReceipt> {
    const { machineId, artifact, transferId, startOperationId: operationId = '' } = job;
    const { record, halt } = this.#acceptanceOf(job);
    const { configuration, providerData, prepared } = record;
    const { remoteName, preparedDigest } = prepared;
    const { capabilities } = this.#requireEntry(machineId).descriptor;
    // The fallback applies when the machine no longer supports jobs. As long as that holds,
    // #refusalOf turns the start away before it is sent.
    const start = capabilities.jobs.type === 'supported' ? capabilities.jobs.start : 'remote';
    // The whole operation, up to its receipt, runs inside whileStarting. A transfer doesn't.
    return this.#host.whileStarting(() =>
      this.#run(job, {
        kind: 'start',
        operationId,
        intent: { jobId: job.jobId, preparedDigest, start },
        send: () => {
          const jobs = this.#host.session(machineId)?.jobs;
          if (jobs?.type !== 'supported') return undefined;
          return jobs.start({
            operationId,
            artifact,
            submission: configuration,
            providerData,
            ...(remoteName !== undefined && { remoteName }),
            ...(transferId !== undefined && { transferId }),
            signal: halt.signal,
          });
        },
      }),
    );
  }

  /**
   * Both steps go through here, with the acceptance as their authority: the person who approved is
   * the actor, and the halt signal decides how long the approval holds.
   */
  #run(
    job: MachineJob,
    {
      send,
      ...operation
    }: {
      readonly kind: 'transfer' | 'start';
      readonly operationId: string;
      readonly intent: JsonValue;
      /** Returns undefined when the machine is gone. */
      readonly send: () => Promise<MachineReceipt> | undefined;
    },
  ): Promise<MachineOperationReceipt> {
    const { machineId, requestedBy } = job;
    const { approvedBy, attended, halt } = this.#acceptanceOf(job);
    const { signal } = halt;
    const actor = { kind: 'user', id: approvedBy.id } as const;
    return this.#host.operations.run({
      ...operation,
      machineId,
      requestedBy,
      approvedBy,
      ...(attended && { attended }),
      // It was accepted, so it goes on when the window is closed.
      caller: {
        signal,
        admission: { signal, actor, assertCurrent: () => signal.throwIfAborted() },
      },
      // Everything is checked anew, because time may have passed since the acceptance. A stop
      // comes first, so that it is given as the reason even when the machine is gone as well.
      admit: () => {
        if (signal.aborted) return stopped;
        const entry = this.#host.entry(machineId);
        if (!entry || entry.freshness === 'stale') return notConnected;
        return (
          this.#refusalOf(entry, job) ?? {
            onAccepted: 'accepted',
            send: async () => {
              // A stop can come between admission and sending. Without this last look, the program
              // could still start after it.
              const reply = signal.aborted ? undefined : send();
              // A driver that is told to stop still answers; one that hangs mustn't keep the host open.
              if (reply) return untilAborted(reply, this.#lifetime.signal);
              // Nothing was sent, so a rejected receipt is made here, and callers get the same
              // kind of result either way.
              const why = signal.aborted ? stopped : notConnected;
              return { status: 'rejected', ...why, observedAt: this.#host.now() };
            },
          }
        );
      },
    });
  }

  /**
   * A missing acceptance means that the job's way has ended or its machine was forgotten. The
   * throw keeps such a job from being sent.
   */
  #acceptanceOf({ jobId }: MachineJob): Acceptance {
    const accepted = this.#accepted.get(jobId);
    if (!accepted) throw new CodedError(stopped.code, stopped.message);
    return accepted;
  }

  /**
   * Works only while a job waits, for approval or for its start. An agent can take back just what
   * it asked for itself, which is judged by comparing the whole requester.
   */
  withdrawJob(
    { jobId, resolvedBy }: Parameters<MachineJobs['withdrawJob']>[0],
    caller: Admitted,
  ): Promise<MachineJob> {
    return this.#inOrder(jobId, async () => {
      assertCurrent(caller);
      const job = this.#require(jobId);
      if (job.state !== 'awaiting-approval' && job.state !== 'awaiting-start') throw notAwaiting();
      const asker = this.#host.requesterOf(caller, resolvedBy);
      if (asker.kind === 'agent' && !isEqual(asker, job.requestedBy)) {
        throw personRequired('Only a person can withdraw this job.');
      }
      return this.#commit({ ...job, state: 'withdrawn', resolvedBy: asker });
    });
  }

  async listJobs(input: Parameters<MachineJobs['listJobs']>[0]): Promise<readonly MachineJob[]> {
    return this.#newest(input);
  }

  watchJobs(
    input: Parameters<MachineJobs['watchJobs']>[0],
    { signal }: Admitted,
  ): AsyncIterable<MachineJob> {
    return watchJobs({
      current: () => this.#newest(input),
      commits: this.#commits,
      matches: (job) => isAsked(job, input),
      signal,
    });
  }

  /**
   * Filtered before it is cut, so the limit counts matching jobs only, and a list that is too long
   * loses its oldest. Creation times are compared as text, which needs one fixed format.
   */
  #newest(input: Parameters<MachineJobs['listJobs']>[0]): MachineJob[] {
    return [...this.#jobs.values()]
      .filter((job) => isAsked(job, input))
      .toSorted((first, second) => (first.createdAt < second.createdAt ? 1 : -1))
      .slice(0, MAX_LISTED);
  }

  /**
   * An operation that belongs to no job is ignored. The notice only says which job to look at:
   * what changed is read from the log when the job's turn comes.
   */
  operationChanged({ planned }: MachineOperation): void {
    const jobId = this.#byOperation.get(planned.operationId);
    if (jobId !== undefined) this.#track(this.#inOrder(jobId, () => this.#advance(jobId)));
  }

  observe(): void {
    // The job is there, since #remember and forget change both collections together.
    for (const jobId of this.#followed) this.#observe(this.#jobs.get(jobId)!);
  }

  /**
   * The question is asked twice: first outside the queue, so that a quiet machine causes no work,
   * and then inside it, because the job may have changed by its turn. An entry with any freshness
   * mark is passed over, while #requireEntry turns away only a stale one.
   */
  #observe(job: MachineJob): void {
    const entry = this.#host.entry(job.machineId);
    if (!entry || entry.freshness) return;
    const changeOf = (now: MachineJob) =>
      observeJobRun(now, entry) ?? endForgottenRun(now, entry, this.#host.now());
    if (changeOf(job)) this.#track(this.#change(job.jobId, changeOf));
  }

  /** A stop is about to be sent: what was accepted before it must not start after it. */
  stopping(machineId: string): void {
    // Counted even when nothing is accepted, for the sake of an acceptance that is still
    // preparing.
    this.#stops.set(machineId, (this.#stops.get(machineId) ?? 0) + 1);
    for (const [jobId, { halt }] of this.#accepted) {
      const job = this.#jobs.get(jobId);
      if (job?.machineId !== machineId) continue;
      halt.abort(new CodedError(stopped.code, stopped.message));
      if (job.state !== 'transferring') continue; // the answer to its start tells what became of it
      // The state is asked again in the queue, since the transfer may have ended in the meantime.
      // Its job is then left to the halted start.
      this.#track(
        this.#change(jobId, ({ state }) =>
          state === 'transferring' ? { state: 'failed', failure: stopped } : undefined,
        ),
      );
    }
  }

  /**
   * Each change is decided again in the job's queue, so a run that has ended by then keeps its own
   * outcome.
   */
  interrupt(machineId: string): void {
    for (const job of this.#ofMachine(machineId).filter((one) => this.#interruptionOf(one))) {
      this.#track(this.#change(job.jobId, (now) => this.#interruptionOf(now)));
    }
  }

  /** What it means for a job that nobody feeds its program any more. */
  #interruptionOf(job: MachineJob): JobChange | undefined {
    if (!isRunning(job) || !this.#feeds(job.machineId)) return undefined;
    // Only the run is closed. The job's state stays as it was.
    return { run: { ...job.run!, outcome: 'interrupted', endedAt: this.#host.now() } };
  }

  /** Whether the machine has its programs fed while they run. */
  #feeds(machineId: string): boolean {
    const jobs = this.#host.entry(machineId)?.descriptor.capabilities.jobs;
    return jobs?.type === 'supported' && jobs.delivery === 'streamed';
  }

  isBusy(machineId: string): boolean {
    return this.#ofMachine(machineId).some(isUnderWay) || this.isStreaming(machineId);
  }

  /**
   * Tells whether this host still has data to send. A stored program counts during its transfer
   * but not while it runs; a streamed one counts throughout its run.
   */
  isStreaming(machineId: string): boolean {
    const isFed = this.#feeds(machineId);
    return this.#ofMachine(machineId).some(
      (job) => job.state === 'transferring' || (isFed && isRunning(job)),
    );
  }

  /**
   * Clears memory only and deletes no written job. Whatever comes later finds no job: #change and
   * #advance do nothing, and #require throws.
   */
  forget(machineId: string): void {
    for (const { jobId } of this.#ofMachine(machineId)) {
      this.#jobs.delete(jobId);
      this.#followed.delete(jobId);
      this.#records.delete(jobId);
      this.#accepted.delete(jobId);
    }
  }

  /**
   * The order matters: the timer ends first so that it adds no more work, then waiting replies and
   * accepted jobs are aborted, and the topic goes last, because work that is winding down may
   * still commit and emit.
   */
  async close(): Promise<void> {
    const closed = new Error('NODE_MACHINE_HOST_CLOSED');
    this.#stopLooking();
    this.#lifetime.abort(closed);
    for (const { halt } of this.#accepted.values()) halt.abort(closed);
    // It takes a loop, since work can add more work while it settles, as #advance does with
    // #carryOut.
    while (this.#work.size > 0) await Promise.allSettled(this.#work);
    this.#commits.dispose();
  }

  #ofMachine(machineId: string): MachineJob[] {
    return [...this.#jobs.values()].filter((job) => job.machineId === machineId);
  }

  /**
   * A task must not await another one in the same job's queue, or it would wait for itself.
   * Follow-up work is therefore handed to #track.
   */
  #inOrder<Result>(jobId: string, task: () => Promise<Result>): Promise<Result> {
    return this.#host.queue(`job:${jobId}`, task);
  }

  /**
   * The decision sees the job as it is when its turn comes, not as the caller saw it. If it
   * returns undefined, nothing is written or emitted.
   */
  #change(jobId: string, decide: (job: MachineJob) => JobChange | undefined): Promise<void> {
    return this.#inOrder(jobId, async () => {
      const job = this.#jobs.get(jobId);
      const change = job && decide(job);
      if (change) await this.#commit({ ...job, ...change });
    });
  }

  /** Writes a job down and tells it. Call it in the job's queue. */
  async #commit(changed: MachineJob): Promise<MachineJob> {
    const job = { ...changed, updatedAt: this.#host.now() };
    // Writing comes first: if it fails, memory and watchers keep the previous state and the caller
    // gets the error.
    await this.#host.records.writeJob(job);
    this.#remember(job);
    if (!isUnderWay(job)) this.#accepted.delete(job.jobId);
    this.#commits.emit(job);
    return job;
  }

  #remember(job: MachineJob): void {
    const { jobId, transferOperationId, startOperationId } = job;
    this.#jobs.set(jobId, job);
    // Ids are only added here, so a late notice about a transfer still finds its job after the
    // start has begun.
    for (const id of [transferOperationId, startOperationId]) {
      if (id !== undefined) this.#byOperation.set(id, jobId);
    }
    if (isFollowed(job)) this.#followed.add(jobId);
    else this.#followed.delete(jobId);
  }

  /**
   * The error is caught before the promise is stored, so close can wait without handling failures.
   * Once the host is closing they are no longer reported, as its own aborts cause many of them.
   */
  #track(work: Promise<unknown>): void {
    const settled = work.catch((error: unknown) => {
      if (!this.#lifetime.signal.aborted) this.#host.onError(error as Error);
    });
    this.#work.add(settled);
    void settled.finally(() => this.#work.delete(settled));
  }

  #require(jobId: string): MachineJob {
    const job = this.#jobs.get(jobId);
    if (job) return job;
    throw new CodedError('MACHINE_JOB_UNKNOWN', 'There is no such job.');
  }

  /**
   * A known entry isn't enough: it must not be stale, and a session must be open.
   */
  #requireEntry(machineId: string): MachineDirectoryEntry {
    const entry = this.#host.entry(machineId);
    if (entry && entry.freshness !== 'stale' && this.#host.session(machineId)) return entry;
    throw new CodedError(notConnected.code, notConnected.message);
  }
}

/**
 * These are plain values because they serve in two ways: returned as refusals, and thrown as
 * errors.
 */
const notConnected = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'This machine is not connected.',
} as const;
const stopped = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'The machine was stopped before the program started.',
} as const;
const personRequired = (message: string) =>
  new CodedError('MACHINE_ACTION_PERSON_REQUIRED', message);
const notAwaiting = () =>
  new CodedError('MACHINE_JOB_NOT_AWAITING', 'This job doesn’t wait for anybody any more.');
const changed = ({ program }: MachineJob) =>
  new CodedError(
    'MACHINE_JOB_CHANGED',
    `“${program.name}” was checked again, since time has passed or the machine has changed. Look at it, then accept it.`,
  );

const isBlocked = ({ state }: MachineCheck) => state === 'blocked';

/**
 * A filter that is left out matches every job. If both are given, both have to match.
 */
const isAsked = (
  job: MachineJob,
  { machineId, projectId }: Parameters<MachineJobs['listJobs']>[0],
) =>
  (machineId === undefined || job.machineId === machineId) &&
  (projectId === undefined || job.artifact.projectId === projectId);

/** What the person left out that only they can tell. */
function unconfirmed(
  { descriptor }: MachineDirectoryEntry,
  attestations: readonly string[],
  attended: boolean,
): MachineRefusal | undefined {
  const { jobs } = descriptor.capabilities;
  if (jobs.type !== 'supported') return undefined;
  // Asks for one confirmation at a time, in the machine's order. If it wants “bed” and “door” and
  // only “bed” was given, the refusal names the label of “door”. Attendance is asked for after
  // these.
  const missing = jobs.attestations.find(({ id }) => !attestations.includes(id));
  const code = 'MACHINE_ACTION_PERSON_REQUIRED';
  if (missing) return { code, message: `Confirm first: ${missing.label}.` };
  if (!jobs.safety.attended || attended) return undefined;
  return { code, message: 'Somebody has to stand at the machine for this.' };
}
