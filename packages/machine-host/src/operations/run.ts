import { after, recordDigestOf, type JsonValue } from '@zorlen/core';
import type {
  MachineOperationReceipt,
  MachineReceipt,
  MachineRefusal,
  MachineRequester,
} from '@zorlen/runtime/machines';
import type { Admitted } from '../admission/authority.ts';
import { MachineError } from '../machine-error.ts';
import type { PlannedEvent } from '../store/journal-events.ts';
import type { BoundMachine } from './bound-machine.ts';
import { operationReceipt, type MachineOperation } from './operation.ts';

/** Something to be sent to a machine once: journaled before, and whatever comes of it after. */
export interface RunOperation {
  readonly machineId: string;
  readonly kind: 'action' | 'transfer' | 'start' | 'hold';
  readonly operationId: string;
  /** What is asked for. The same id with another intent is refused. */
  readonly intent: JsonValue;
  readonly requestedBy: MachineRequester;
  readonly approvedBy?: MachineRequester;
  readonly attended?: boolean;
  readonly caller: Admitted;
  /** Decides at the last moment, when nothing else is being sent to the machine. */
  admit(): Promise<MachineRefusal | AdmittedOperation> | MachineRefusal | AdmittedOperation;
}

export interface AdmittedOperation {
  /** The control that it is, for those who watch. */
  readonly action?: { readonly componentId: string; readonly id: string; readonly label: string };
  readonly approvedBy?: MachineRequester;
  /** The state that the machine's acceptance leads to. */
  readonly onAccepted: 'accepted' | 'confirming';
  /** Called once, after the journal tells that it is being sent. */
  send(): Promise<MachineReceipt>;
}

export interface OperationRunnerOptions {
  readonly machine: (machineId: string) => BoundMachine | undefined;
  readonly queue: <Result>(key: string, task: () => Promise<Result> | Result) => Promise<Result>;
  readonly now: () => string;
  readonly onError: (error: Error) => void;
  readonly onOperation?: ((report: OperationReport) => void) | undefined;
}

/** An operation for the application's own statistics. */
export interface OperationReport {
  readonly provider: string;
  readonly kind: PlannedEvent['kind'];
  readonly status: MachineOperationReceipt['status'] | 'refused';
  readonly action?: string;
  readonly code?: string;
  readonly requester: 'person' | 'agent';
  readonly milliseconds: number;
}

// A driver that hangs must not hang its caller. What it sent may have arrived, so nobody can tell.
const REPLY_MILLISECONDS = 60_000;
const TRANSFER_MILLISECONDS = 60 * 60 * 1000; // large programs over a slow radio

export const lostReply = 'The reply was lost after the command may have been sent.';

export interface BegunOperation {
  readonly machine: BoundMachine;
  readonly operation: MachineOperation;
  readonly admitted: AdmittedOperation;
}

/** Sends what is asked for once, and writes down before and after what becomes of it. */
export class OperationRunner {
  readonly #options: OperationRunnerOptions;
  /** How often each machine was stopped. */
  readonly #stops = new Map<string, number>();

  constructor(options: OperationRunnerOptions) {
    this.#options = options;
  }

  run(request: RunOperation): Promise<MachineOperationReceipt> {
    return this.#options.queue(`operation:${request.operationId}`, async () => {
      const start = performance.now();
      const stops = this.stopsOf(request.machineId);
      const begun = await this.begin(request);
      if ('status' in begun) return this.report(request, begun, { start, refused: true });
      // A stop overtakes whatever still waits for the disk, which must not set the machine going again.
      const isStopped = this.stopsOf(request.machineId) !== stops;
      const reply = isStopped ? this.#calledOff() : await this.#send(begun);
      return this.report(request, await this.finish(begun, reply), { start });
    });
  }

  /** Call it before a stop is sent. */
  stopping(machineId: string): void {
    this.#stops.set(machineId, this.stopsOf(machineId) + 1);
  }

  stopsOf(machineId: string): number {
    return this.#stops.get(machineId) ?? 0;
  }

  #calledOff(): MachineReceipt {
    const message = 'The machine was stopped before this was sent.';
    const observedAt = this.#options.now();
    return { status: 'rejected', code: 'MACHINE_UNAVAILABLE', message, observedAt };
  }

  /** Answers a receipt when nothing is to be sent. Call it in the operation's queue. */
  async begin(request: RunOperation): Promise<BegunOperation | MachineOperationReceipt> {
    const { machineId, kind, operationId, intent, caller } = request;
    const { queue, now } = this.#options;
    assertCurrent(caller);
    const machine = this.#options.machine(machineId);
    const refuse = (refusal: MachineRefusal) => refusedReceipt(request, refusal, now());
    if (!machine) return refuse({ code: 'MACHINE_UNAVAILABLE', message: 'It isn’t bound.' });
    const inputDigest = recordDigestOf({ machineId, kind, intent });
    const known = machine.journal.get(operationId);
    if (known) return repeated(known, { kind, inputDigest }) ?? refuse(idConflict);
    if (!machine.journal.isUsable) return refuse(corruptLog);

    // Operations go one at a time from the check to the sending, so that none is checked against what another changes.
    return queue(`machine:${machineId}`, async () => {
      const admitted = await request.admit();
      if ('code' in admitted) return refuse(admitted);
      assertCurrent(caller);
      const approvedBy = admitted.approvedBy ?? request.approvedBy;
      const time = now();
      const operation = await machine.journal.begin(
        {
          version: 1,
          type: 'machine-operation-planned',
          machineId,
          operationId,
          kind,
          inputDigest,
          intent,
          providerId: machine.record.providerId,
          physicalMachineId: machine.record.physicalId,
          requestedBy: request.requestedBy,
          ...(approvedBy && { approvedBy }),
          ...(request.attended && { attended: true }),
          ...(admitted.action && { action: admitted.action }),
          plannedAt: time,
        },
        time,
      );
      return { machine, operation, admitted };
    });
  }

  async #send({ operation, admitted }: BegunOperation): Promise<MachineReceipt> {
    const { now, onError } = this.#options;
    const limit =
      operation.planned.kind === 'transfer' ? TRANSFER_MILLISECONDS : REPLY_MILLISECONDS;
    try {
      return await replyWithin(limit, admitted.send());
    } catch (error) {
      onError(error as Error);
      return { status: 'unknown', reason: lostReply, observedAt: now() };
    }
  }

  /** Writes down how the machine answered. */
  async finish(
    { machine, operation, admitted }: BegunOperation,
    reply: MachineReceipt,
  ): Promise<MachineOperationReceipt> {
    const receipt = this.receiptOf(operation, reply);
    const states = {
      accepted: admitted.onAccepted,
      rejected: 'rejected',
      unknown: 'confirming',
    } as const;
    const state = states[receipt.status];
    try {
      await machine.journal.record(operation, { state, receipt, source: 'attempt' });
    } catch (error) {
      this.#options.onError(error as Error); // the machine has answered all the same
    }
    return receipt;
  }

  /** A driver's answer may be nonsense, but the command was sent. */
  receiptOf(
    { planned }: Pick<MachineOperation, 'planned'>,
    reply: MachineReceipt,
  ): MachineOperationReceipt {
    const { now, onError } = this.#options;
    try {
      return operationReceipt(planned, reply);
    } catch (error) {
      onError(error as Error);
      return operationReceipt(planned, { status: 'unknown', reason: lostReply, observedAt: now() });
    }
  }

  report(
    request: Pick<RunOperation, 'machineId' | 'kind' | 'requestedBy' | 'intent'>,
    receipt: MachineOperationReceipt,
    { start, refused = false }: { readonly start: number; readonly refused?: boolean },
  ): MachineOperationReceipt {
    const { machineId, kind, requestedBy, intent } = request;
    const action = kind === 'action' ? (intent as { action?: unknown }).action : undefined;
    this.#options.onOperation?.({
      provider: this.#options.machine(machineId)?.record.providerId ?? 'unknown',
      kind,
      status: refused && receipt.status === 'rejected' ? 'refused' : receipt.status,
      ...(typeof action === 'string' && { action }),
      ...(receipt.status === 'rejected' && { code: receipt.code }),
      requester: requestedBy.kind === 'user' ? 'person' : 'agent',
      milliseconds: performance.now() - start,
    });
    return receipt;
  }
}

const idConflict: MachineRefusal = {
  code: 'MACHINE_OPERATION_ID_CONFLICT',
  message: 'This operation id was already used for something else.',
};
const corruptLog: MachineRefusal = {
  code: 'MACHINE_OPERATIONS_LOG_CORRUPT',
  message:
    'The log of this machine is damaged, so nothing can be sent. Remove it and bind it again.',
};

/** What was sent once isn't sent again: the same question has the same answer. */
function repeated(
  known: MachineOperation,
  { kind, inputDigest }: Pick<PlannedEvent, 'kind' | 'inputDigest'>,
): MachineOperationReceipt | undefined {
  const isSame = known.planned.kind === kind && known.planned.inputDigest === inputDigest;
  return isSame ? known.receipt : undefined;
}

export function refusedReceipt(
  { machineId, kind, operationId }: Pick<PlannedEvent, 'machineId' | 'kind' | 'operationId'>,
  refusal: MachineRefusal,
  observedAt: string,
): MachineOperationReceipt {
  const { code, message } = refusal;
  return { operationId, machineId, kind, status: 'rejected', code, message, observedAt };
}

export function assertCurrent({ admission, signal }: RunOperation['caller']): void {
  signal.throwIfAborted();
  admission.assertCurrent();
}

export async function replyWithin<Reply>(
  milliseconds: number,
  reply: Promise<Reply>,
): Promise<Reply> {
  const late = Promise.withResolvers<never>();
  const callOff = after(milliseconds, () => late.reject(new MachineError('MACHINE_REPLY_TIMEOUT')));
  try {
    return await Promise.race([reply, late.promise]);
  } finally {
    callOff();
  }
}
