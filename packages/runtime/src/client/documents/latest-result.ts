import type { OperationErrorEvent } from '../../contracts/document-protocol/notifications.ts';
import { OperationAbortedError, OperationTimeoutError } from '../../contracts/operation-errors.ts';
import type { OperationResult, SettleReason } from '../operations/operation-outcome.ts';
import type { AttemptFacts, ClientOperationAttempt } from '../operations/operation-record.ts';
import { Waiters, type WaitOptions } from '../waiting.ts';
import { CurrentValue } from './current-value.ts';
import type { DocumentSession, HostOperation } from './document-session.ts';
import type { Superseded } from './runtime-document.ts';

export interface ResultOptions<Result, Outcome, Working> {
  readonly session: DocumentSession;
  readonly kind: 'evaluate' | 'render';
  /** The status while there is no result. */
  readonly working: Working;
  readonly timeoutMessage: string;
  /** Whether callers of an update hear that it took too long; else it counts as superseded. */
  readonly failsUpdates: boolean;
  /** What the host does for the result, as far as it has begun. */
  operation(): HostOperation;
  outcomeOf(result: Result): Outcome;
}

/**
 * The result that a document or a view waits for: another one with each newer request or evaluation.
 * Every caller is settled once, by the result, by what took its place or by a failure.
 */
export class LatestResult<Result extends OperationResult, Outcome, Working extends string> {
  readonly status: CurrentValue<Working | 'ready' | 'error' | 'closed'>;
  readonly value: CurrentValue<Result>;
  readonly #options: ResultOptions<Result, Outcome, Working>;
  readonly #updates = new Waiters<Outcome | Superseded>();
  readonly #reads = new Waiters<Outcome | Superseded>();
  #attempt: ClientOperationAttempt | undefined;
  #phase = 'queued';
  /** "given up": it failed or took too long. Should it still come, nobody wants it. */
  #stage: 'awaited' | 'here' | 'given up' | 'ended' = 'awaited';
  #disarmDeadline: (() => void) | undefined;
  /** Why there is no result, until another one is expected. */
  #error: unknown;

  constructor(options: ResultOptions<Result, Outcome, Working>) {
    this.#options = options;
    this.status = new CurrentValue(`${options.kind}-status`);
    this.value = new CurrentValue(`${options.kind}-result`);
  }

  /** Whether the result may still come, or is here. */
  get isWanted(): boolean {
    return this.#stage === 'awaited' || this.#stage === 'here';
  }

  get hasEnded(): boolean {
    return this.#stage === 'ended';
  }

  assertOpen(): void {
    if (this.hasEnded) throw this.#error;
  }

  /** The current result, or the next one. */
  async read(options?: WaitOptions): Promise<Outcome | Superseded> {
    if (!this.isWanted) throw this.#error;
    const { current } = this.value;
    if (current && this.#stage === 'here') return this.#options.outcomeOf(current);
    return this.#reads.wait(options);
  }

  /** For the caller of the update that was just sent. */
  waitForUpdate(): Promise<Outcome | Superseded> {
    return this.#updates.wait();
  }

  supersede(): void {
    for (const waiters of [this.#updates, this.#reads]) waiters.resolve({ superseded: true });
  }

  /** Without a request, the work counts from when the host begins it. */
  expect({ isRequested }: { readonly isRequested: boolean }): void {
    const { session, timeoutMessage, operation, working } = this.#options;
    this.#settle({ type: 'superseded' }); // unless it is done
    this.#attempt = undefined;
    this.#phase = 'queued';
    this.#stage = 'awaited';
    this.#error = undefined;
    if (isRequested) this.#beginAttempt();
    this.#disarmDeadline = session.armDeadline(operation, () => {
      const phase = this.#phase;
      const error = new OperationTimeoutError(phase, timeoutMessage);
      this.#giveUp(error, { type: 'deadline', phase });
    });
    this.status.set(working);
  }

  /** The host has begun the work, and named it. */
  begin(phase: string, facts: AttemptFacts): void {
    const { session, operation } = this.#options;
    this.#phase = phase;
    if (this.#stage === 'given up') {
      session.stopOverdue(operation());
      return;
    }
    if (!this.#attempt) this.#beginAttempt();
    const { operationId } = operation();
    if (this.#attempt) Object.assign(this.#attempt, { ...facts, operationId });
  }

  onProgress(phase: string): void {
    if (phase !== 'queued') this.#phase = phase;
  }

  admit(result: Result, facts: AttemptFacts = {}): void {
    if (this.#attempt) Object.assign(this.#attempt, facts);
    this.#settle({ type: 'result', result });
    const outcome = this.#options.outcomeOf(result);
    for (const waiters of [this.#updates, this.#reads]) waiters.resolve(outcome);
    this.#stage = 'here';
    this.value.set(result);
    if (this.value.current !== result) return; // a handler has asked for another one
    this.status.set(result.success ? 'ready' : 'error');
  }

  onErrorEvent({ code, phase, message }: OperationErrorEvent): void {
    if (!this.isWanted) return;
    const StopError = code === 'OPERATION_TIMEOUT' ? OperationTimeoutError : OperationAbortedError;
    this.#giveUp(new StopError(phase, message), { type: 'abort-notice', code, phase });
  }

  fail(error: unknown, reason: SettleReason): void {
    this.#stage = 'given up';
    this.#error = error;
    this.#settle(reason);
    for (const waiters of [this.#updates, this.#reads]) waiters.reject(error);
    this.status.set('error');
  }

  close(): void {
    const error = new OperationAbortedError();
    this.#end(this.#error ?? error, { type: 'closed' });
    this.#updates.resolve({ superseded: true });
    this.#reads.reject(error);
    this.#leave('closed');
  }

  /** The host is gone. */
  terminate(error: unknown, reason: SettleReason): void {
    this.#end(error, reason);
    for (const waiters of [this.#updates, this.#reads]) waiters.reject(error);
    this.#leave('error');
  }

  #beginAttempt(): void {
    const { session, kind, operation } = this.#options;
    const { operationId } = operation();
    this.#attempt = session.settings.observer.begin({ operation: kind, operationId });
  }

  #giveUp(error: unknown, reason: SettleReason): void {
    if (!this.#options.failsUpdates) this.#updates.resolve({ superseded: true });
    this.fail(error, reason);
  }

  #settle(reason: SettleReason): void {
    this.#disarmDeadline?.();
    this.#options.session.settings.observer.settle(this.#attempt, reason);
  }

  #end(error: unknown, reason: SettleReason): void {
    this.#stage = 'ended';
    this.#error = error;
    this.#settle(reason);
  }

  #leave(status: 'closed' | 'error'): void {
    this.status.set(status);
    this.status.dispose();
    this.value.dispose();
  }
}
