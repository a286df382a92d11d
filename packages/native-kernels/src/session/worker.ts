import { finished } from 'node:stream/promises';
import { after, messageOf, waitAtMost } from '@zorlen/core';
import type { ContainedNativeProcess, NativeProcessEnd } from '../contract.ts';
import type { ErrorOutput } from './error-output.ts';
import {
  isEventFrame,
  parseEventFrame,
  type NativeCancelFrame,
  type NativeRequestFrame,
  type NativeResponse,
} from './frames.ts';
import { createLineReader } from './line-reader.ts';

/** What is wrong with the model, as its worker tells it. */
export class NativeWorkerReportedError extends Error {
  override readonly name = 'NativeWorkerReportedError';
  readonly issues: readonly unknown[];

  constructor(issues: readonly unknown[]) {
    super('The native worker reported issues.');
    this.issues = issues;
  }
}

export interface WorkerProtocol {
  readonly sessionName: string;
  readonly protocolVersion: number;
  readonly maxProtocolLineBytes: number;
  readonly parseReady: (line: unknown) => void;
  readonly parseResponse: (line: unknown) => NativeResponse;
}

/** Processes that it left behind may keep its output open. */
const lastWordsMilliseconds = 1000;

interface PendingRequest {
  readonly settle: (response: NativeResponse) => void;
  readonly reject: (error: unknown) => void;
  readonly events: ((event: unknown) => void) | undefined;
  lastSequence: number;
}

/** One process of a session, from its start to its end. Whatever ends it fails all that waits for it. */
export class NativeWorker {
  readonly generation: number;
  /** Settles when the worker has said that it is ready, or can't be any more. */
  readonly ready: Promise<void>;
  readonly #process: ContainedNativeProcess;
  readonly #protocol: WorkerProtocol;
  readonly #handshake = Promise.withResolvers<void>();
  readonly #pending = new Map<string, PendingRequest>();
  #isReady = false;
  #failure: { readonly error: unknown } | undefined;
  #termination: Promise<void> | undefined;
  #exitedBeforeReady = false;

  constructor(
    process: ContainedNativeProcess,
    options: {
      readonly generation: number;
      readonly protocol: WorkerProtocol;
      readonly errorOutput: ErrorOutput;
    },
  ) {
    const { generation, protocol, errorOutput } = options;
    this.generation = generation;
    this.#process = process;
    this.#protocol = protocol;
    this.ready = this.#handshake.promise;
    this.ready.catch(() => undefined); // whoever started it waits for it
    const { sessionName, maxProtocolLineBytes } = protocol;
    process.stdout.on(
      'data',
      createLineReader({
        maxLineBytes: maxProtocolLineBytes,
        onLine: (line) => this.#takeLine(line),
        onOversizedLine: () => {
          const message = `${sessionName} wrote a line of more than ${maxProtocolLineBytes} bytes.`;
          void this.terminate(new Error(message));
        },
      }),
    );
    process.stderr.on('data', errorOutput.push);
    process.stderr.on('end', errorOutput.end);
    process.stdin.on('error', (error: Error) => void this.terminate(error));
    void this.#awaitEnd();
  }

  get isAlive(): boolean {
    return !this.#failure;
  }

  get isWritable(): boolean {
    return this.isAlive && this.#process.stdin.writable;
  }

  /** Whether it ended by itself before it could do anything, as a damaged one does. */
  get exitedBeforeReady(): boolean {
    return this.#exitedBeforeReady;
  }

  get sampleResident(): ContainedNativeProcess['sampleResident'] {
    return this.#process.sampleResident;
  }

  /** Settles with the worker's answer. */
  request(
    frame: NativeRequestFrame,
    events?: (event: unknown) => void,
  ): Promise<NativeResponse & { readonly result: unknown }> {
    const { promise, resolve, reject } = Promise.withResolvers<
      NativeResponse & { readonly result: unknown }
    >();
    if (this.#failure) return Promise.reject(this.#failure.error);
    this.#pending.set(frame.requestId, {
      settle: (response) =>
        'issues' in response
          ? reject(new NativeWorkerReportedError(response.issues))
          : resolve(response),
      reject,
      events,
      lastSequence: 0,
    });
    this.write(frame);
    return promise;
  }

  write(frame: NativeRequestFrame | NativeCancelFrame): void {
    try {
      this.#process.stdin.write(`${JSON.stringify(frame)}\n`);
    } catch (error) {
      void this.terminate(error);
    }
  }

  /** Ends it for this reason, unless there was one before. Settles when nothing of it runs any more. */
  terminate(reason: unknown): Promise<void> {
    this.#fail(reason);
    this.#termination ??= this.#process.terminate();
    return this.#termination;
  }

  /** Settles when nothing of an ended worker runs any more. */
  get gone(): Promise<void> {
    return this.#termination ?? this.#process.terminate();
  }

  /** Calls off the returned function, or ends the worker when the time is over. */
  terminateAfter(milliseconds: number, what: string): () => void {
    return after(milliseconds, () => {
      void this.terminate(new Error(`${this.#protocol.sessionName} ${what} timed out.`));
    });
  }

  #fail(error: unknown): void {
    if (this.#failure) return;
    this.#failure = { error };
    this.#handshake.reject(error);
    for (const { reject } of this.#pending.values()) reject(error);
    this.#pending.clear();
  }

  async #awaitEnd(): Promise<void> {
    const end = await this.#process.ended;
    // Its last answers may still be on their way.
    const { stdout } = this.#process;
    await waitAtMost(
      lastWordsMilliseconds,
      finished(stdout).catch(() => undefined),
    );
    this.#noteEnd(end);
  }

  #noteEnd(end: NativeProcessEnd): void {
    if ('error' in end) return this.#fail(end.error);
    this.#exitedBeforeReady = this.isAlive && !this.#isReady;
    const how = end.exitCode ?? end.signal ?? 'unknown';
    this.#fail(new Error(`${this.#protocol.sessionName} exited (${how}).`));
  }

  #takeLine(text: string): void {
    if (!this.isAlive) return;
    const { sessionName, protocolVersion, parseReady, parseResponse } = this.#protocol;
    let requestId: unknown;
    try {
      const line = JSON.parse(text) as { readonly requestId?: unknown } | null;
      if (!this.#isReady) {
        parseReady(line);
        this.#isReady = true;
        return this.#handshake.resolve();
      }
      requestId = line?.requestId;
      if (isEventFrame(line)) {
        const { event, sequence, ...frame } = parseEventFrame(line, protocolVersion);
        const request = this.#pending.get(frame.requestId);
        if (!request || sequence <= request.lastSequence) return undefined; // it came too late
        request.lastSequence = sequence;
        return request.events?.(event);
      }
      const response = parseResponse(line);
      this.#take(response.requestId)?.settle(response);
    } catch (error) {
      const request = typeof requestId === 'string' ? this.#take(requestId) : undefined;
      if (request) return request.reject(error);
      const message = `${sessionName} wrote a line that is none of its protocol: ${messageOf(error)}`;
      void this.terminate(new Error(message, { cause: error }));
    }
    return undefined;
  }

  #take(requestId: string): PendingRequest | undefined {
    const request = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    return request;
  }
}
