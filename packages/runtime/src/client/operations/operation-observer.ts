import { after, Topic } from '@zorlen/core';
import type { OperationFacts } from '../../contracts/operation-facts.ts';
import type { OperationOutcome, SettleReason } from './operation-outcome.ts';
import {
  recordOf,
  type AttemptFacts,
  type ClientOperationAttempt,
  type ClientOperationRecord,
  type OperationName,
} from './operation-record.ts';

export interface OperationBegin {
  readonly operationId: string;
  readonly operation: OperationName;
}

/** The host answered an operation that the client had given up. */
export interface LateOperationRecord extends OperationBegin {
  readonly settledAs: OperationOutcome['type'];
  /** Milliseconds from giving it up to the answer. */
  readonly after: number;
}

/** How long a record waits for the host's facts, and facts for their record. */
const joinWindow = 5000;
/** Timers may fire a little early by the monotonic clock. */
const timerSlack = 10;
const awaitingLimit = 64;
const lateWindow = 10 * 60_000;
const settledLimit = 256;
const maybeLate: readonly OperationOutcome['type'][] = ['timed-out', 'cancelled', 'abandoned'];

/**
 * Makes one record of each operation that its caller is done with, joined with what the host observed of
 * it. Nothing that the client does depends on the records, and without a listener none is made.
 */
export class ClientOperationObserver {
  readonly begins = new Topic<OperationBegin>({ name: 'operation-begin' });
  readonly records = new Topic<ClientOperationRecord>({ name: 'operation' });
  readonly lateRecords = new Topic<LateOperationRecord>({ name: 'operation-late' });
  /** Whether the host is asked for facts about the operations that begin now. */
  observing = false;
  readonly #transport: string;
  // By operation id, the oldest first.
  readonly #awaitingFacts = new Map<string, Timed<ClientOperationRecord>>();
  readonly #earlyFacts = new Map<string, Timed<OperationFacts>>();
  readonly #givenUp = new Map<string, Timed<Omit<LateOperationRecord, 'after'>>>();
  #stopSweep: (() => void) | undefined;

  /** Takes the label of the client's transport. */
  constructor(transport: string) {
    this.#transport = transport;
  }

  /** Answers nothing when nobody wants to know. */
  begin(operation: OperationBegin & AttemptFacts): ClientOperationAttempt | undefined {
    this.begins.emit({ operationId: operation.operationId, operation: operation.operation });
    if (this.records.size === 0 && this.lateRecords.size === 0) return undefined;
    return { ...operation, observing: this.observing, started: now(), settled: false };
  }

  /** Takes the first reason of each attempt. */
  settle(attempt: ClientOperationAttempt | undefined, reason: SettleReason): void {
    if (!attempt || attempt.settled) return;
    attempt.settled = true;
    const settledAt = now();
    const record = recordOf(attempt, reason, { transport: this.#transport, settledAt });
    this.#rememberGivenUp(record, settledAt);
    if (this.records.size === 0) return;

    const { operationId } = attempt;
    const facts = this.#earlyFacts.get(operationId)?.value;
    this.#earlyFacts.delete(operationId);
    const hasAnswer = reason.type === 'result' || reason.type === 'materialise-failed';
    if (!attempt.observing) this.records.emit({ ...record, facts: 'not-observed' });
    else if (!hasAnswer) this.records.emit(record);
    else if (facts) this.records.emit({ ...record, worker: facts, facts: 'joined' });
    else this.#awaitFacts(record, settledAt);
  }

  receiveFacts(operationId: string, facts: OperationFacts): void {
    const waiting = this.#awaitingFacts.get(operationId);
    if (waiting) {
      this.#awaitingFacts.delete(operationId);
      this.records.emit({ ...waiting.value, worker: facts, facts: 'joined' });
    } else if (this.records.size > 0) {
      remember(this.#earlyFacts, operationId, { value: facts, since: now() }, awaitingLimit);
      this.#armSweep();
    }
  }

  /** Hears of every answer of the host, also of those that nobody waits for. */
  terminal(operationId: string): void {
    const givenUp = this.#givenUp.get(operationId);
    if (!givenUp) return;
    this.#givenUp.delete(operationId);
    const elapsed = now() - givenUp.since;
    if (elapsed <= lateWindow) this.lateRecords.emit({ ...givenUp.value, after: elapsed });
  }

  /** The host is gone: what waits for facts gets none. */
  dispose(): void {
    this.#stopSweep?.();
    for (const { value } of this.#awaitingFacts.values()) this.#emitWithoutFacts(value);
    this.#awaitingFacts.clear();
    for (const topic of [this.begins, this.records, this.lateRecords]) topic.dispose();
  }

  #rememberGivenUp({ operationId, operation, outcome }: ClientOperationRecord, since: number) {
    if (this.lateRecords.size === 0 || !maybeLate.includes(outcome.type)) return;
    const value = { operationId, operation, settledAs: outcome.type };
    remember(this.#givenUp, operationId, { value, since }, settledLimit);
  }

  #awaitFacts(record: ClientOperationRecord, since: number): void {
    const waiting = this.#awaitingFacts;
    const pushedOut = remember(
      waiting,
      record.operationId,
      { value: record, since },
      awaitingLimit,
    );
    if (pushedOut) this.#emitWithoutFacts(pushedOut);
    this.#armSweep();
  }

  #armSweep(): void {
    this.#stopSweep ??= after(joinWindow + timerSlack, () => this.#sweep());
  }

  #sweep(): void {
    this.#stopSweep = undefined;
    const limit = now() - joinWindow;
    for (const [id, { value, since }] of this.#awaitingFacts) {
      if (since > limit) break;
      this.#awaitingFacts.delete(id);
      this.#emitWithoutFacts(value);
    }
    for (const [id, { since }] of this.#earlyFacts) {
      if (since <= limit) this.#earlyFacts.delete(id);
    }
    if (this.#awaitingFacts.size > 0 || this.#earlyFacts.size > 0) this.#armSweep();
  }

  #emitWithoutFacts(record: ClientOperationRecord): void {
    this.records.emit({ ...record, facts: 'missing-timeout' });
  }
}

interface Timed<Value> {
  readonly value: Value;
  readonly since: number;
}

/** Keeps the newest entries, and answers the one that had to go. */
function remember<Value>(
  entries: Map<string, Timed<Value>>,
  id: string,
  entry: Timed<Value>,
  limit: number,
): Value | undefined {
  entries.delete(id); // so that it counts as the newest
  entries.set(id, entry);
  if (entries.size <= limit) return undefined;
  const [oldestId, oldest] = entries.entries().next().value!;
  entries.delete(oldestId);
  return oldest.value;
}

function now(): number {
  return performance.now();
}
