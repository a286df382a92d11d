/*
 * Turns requests from people and agents into commands to connected machines. Actions and holds go
 * through the runner, which journals them before anything is sent, whereas a stop goes to the
 * session first and is journaled afterwards. Both kinds of control pass one admission, run in the
 * machine's queue, which ends by taking an approval if the verdict asks for one. Stops raise a
 * counter in the runner, and by comparing it waiting commands and freshly begun holds find out
 * that they were overtaken. Tasks that write under an operation's id share a queue key made of
 * that id, so they don't interleave.
 */
import { CodedError, randomUuid, recordDigestOf } from '@zorlen/core';
import {
  checkMachineAction,
  type MachineCalls,
  type MachineDefinition,
  type MachineDirectoryEntry,
  type MachineOperationReceipt,
  type MachineReceipt,
  type MachineRefusal,
  type MachineRequester,
  type MachineSession,
} from '@zorlen/runtime/machines';
import type { Admitted } from '../admission/authority.ts';
import type { MachineDirectory } from '../directory/directory.ts';
import { MachineError } from '../machine-error.ts';
import type { PlannedEvent } from '../store/journal-events.ts';
import type { MachineStore } from '../store/store.ts';
import { Approvals } from './approvals.ts';
import type { BoundMachine } from './bound-machine.ts';
import { Holds } from './holds.ts';
import { canBecome, operationRecord, type MachineOperation } from './operation.ts';
import {
  assertCurrent,
  lostReply,
  OperationRunner,
  refusedReceipt,
  replyWithin,
  type AdmittedOperation,
  type OperationRunnerOptions,
  type RunOperation,
} from './run.ts';
import { Settling } from './settling.ts';

export interface MachineOperationsOptions extends OperationRunnerOptions {
  readonly machines: () => Iterable<BoundMachine>;
  readonly directory: MachineDirectory;
  readonly store: Pick<MachineStore, 'writeMachine'>;
  readonly definitionOf: (machine: BoundMachine) => Promise<MachineDefinition>;
  /** Called before a stop is sent. */
  readonly onStop: (machineId: string) => void;
  readonly isClosed: () => boolean;
  /**
   * In this class only the admission of a hold asks this; actions and stops go ahead regardless.
   */
  readonly isQuiescing: () => boolean;
  readonly whileStarting: <Result>(start: () => Promise<Result>) => Promise<Result>;
}

type Input<Name extends keyof MachineCalls> = MachineCalls[Name]['input'];
type Result<Name extends keyof MachineCalls> = Promise<MachineCalls[Name]['result']>;

/**
 * When this runs out the stop gets an 'unknown' receipt, as it may still have arrived, and its
 * journal state becomes 'confirming'.
 */
const STOP_MILLISECONDS = 30_000;
const MAX_ACCEPTED_STOPS = 256;
/** What a machine's answer to a stop leads to. */
const stopStates = { accepted: 'accepted', rejected: 'rejected', unknown: 'confirming' } as const;

/** Everything that people and the agent send to machines, but for programs. */
export class MachineOperations {
  readonly #options: MachineOperationsOptions;
  /**
   * Written by approveAction and taken by #admitControl, both with the machine, the operation id
   * and the intent.
   */
  readonly #approvals = new Approvals();
  /** Known from the moment they are answered: the log has them later, or never when it is damaged. */
  readonly #acceptedStops = new Map<string, MachineOperationReceipt>();
  readonly runner: OperationRunner;
  readonly settling: Settling;
  readonly holds: Holds;

  constructor(options: MachineOperationsOptions) {
    this.#options = options;
    this.runner = new OperationRunner(options);
    this.settling = new Settling(options);
    this.holds = new Holds(options);
  }

  applyAction(input: Input<'applyAction'>, caller: Admitted): Promise<MachineOperationReceipt> {
    const { machineId, operationId, componentId, action, version, expectedRunId } = input;
    const { parameters } = input;
    const requestedBy = requesterOf(caller, input.requestedBy);
    // An agent's claim to be attended is dropped: kind 'agent' with attended true gives false
    // here.
    const attended = requestedBy.kind === 'user' && input.attended === true;
    // The runner digests this, so the same operation id with, say, other parameters is refused as
    // a conflict instead of being sent.
    const intent = { componentId, action, version, expectedRunId, parameters };
    return this.runner.run({
      machineId,
      operationId,
      intent,
      requestedBy,
      caller,
      kind: 'action',
      ...(attended && { attended }),
      admit: async () => {
        const admitted = await this.#admitControl(input, { kind: 'action', requestedBy, attended });
        // A refusal is told from an admitted control by its `code` alone, so AdmittedControl must
        // never get a field of that name.
        if ('code' in admitted) return admitted;
        const { machine, label, confirms, approval } = admitted;
        // Admission awaited the definition and the validation, and the connection may have gone
        // meanwhile, hence the optional access.
        const actions = machine.connected?.session.actions;
        if (actions?.type !== 'supported') {
          return {
            code: 'MACHINE_ACTION_UNSUPPORTED',
            message: 'This machine cannot apply actions.',
          };
        }
        // With `confirms` set to 'observation' the machine's acceptance is not the end: the
        // operation stays 'confirming'. An 'acknowledgement' makes it 'accepted' at once.
        return {
          action: { componentId, id: action, label },
          ...(approval && { approvedBy: approval.approvedBy }),
          onAccepted: confirms === 'observation' ? 'confirming' : 'accepted',
          send: () => {
            // Consumed only when the command really goes out. If a stop overtakes it or the
            // journal can't be written, this line is never reached.
            approval?.consume();
            // The driver learns the requester's kind but not the id. It gets the caller's own
            // signal, so unlike a stop an action can be called off by whoever asked.
            return actions.apply({
              operationId,
              componentId,
              action,
              version,
              expectedRunId,
              parameters,
              requestedBy: { kind: requestedBy.kind },
              signal: caller.signal,
            });
          },
        } satisfies AdmittedOperation;
      },
    });
  }

  /**
   * Records a decision about an operation and sends nothing itself. The approval takes effect when
   * applyAction is called with the same machine, operation id and intent, and #admitControl takes
   * it.
   */
  async approveAction(input: Input<'approveAction'>, caller: Admitted): Result<'approveAction'> {
    assertCurrent(caller);
    const { machineId, operationId, decision, intent } = input;
    const approvedBy = requesterOf(caller, input.approvedBy);
    const refuse = ({ code, message }: MachineRefusal) =>
      ({ status: 'refused', code, message }) as const;
    if (approvedBy.kind !== 'user') {
      return refuse(personRequired('Only a person can approve a machine action.'));
    }
    // Only an approval needs a connected machine and a valid control; a denial is recorded even
    // when the machine is away.
    if (decision === 'approve') {
      const entry = this.#currentEntry(machineId);
      if (!entry) return refuse(notConnected);
      const { componentId, action, expectedRunId } = intent;
      // Asks as an unattended agent, since that is whose action the approval is for. Any verdict
      // but 'unavailable' passes.
      const verdict = checkMachineAction({
        entry,
        componentId,
        action,
        expectedRunId,
        now: this.#now(),
        caller: 'agent',
        attended: false,
      });
      if (verdict.status === 'unavailable') return refuse(verdict);
    }
    const request = { machineId, operationId, intent };
    // The lifetime is in milliseconds and counts from now: 60000 decided at 12:00:00Z expires at
    // 12:01:00.000Z. A denial ignores it.
    const lifetime = this.#approvals.decide(request, { decision, approvedBy });
    if (decision === 'deny') return { status: 'denied', operationId };
    const expiresAt = new Date(this.#now() + lifetime).toISOString();
    return { status: 'approved', operationId, expiresAt };
  }

  /** Sends the stop before anything else is done, whatever state the machine's log is in. */
  async stop(input: Input<'stop'>, caller: Admitted): Result<'stop'> {
    assertCurrent(caller);
    const start = performance.now();
    const { machineId, operationId: asked = randomUuid() } = input;
    const machine = this.#options.machine(machineId);
    const known = machine?.journal.get(asked);
    // Memory is asked before the journal, because the journal is written only after the answer is
    // given. An accepted stop returns here without being sent again, while one that was rejected
    // or unanswered is sent once more.
    const accepted = this.#acceptedStops.get(keyOf(machineId, asked)) ?? acceptedStopOf(known);
    if (accepted) return accepted;
    // Must run before the first await. An operation of this machine that is still being journaled
    // then finds the count changed, say from 0 to 1, and is called off. It also counts when no
    // session exists.
    this.runner.stopping(machineId);
    this.#options.onStop(machineId);
    // An id that the journal already knows keeps its own record, so the new attempt gets a fresh
    // id, and the receipt bears that one.
    const operationId = known ? randomUuid() : asked;
    const requestedBy = requesterOf(caller, input.requestedBy);
    const { now, onOperation } = this.#options;
    const session = machine?.connected?.session;
    let receipt: MachineOperationReceipt;
    if (machine && session) {
      const planned = plannedStop(machine, { operationId, requestedBy, plannedAt: now() });
      // Neither call throws for a driver that fails, hangs or answers nonsense: each turns that
      // into an 'unknown' receipt, so the holds below are still ended.
      receipt = this.runner.receiptOf({ planned }, await this.#sendStop(session, operationId));
      if (receipt.status === 'accepted') this.#remember(receipt);
      // Not awaited, so that a slow disk doesn't delay the answer. Failures are caught inside and
      // go to onError.
      void this.#journalStop(machine, planned, receipt);
    } else {
      // Nothing was sent, so this is neither remembered nor journaled.
      receipt = refusedReceipt({ machineId, operationId, kind: 'stop' }, nothingToStop, now());
    }
    // The receipt of a machine without a session says 'rejected', but the statistics count it as
    // 'refused', as they do for other operations that were never sent.
    onOperation?.({
      provider: machine?.record.providerId ?? 'unknown',
      kind: 'stop',
      status: session ? receipt.status : 'refused',
      ...(receipt.status === 'rejected' && { code: receipt.code }),
      requester: requestedBy.kind === 'user' ? 'person' : 'agent',
      milliseconds: performance.now() - start,
    });
    // Comes after the stop itself, so that ending holds can't delay it, and happens even when the
    // machine has no session.
    await this.holds.endAll(machineId);
    return receipt;
  }

  async #sendStop(session: MachineSession, operationId: string): Promise<MachineReceipt> {
    const { now, onError } = this.#options;
    const { signal } = new AbortController(); // a page that closes must not call a stop off
    try {
      return await replyWithin(STOP_MILLISECONDS, session.stop({ operationId, signal }));
    } catch (error) {
      // A timeout ends up here like a thrown error. Neither tells whether the stop arrived, so the
      // answer is 'unknown' and not 'rejected'.
      onError(error as Error);
      return { status: 'unknown', reason: lostReply, observedAt: now() };
    }
  }

  #remember(receipt: MachineOperationReceipt): void {
    const { machineId, operationId } = receipt;
    this.#acceptedStops.set(keyOf(machineId, operationId), receipt);
    if (this.#acceptedStops.size <= MAX_ACCEPTED_STOPS) return;
    // A Map keeps insertion order, so its first key is the oldest. The 257th entry pushes out the
    // first; a repeat of that stop then depends on the journal.
    const [oldest] = this.#acceptedStops.keys();
    this.#acceptedStops.delete(oldest!);
  }

  async #journalStop(
    { journal }: BoundMachine,
    planned: PlannedEvent,
    receipt: MachineOperationReceipt,
  ): Promise<void> {
    // A damaged journal takes no records, so in that case only #acceptedStops knows of the stop.
    if (!journal.isUsable) return;
    const { queue, onError } = this.#options;
    const { operationId, plannedAt } = planned;
    const state = stopStates[receipt.status];
    const result = { state, receipt, source: 'attempt' } as const;
    try {
      // Uses the key that the runner and reconcileOperation use for this id, so nothing else
      // writes under it between the lookup and the record. The lookup is made anew because the id
      // may have been taken while the stop was under way.
      await queue(`operation:${operationId}`, async () => {
        // Whoever got no answer has repeated the stop, or something else was sent under its id.
        const known = journal.get(operationId);
        // The record keeps the time taken before sending, although it is written after the answer.
        if (!known) {
          await journal.record(await journal.begin(planned, plannedAt), result);
        } else if (known.planned.kind !== 'stop') {
          // The id belongs to another kind of operation, whose record must stay as it is. The plan
          // and the journaled receipt both move to the same fresh id, so they still match each
          // other.
          const own = { operationId: randomUuid() };
          const operation = await journal.begin({ ...planned, ...own }, plannedAt);
          await journal.record(operation, { ...result, receipt: { ...receipt, ...own } });
        } else if (canBecome(known, state)) {
          // Another attempt may have brought this stop to a state that the new one can't follow,
          // and then nothing is written.
          await journal.record(known, result);
        }
      });
    } catch (error) {
      onError(error as Error);
    }
  }

  /**
   * Does by hand what the runner's `run` does in one go, because a hold lasts: `begin` journals
   * it, the driver starts it, and its result is written only when it ends. The call itself returns
   * as soon as the control is held.
   */
  async beginHold(input: Input<'beginHold'>, caller: Admitted): Result<'beginHold'> {
    const { machineId, operationId, componentId, hold, version, parameters } = input;
    const requestedBy = requesterOf(caller, input.requestedBy);
    const attended = requestedBy.kind === 'user' && input.attended === true;
    const { queue, isQuiescing, whileStarting } = this.#options;
    // Carries lease and bound out of `admit`, since the runner hands back only an
    // AdmittedOperation.
    let control: AdmittedControl | undefined;
    const request: RunOperation = {
      machineId,
      operationId,
      requestedBy,
      caller,
      kind: 'hold',
      intent: { componentId, hold, version, parameters },
      ...(attended && { attended }),
      admit: async () => {
        // Asked in the machine's queue, just before the hold would be journaled, so that a hold
        // which waited through the start of quitting is refused too.
        if (isQuiescing()) return quitting;
        // Fits a hold to the shape that the shared admission takes. The null run is never checked,
        // because the verdict is given expectedRunId for actions only.
        const asked = { ...input, action: hold, expectedRunId: null };
        const admitted = await this.#admitControl(asked, { kind: 'hold', requestedBy, attended });
        if ('code' in admitted) return admitted;
        control = admitted;
        return {
          action: { componentId, id: hold, label: admitted.label },
          onAccepted: 'accepted',
          // The runner's `begin` never sends, and this method starts the hold through the session
          // instead. If anything did call this, it would fail loudly.
          send: () => Promise.reject(new MachineError('MACHINE_HOLD_NOT_SENT')),
        };
      },
    };
    return queue(`operation:${operationId}`, async () => {
      const start = performance.now();
      // Read before the first await, so that a stop during the admission, the journaling or the
      // start shows as a difference at the end.
      const stops = this.runner.stopsOf(machineId);
      const begun = await this.runner.begin(request);
      // Only a receipt has a `status`. It means that no hold was started: the request was refused,
      // or its answer was already known.
      if ('status' in begun) {
        const receipt = this.runner.report(request, begun, { start, refused: true });
        return { status: 'ended', receipt };
      }
      const { session } = begun.machine.connected!;
      // `control` is set by now, because the runner hands back a begun operation only after
      // `admit` has stored it.
      const { lease = 0, bound = 0 } = control!;
      // Each way in which a begun hold ends goes through this, so it is journaled first and then
      // reported. The reported time runs from the request to the end of the hold.
      const end = async (reply: MachineReceipt) => {
        const receipt = await this.runner.finish(begun, reply);
        return this.runner.report(request, receipt, { start });
      };
      try {
        if (session.holds.type !== 'supported') throw new MachineError('MACHINE_HOLD_UNSUPPORTED');
        const { signal } = new AbortController(); // it ends by its lease, not with this call
        const admittedHold = { operationId, componentId, hold, parameters, bound, signal };
        const { begin } = session.holds;
        // The lease also limits how long the driver may take to begin: with a lease of 500 it has
        // 500 milliseconds, after which the receipt is 'unknown'.
        const running = await whileStarting(() => replyWithin(lease, begin(admittedHold)));
        // The driver answers with a `code` when it declines; otherwise it hands back the running
        // hold.
        if ('code' in running) {
          const { now } = this.#options;
          const receipt = await end({ status: 'rejected', ...running, observedAt: now() });
          return { status: 'ended', receipt };
        }
        // The hold goes by its operation's id, and renewHold and endHold expect that same id.
        const holdId = operationId;
        const { actor } = caller.admission;
        const { signal: page } = caller.admission;
        // From here on the result is written through `settle` when the hold ends. The actor is
        // kept because only that actor may end it through endHold.
        this.holds.add({ holdId, machineId, actor, running, lease, page, settle: end });
        // Whoever asked may have let go meanwhile, or the machine was stopped, and nobody would end it.
        const isWanted = !caller.signal.aborted && this.runner.stopsOf(machineId) === stops;
        if (isWanted) return { status: 'held', holdId, lease };
        return { status: 'ended', receipt: (await this.holds.end(holdId))! };
      } catch (error) {
        // The control may have begun although no proper answer came, so the runner files this as
        // 'confirming' and not as rejected.
        const { onError, now } = this.#options;
        onError(error as Error);
        const receipt = await end({ status: 'unknown', reason: lostReply, observedAt: now() });
        return { status: 'ended', receipt };
      }
    });
  }

  async renewHold({ holdId }: Input<'renewHold'>, caller: Admitted): Result<'renewHold'> {
    assertCurrent(caller);
    return { status: await this.holds.renew(holdId, caller.admission.actor) };
  }

  async endHold({ holdId }: Input<'endHold'>, caller: Admitted): Result<'endHold'> {
    // Only ownership is checked and not whether the admission is still current, so letting go
    // isn't refused for an admission that has lapsed. Null means that this actor holds nothing
    // under the id, or that no receipt came of it.
    if (!this.holds.isHeldBy(holdId, caller.admission.actor)) return null;
    return (await this.holds.end(holdId)) ?? null;
  }

  reconcileOperation(
    { machineId, operationId }: Input<'reconcileOperation'>,
    caller: Admitted,
  ): Result<'reconcileOperation'> {
    // Shares the key under which the operation is sent, so it can't settle one whose reply is
    // still awaited.
    return this.#options.queue(`operation:${operationId}`, async () => {
      // Checked once the task's turn comes, since the caller may have gone while it waited.
      assertCurrent(caller);
      const machine = this.#options.machine(machineId);
      // A damaged log is told apart from an unknown operation by throwing here first. A machine
      // that isn't bound skips this and ends as unknown below.
      machine?.journal.assertUsable();
      const operation = machine?.journal.get(operationId);
      if (!machine || !operation) throw new MachineError('MACHINE_OPERATION_UNKNOWN');
      await this.settling.settle(machine, operation, true);
      return operationRecord(operation);
    });
  }

  setTesting(input: Input<'setTesting'>, caller: Admitted): Result<'setTesting'> {
    const { machineId, enabled } = input;
    // Admission runs under the same key, so the setting can't change between the check of a
    // command and its journaling.
    return this.#options.queue(`machine:${machineId}`, async () => {
      assertCurrent(caller);
      if (caller.admission.actor.kind !== 'user') {
        const { code, message } = personRequired(
          'Only a person can let untested controls be tried.',
        );
        throw new CodedError(code, message);
      }
      const { directory, store } = this.#options;
      const machine = this.#options.machine(machineId);
      if (!machine) throw new MachineError('MACHINE_DIRECTORY_UNKNOWN_MACHINE');
      // Taken out so that switching off removes the field instead of storing false: enabled gives
      // `testing: true`, disabled gives no such key.
      const { testing: _testing, ...record } = machine.record;
      // Written to the store first. If that throws, neither the record in memory nor the directory
      // has changed.
      machine.record = await store.writeMachine({ ...record, ...(enabled && { testing: true }) });
      directory.update({ machineId, testing: enabled });
      const entry = directory.entry(machineId);
      if (!entry) throw new MachineError('MACHINE_DIRECTORY_UNKNOWN_MACHINE');
      return entry;
    });
  }

  /**
   * Goes from the connection to the verdict, the declared version, the parameters and last the
   * approval. The order matters: an approval is taken only once everything else has passed.
   */
  async #admitControl(
    control: {
      readonly machineId: string;
      readonly operationId: string;
      readonly componentId: string;
      readonly action: string;
      readonly version: number;
      readonly expectedRunId: string | null;
      readonly parameters: Input<'applyAction'>['parameters'];
    },
    caller: {
      readonly kind: 'action' | 'hold';
      readonly requestedBy: MachineRequester;
      readonly attended: boolean;
    },
  ): Promise<MachineRefusal | AdmittedControl> {
    const { machineId, operationId, componentId, action, version, expectedRunId } = control;
    const { parameters } = control;
    const { kind, requestedBy, attended } = caller;
    const machine = this.#options.machine(machineId);
    const entry = this.#currentEntry(machineId);
    if (!machine?.connected || !entry) return notConnected;
    // Has three outcomes: 'unavailable' refuses, 'available' goes on without approval, and
    // anything else needs one.
    const verdict = checkMachineAction({
      entry,
      componentId,
      action,
      kind,
      attended,
      now: this.#now(),
      ...(kind === 'action' && { expectedRunId }),
      caller: requestedBy.kind === 'user' ? 'person' : 'agent',
    });
    if (verdict.status === 'unavailable') return { code: verdict.code, message: verdict.message };

    // The directory's descriptor supplies label, version and limits, while the definition's
    // manifest supplies the schema. The control must be found in both.
    const { actions, holds } = entry.descriptor.capabilities;
    const isIt = (one: { readonly componentId: string; readonly id: string }) =>
      one.componentId === componentId && one.id === action;
    const hold = kind === 'hold' ? holds.find(isIt) : undefined;
    // The assertion relies on checkMachineAction having refused a control that the descriptor
    // doesn't list.
    const declared = hold ?? actions.find(isIt)!;
    const { manifest } = await this.#options.definitionOf(machine);
    const own = (kind === 'hold' ? manifest.holds : manifest.actions).find(isIt);
    // The version is the one that the requester saw. Asking with 3 when 4 is declared is refused,
    // since the parameters may mean something else by now.
    if (!own || declared.version !== version) {
      return {
        code: 'MACHINE_ACTION_UNDECLARED',
        message: `“${declared.label}” has changed. Look at the machine again.`,
      };
    }
    // Serves as a check only. The parameters go on as they were given, so defaults or conversions
    // made by the schema don't reach the driver.
    const checked = await own.schema['~standard'].validate(parameters);
    if (checked.issues) {
      // Only the first issue is told, even if there are several.
      const [issue] = checked.issues;
      return {
        code: 'MACHINE_ACTION_PARAMETERS_INVALID',
        message: `Some values are not valid for this control: ${issue?.message ?? 'unknown'}`,
      };
    }
    const { label, confirms } = declared;
    const about = {
      machine,
      label,
      confirms,
      ...(hold && { lease: hold.lease, bound: hold.bound }),
    };
    if (verdict.status === 'available') return about;
    // Must have the fields of the intent that was approved, as the approval is looked up with it.
    const intent = { componentId, action, version, expectedRunId, parameters };
    const approval = this.#approvals.take({ machineId, operationId, intent }, label);
    return 'code' in approval ? approval : { ...about, approval };
  }

  /**
   * A stale entry counts as none, so admissions and approvals both answer that the machine isn't
   * connected.
   */
  #currentEntry(machineId: string): MachineDirectoryEntry | undefined {
    const entry = this.#options.directory.entry(machineId);
    return entry && entry.freshness !== 'stale' ? entry : undefined;
  }

  #now(): number {
    return Date.parse(this.#options.now());
  }
}

/**
 * What admission passes on to applyAction and beginHold. Lease and bound are there for holds only,
 * and an approval only if the verdict asked for one.
 */
interface AdmittedControl {
  readonly machine: BoundMachine;
  readonly label: string;
  readonly confirms: 'observation' | 'acknowledgement';
  readonly approval?: { readonly approvedBy: MachineRequester; readonly consume: () => void };
  /** Milliseconds after which a hold ends unless it is renewed. */
  readonly lease?: number;
  /**
   * Handed to the driver as declared; nothing here measures it.
   */
  readonly bound?: number;
}

const notConnected: MachineRefusal = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'This machine is not connected.',
};
const nothingToStop: MachineRefusal = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'This machine is not connected, so nothing could be stopped.',
};
const quitting: MachineRefusal = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'Qiv is about to quit, so nothing new is started.',
};
const personRequired = (message: string): MachineRefusal => ({
  code: 'MACHINE_ACTION_PERSON_REQUIRED',
  message,
});

/**
 * JSON keeps the two parts apart whatever they contain: "a:b" with "c" and "a" with "b:c" would be
 * the same key if joined by a colon.
 */
const keyOf = (machineId: string, operationId: string) => JSON.stringify([machineId, operationId]);

/**
 * Stops with any other outcome give undefined, which lets them be sent again.
 */
const acceptedStopOf = (known: MachineOperation | undefined) =>
  known?.planned.kind === 'stop' && known.receipt?.status === 'accepted'
    ? known.receipt
    : undefined;

/**
 * Builds the event in memory, so a stop needs no disk before it is sent. The digest covers the
 * same three fields as in the runner.
 */
function plannedStop(
  { record }: BoundMachine,
  stop: Pick<PlannedEvent, 'operationId' | 'requestedBy' | 'plannedAt'>,
): PlannedEvent {
  const { id: machineId, providerId, physicalId: physicalMachineId } = record;
  return {
    version: 1,
    type: 'machine-operation-planned',
    machineId,
    providerId,
    physicalMachineId,
    kind: 'stop',
    intent: {},
    inputDigest: recordDigestOf({ machineId, kind: 'stop', intent: {} }),
    ...stop,
  };
}

/** Who asks. What they are follows from their port alone; they may only tell which one of its kind. */
export function requesterOf(
  { admission }: Pick<Admitted, 'admission'>,
  claimed?: MachineRequester,
): MachineRequester {
  const { kind, id } = admission.actor;
  // The claimed id counts only if its kind matches: an actor of kind 'agent' claiming to be user
  // "u7" stays itself, but claiming to be agent "a2" becomes "a2".
  return { kind, id: claimed?.kind === kind ? claimed.id : id };
}
