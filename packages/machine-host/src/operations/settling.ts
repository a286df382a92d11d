import { every } from '@zorlen/core';
import { isLiveRun, type ActionConfirmation, type MachineReceipt } from '@zorlen/runtime/machines';
import type { MachineDirectory } from '../directory/directory.ts';
import type { BoundMachine } from './bound-machine.ts';
import { operationReceipt, providerFailure, type MachineOperation } from './operation.ts';
import { replyWithin, type OperationRunnerOptions } from './run.ts';

const ATTENTION_MILLISECONDS = 60_000; // a machine that shows nothing for so long needs a look
const LOOK_UP_MILLISECONDS = 10_000;
const LOOK_UP_TIMEOUT = 15_000;

export interface SettlingOptions extends Pick<OperationRunnerOptions, 'queue' | 'now' | 'onError'> {
  readonly machines: () => Iterable<BoundMachine>;
  readonly directory: Pick<MachineDirectory, 'entry'>;
  readonly isClosed: () => boolean;
}

/** Finds out what became of commands whose effect isn't proven yet. */
export class Settling {
  readonly #options: SettlingOptions;
  /** Operations that are being looked at, with whether they need another look afterwards. */
  readonly #visiting = new Map<MachineOperation, { again: boolean }>();
  readonly #toLookUp = new Set<MachineOperation>();
  readonly #stop: () => void;

  constructor(options: SettlingOptions) {
    this.#options = options;
    this.#stop = every(LOOK_UP_MILLISECONDS, () => this.settleAll('confirming'));
  }

  close(): void {
    this.#stop();
  }

  /**
   * Compares unproven operations with what the machines report, and asks the drivers about those that `lookUp` names.
   */
  settleAll(lookUp: 'none' | 'confirming' | 'all'): void {
    if (this.#options.isClosed()) return;
    for (const machine of this.#options.machines()) {
      for (const operation of machine.journal.unproven) {
        if (lookUp === 'all' || lookUp === operation.state) this.#toLookUp.add(operation);
        const visit = this.#visiting.get(operation);
        if (visit) visit.again = true;
        else void this.#visit(machine, operation);
      }
    }
  }

  async #visit(machine: BoundMachine, operation: MachineOperation): Promise<void> {
    const visit = { again: false };
    this.#visiting.set(operation, visit);
    const { queue, onError } = this.#options;
    try {
      await queue(`operation:${operation.planned.operationId}`, () =>
        this.settle(machine, operation, this.#toLookUp.delete(operation)),
      );
    } catch (error) {
      onError(error as Error);
    } finally {
      this.#visiting.delete(operation);
    }
    if (visit.again) await this.#visit(machine, operation);
  }

  /** Call it in the operation's queue. */
  async settle(
    machine: BoundMachine,
    operation: MachineOperation,
    withLookUp: boolean,
  ): Promise<void> {
    const isOpen = operation.state === 'confirming' || operation.state === 'attention';
    if (!isOpen || !machine.journal.isUsable) return;
    const { planned } = operation;
    const shown = this.#confirmation(machine, operation);
    if (shown?.status === 'confirmed') {
      const reply = acceptedAgain(operation, this.#options.now());
      return this.#record(machine, operation, { reply, source: 'observation' });
    }
    if (shown?.status === 'refuted') {
      const { code, message } = providerFailure(shown);
      const reply = { status: 'rejected', code, message, observedAt: this.#options.now() } as const;
      return this.#record(machine, operation, { reply, source: 'observation' });
    }
    // An accepted action waits for its effect; only an unknown one is looked up.
    if (withLookUp && machine.connected && operation.receipt?.status === 'unknown') {
      const { operationId, kind } = planned;
      const { session } = machine.connected;
      const reply = await replyWithin(LOOK_UP_TIMEOUT, session.reconcile({ operationId, kind }));
      if (reply.status !== 'unknown') {
        return this.#record(machine, operation, { reply, source: 'provider' });
      }
    }
    // Also for a machine that is away: what waits for its answer must end, or it could never be removed.
    const since = Date.parse(operation.confirmingSince ?? operation.updatedAt);
    const waited = Date.parse(this.#options.now()) - since;
    if (operation.state === 'confirming' && waited > ATTENTION_MILLISECONDS) {
      const receipt = operation.receipt!;
      await machine.journal.record(operation, {
        state: 'attention',
        receipt,
        source: 'observation',
      });
    }
  }

  #confirmation(
    { connected }: BoundMachine,
    { planned, updatedAt }: MachineOperation,
  ): ActionConfirmation | undefined {
    if (planned.kind === 'stop') {
      return this.#hasRestedSince(planned.machineId, updatedAt)
        ? { status: 'confirmed' }
        : undefined;
    }
    const actions = connected?.session.actions;
    if (planned.kind !== 'action' || actions?.type !== 'supported') return undefined;
    return actions.confirm({ operationId: planned.operationId });
  }

  /** However the machine came to rest, nobody has to look whether a stop got through. */
  #hasRestedSince(machineId: string, time: string): boolean {
    const entry = this.#options.directory.entry(machineId);
    if (!entry || entry.freshness || entry.snapshot.connection !== 'connected') return false;
    const { run, state, observedAt } = entry.snapshot;
    const isAtRest = !isLiveRun(run) && (state.status === 'ready' || state.status === 'alarm');
    return isAtRest && Date.parse(observedAt) > Date.parse(time);
  }

  async #record(
    machine: BoundMachine,
    operation: MachineOperation,
    { reply, source }: { reply: MachineReceipt; source: 'observation' | 'provider' },
  ): Promise<void> {
    const receipt = operationReceipt(operation.planned, reply);
    const state = receipt.status === 'rejected' ? 'rejected' : 'accepted';
    await machine.journal.record(operation, { state, receipt, source });
  }
}

/** What the machine accepted stays as it told it. */
function acceptedAgain({ receipt }: MachineOperation, now: string): MachineReceipt {
  if (receipt?.status !== 'accepted') return { status: 'accepted', observedAt: now };
  const { observedAt, activityId } = receipt;
  return { status: 'accepted', observedAt, ...(activityId !== undefined && { activityId }) };
}
