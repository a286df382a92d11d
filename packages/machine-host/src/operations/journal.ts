import { canonicalJson } from '@zorlen/core';
import type {
  MachineOperationReceipt,
  MachineOperationRecord,
  MachineOperationState,
} from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import { maximumLogBytes, type MachineEventLog } from '../store/event-log.ts';
import {
  parseJournalEvent,
  type MachineJournalEvent,
  type PlannedEvent,
  type ResultEvent,
} from '../store/journal-events.ts';
import type { OperationsLog } from '../store/store.ts';
import {
  applyEvent,
  createOperation,
  eventsOf,
  isSettled,
  operationRecord,
  type MachineOperation,
} from './operation.ts';
import { recoveryOf, replayJournal } from './replay.ts';

const MAX_REMEMBERED = 256; // settled operations of a machine; a repeated id is known for so long
const MAX_PUBLISHED = 32;

export interface JournalOptions {
  readonly machineId: string;
  readonly now: () => string;
  readonly onError: (error: Error) => void;
  /** Hears of every change, after it is on disk. */
  readonly onChange: (operation: MachineOperation) => void;
}

/** The operations of one machine, each on disk before it counts. */
export class MachineJournal {
  readonly #options: JournalOptions;
  #log: OperationsLog;
  #operations = new Map<string, MachineOperation>();
  /** The ids of operations that are just being written down. */
  readonly #beginning = new Set<string>();
  /** Operations whose effect isn't proven yet. */
  readonly unproven = new Set<MachineOperation>();

  constructor(log: OperationsLog, options: JournalOptions) {
    this.#log = log;
    this.#options = options;
  }

  /** Reads what was, and says of each command that was under way what is known of it now. */
  async open(): Promise<void> {
    const { machineId, now } = this.#options;
    if (this.#log.status === 'corrupt') return this.#options.onError(this.#log.error);
    try {
      this.#operations = await replayJournal(machineId, this.#log.log);
    } catch (error) {
      return this.#markCorrupt(error);
    }
    for (const operation of this.#operations.values()) {
      const event = recoveryOf(operation, now());
      if (event) await this.#commit(operation, event);
      this.#sortOut(operation);
    }
    await this.#makeRoom();
  }

  /** Throws when the log is damaged. Nothing more is sent then, except a stop. */
  assertUsable(): void {
    if (this.#log.status === 'corrupt') throw this.#log.error;
  }

  get isUsable(): boolean {
    return this.#log.status === 'open';
  }

  get(operationId: string): MachineOperation | undefined {
    return this.#operations.get(operationId);
  }

  /** The latest operations, newest first. */
  recent(): MachineOperationRecord[] {
    return [...this.#operations.values()]
      .toSorted((first, second) => (first.updatedAt < second.updatedAt ? 1 : -1))
      .slice(0, MAX_PUBLISHED)
      .map(operationRecord);
  }

  /** Settles once it is on disk that the command is being sent. Only then may it be. */
  async begin(planned: PlannedEvent, sentAt: string): Promise<MachineOperation> {
    const { operationId } = planned;
    if (this.#operations.has(operationId) || this.#beginning.has(operationId)) {
      throw new MachineError('NODE_MACHINE_OPERATION_DUPLICATE'); // no log with it would be read again
    }
    this.#beginning.add(operationId);
    try {
      await this.#makeRoom();
      const operation = await this.#writeBeginning(planned, sentAt);
      this.#operations.set(operationId, operation);
      this.#options.onChange(operation);
      return operation;
    } finally {
      this.#beginning.delete(operationId);
    }
  }

  async #writeBeginning(planned: PlannedEvent, sentAt: string): Promise<MachineOperation> {
    const log = this.#openLog();
    const sending: MachineJournalEvent = {
      version: 1,
      type: 'machine-operation-sending',
      operationId: planned.operationId,
      observedAt: sentAt,
    };
    const operation = createOperation(parseJournalEvent(planned) as PlannedEvent);
    applyEvent(operation, sending);
    await Promise.all([log.append(planned), log.append(sending)]); // one write for both
    return operation;
  }

  async record(
    operation: MachineOperation,
    result: {
      readonly state: MachineOperationState;
      readonly receipt: MachineOperationReceipt;
      readonly source: ResultEvent['source'];
    },
  ): Promise<void> {
    const event: ResultEvent = {
      version: 1,
      type: 'machine-operation-result',
      operationId: operation.planned.operationId,
      ...result,
      observedAt: this.#options.now(),
    };
    await this.#commit(operation, event);
  }

  async #commit(operation: MachineOperation, event: ResultEvent): Promise<void> {
    const checked = parseJournalEvent(event) as ResultEvent;
    applyEvent({ ...operation }, checked); // an impossible result must not reach the disk
    await this.#openLog().append(checked);
    applyEvent(operation, checked);
    this.#sortOut(operation);
    this.#options.onChange(operation);
  }

  #sortOut(operation: MachineOperation): void {
    const isUnproven = operation.state === 'confirming' || operation.state === 'attention';
    if (isUnproven) this.unproven.add(operation);
    else this.unproven.delete(operation);
  }

  #openLog(): MachineEventLog<MachineJournalEvent> {
    if (this.#log.status === 'corrupt') throw this.#log.error;
    return this.#log.log;
  }

  /**
   * Goes on with a new log before the old one is full, since a full one would end all work with the machine. What was
   * settled long ago stays in the old file.
   */
  async #makeRoom(): Promise<void> {
    if (this.#log.status === 'corrupt' || this.#log.log.byteLength < maximumLogBytes / 2) return;
    if (this.#beginning.size > 1) return; // the new log would lack what another one is just writing
    const all = [...this.#operations.values()];
    if (all.some(({ state }) => state === 'planned' || state === 'sending')) return;
    const settled = all
      .filter(isSettled)
      .toSorted((first, second) => (first.updatedAt < second.updatedAt ? 1 : -1));
    let room = maximumLogBytes / 4;
    const remembered = settled.slice(0, MAX_REMEMBERED).filter((operation) => {
      room -= canonicalJson(eventsOf(operation)).length;
      return room > 0;
    });
    const kept = all.filter((one) => !isSettled(one) || remembered.includes(one));
    await this.#log.log.restart(kept.flatMap(eventsOf));
    this.#operations = new Map(kept.map((one) => [one.planned.operationId, one]));
  }

  #markCorrupt(cause: unknown): void {
    const error = new MachineError('MACHINE_OPERATIONS_LOG_CORRUPT', cause);
    this.#log = { status: 'corrupt', error };
    this.#operations = new Map();
    this.unproven.clear();
    this.#options.onError(error);
  }
}
