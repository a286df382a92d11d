/*
 * Drives a runtime host over a transport: it connects at the first need, shares that connection
 * among callers, and sends describe, transcode and snapshot calls or opens documents over it.
 * Calls wait for the connection first. Describe and transcode then run under the same watch that
 * documents use, so the observer and the recovery hear of timeouts and final answers from both. A
 * single termination signal governs the whole: once it is aborted, no new connection is begun, and
 * opening or subscribing throws its error.
 */
import { untilAborted, type Unsubscribe } from '@zorlen/core';
import type { CapabilitiesManifest, CapabilityRoute } from '../contracts/capabilities.ts';
import { documentAbortExchange, signalDocumentAbort } from '../contracts/document-abort.ts';
import type {
  DeliveredTranscode,
  DescribeRequest,
  DescribeResult,
  InitializeRequest,
  ObservationMode,
  SourceSnapshot,
} from '../contracts/document-protocol/calls.ts';
import { entryFormatOf } from '../contracts/entry-format.ts';
import type { RuntimeMemoryHandle } from '../contracts/memory-handle.ts';
import { OperationAbortedError } from '../contracts/operation-errors.ts';
import type { TranscodeResult } from '../contracts/results.ts';
import { bestRouteFor, type RouteRequest } from './capability-routes.ts';
import { ClientEvents } from './client-events.ts';
import { DocumentSession } from './documents/document-session.ts';
import type { RuntimeDocument } from './documents/runtime-document.ts';
import { HostRecovery } from './host-recovery.ts';
import { runObservedCall, type ObservedCall, type OperationWatch } from './observed-call.ts';
import { ClientOperationObserver } from './operations/operation-observer.ts';
import type { TerminationReason } from './operations/operation-outcome.ts';
import type {
  DescribeInput,
  OpenInput,
  RuntimeClient,
  RuntimeClientEvents,
  SnapshotInput,
  TranscodeInput,
} from './runtime-client.ts';
import { normalizeRuntimeSource, withStagedFiles } from './runtime-source.ts';
import { RuntimeTerminatedError } from './runtime-terminated-error.ts';
import { takeFiles } from './taken-files.ts';
import { leaveToTermination } from './transports/leave-to-termination.ts';
import type {
  RuntimeChannel,
  RuntimeCloseRecord,
  RuntimeTransport,
} from './transports/runtime-transport.ts';
import { waitWithAbort, type WaitOptions } from './waiting.ts';

export interface RuntimeClientOptions {
  readonly transport: RuntimeTransport;
  /** The runtime's configuration, which the host checks. */
  readonly config?: unknown;
}

export function createRuntimeClient(options: RuntimeClientOptions): RuntimeClient {
  return new HostClient(options);
}

class HostClient implements RuntimeClient {
  readonly #transport: RuntimeTransport;
  readonly #config: unknown;
  readonly #observer: ClientOperationObserver;
  readonly #events: ClientEvents;
  readonly #watch: OperationWatch;
  readonly #documents: DocumentSession;
  readonly #recovery: HostRecovery;
  /** Aborted with the error that every later call gets. */
  readonly #termination = new AbortController();
  /**
   * Holds the running attempt as well as the finished connection, so concurrent callers share one
   * initialization. A failed attempt clears it, and the next caller starts anew.
   */
  #connection: Promise<RuntimeChannel> | undefined;
  /**
   * Undefined until the host has answered the initialize request. Until then no route is found and
   * entry formats are worked out without kernel extensions.
   */
  #capabilities: CapabilitiesManifest | undefined;
  /**
   * In milliseconds, and used both for describe calls and for the deadlines of documents, where 0
   * means none.
   */
  #operationTimeout = 0;
  #transcodeTimeout = 0;

  constructor({ transport, config }: RuntimeClientOptions) {
    this.#transport = transport;
    this.#config = config;
    this.#observer = new ClientOperationObserver(transport.label);
    this.#events = new ClientEvents(this.#observer);
    const { operationTimeoutRecovery: recovery, memoryHandle } = transport;
    // Only a terminable transport is stopped here; for the other kinds the callback does nothing.
    this.#recovery = new HostRecovery(() => {
      if (recovery.kind === 'terminable') recovery.terminate();
    });
    // Pairs the two sides of an overdue operation: a timeout makes the recovery expect an answer
    // for that id, and the terminal event for the same id calls that off.
    this.#watch = {
      observer: this.#observer,
      termination: this.#termination.signal,
      onTimeout: (operationId) => this.#recovery.expectAnswer(operationId),
      onTerminal: (operationId) => {
        this.#recovery.answered(operationId);
        this.#observer.terminal(operationId);
      },
    };
    const abortWord = memoryHandle?.signalBuffer && new Int32Array(memoryHandle.signalBuffer);
    this.#documents = new DocumentSession({
      ...this.#watch,
      onAdvance: () => this.#recovery.advanced(),
      operationTimeout: () => this.#operationTimeout,
      // With a shared signal buffer the abort word is changed directly in memory. Otherwise the
      // transport is asked to exchange the current word for the next one, and if it has no such
      // method nothing happens.
      signalAbort: (target, reason) => {
        if (abortWord) return void signalDocumentAbort(abortWord, target, reason);
        const { current, next } = documentAbortExchange(target, reason);
        transport.exchangeAbortWord?.(current, next);
      },
      takeBytes: transport.takeBytes,
      describe: (file, signal) => this.#describe({ file }, signal),
      entryFormat: (filename) => this.#entryFormat(filename),
      exportRoute: (format) => this.bestRouteFor(format),
    });
    // A transport that closes by itself ends the client too. After a call to terminate this finds
    // the signal aborted already and changes nothing.
    void transport.closed.then((close) => this.#end(close));
  }

  get capabilities(): CapabilitiesManifest | undefined {
    return this.#capabilities;
  }

  async connect(): Promise<void> {
    await this.#connected();
  }

  open({
    source,
    stage,
    parameters = {},
    evaluateOptions = {},
    watch = true,
    signal,
  }: OpenInput): RuntimeDocument {
    this.#termination.signal.throwIfAborted();
    const located = withStagedFiles(normalizeRuntimeSource(source), stage);
    const document = this.#documents.open(
      { ...located, parameters, evaluateOptions, watch },
      signal,
    );
    // The document is registered before the connection is requested, so a failing attempt finds it
    // among the open ones and passes the error on. The caller gets the document without waiting
    // for the host.
    this.#connected().catch(() => undefined); // the document tells
    return document;
  }

  async describe({ source, signal, ...request }: DescribeInput): Promise<DescribeResult> {
    return this.#describe({ ...request, ...normalizeRuntimeSource(source) }, signal);
  }

  async transcode({ signal, ...request }: TranscodeInput): Promise<TranscodeResult> {
    const { from, to } = request;
    const channel = await this.#connectedFor(signal);
    // Built after connecting, because the plugin is looked up in the manifest, which the first
    // connection brings.
    const call: ObservedCall<DeliveredTranscode, TranscodeResult> = {
      operation: 'transcode',
      facts: { format: to, sourceFormat: from, plugin: this.bestRouteFor(to)?.transcoderId },
      timeout: this.#transcodeTimeout,
      timeoutMessage: 'Transcoding timed out.',
      signal,
      // This signal is the one the observed call hands over, not the caller's signal of the same
      // name outside.
      send: (operationId, signal) =>
        channel.call('transcode', { ...request, operationId }, { signal }),
      // Only a successful answer carries files to take. An unsuccessful one is returned as a
      // result, not thrown.
      take: async (answer) =>
        answer.success
          ? { ...answer, data: await takeFiles(answer.data, this.#transport.takeBytes) }
          : answer,
    };
    return runObservedCall(call, this.#watch);
  }

  async snapshotSource({ source, signal, ...request }: SnapshotInput): Promise<SourceSnapshot> {
    const located = normalizeRuntimeSource(source);
    const channel = await this.#connectedFor(signal);
    // Runs without the watch, so it has no operation id and no deadline. The wait ends with the
    // answer, the caller's signal or the termination of the client.
    const answer = channel
      .call('snapshotSource', { ...request, ...located }, { signal })
      .catch(leaveToTermination);
    return waitWithAbort(this.#untilTermination(answer), signal);
  }

  bestRouteFor(format: string, request?: RouteRequest): CapabilityRoute | undefined {
    return this.#capabilities && bestRouteFor(this.#capabilities, format, request);
  }

  on<Name extends keyof RuntimeClientEvents>(
    event: Name,
    handler: (...args: RuntimeClientEvents[Name]) => void,
    settings?: WaitOptions,
  ): Unsubscribe {
    this.#termination.signal.throwIfAborted();
    return this.#events.subscribe(event, handler, settings);
  }

  observe(mode: ObservationMode): void {
    // The flag also decides which mode the initialize request sends, so a mode chosen before
    // connecting reaches the host with it.
    this.#observer.observing = mode === 'facts';
    this.#documents.link.tell('observe', { mode });
  }

  setOperationTimeout(milliseconds: number): void {
    this.#checkTimeout(milliseconds, 'Operation');
    this.#operationTimeout = milliseconds;
  }

  setTranscodeTimeout(milliseconds: number): void {
    this.#checkTimeout(milliseconds, 'Transcode');
    this.#transcodeTimeout = milliseconds;
  }

  async terminate(): Promise<void> {
    if (this.#termination.signal.aborted) return;
    // Ends the client before closing the transport. In the other order the close could arrive
    // first, and the documents would hear 'transport-closed' instead of 'terminated-by-caller'.
    this.#end();
    await this.#transport.close();
  }

  #connected(): Promise<RuntimeChannel> {
    const { signal } = this.#termination;
    // After termination no attempt is started. If none exists either, the caller is rejected with
    // the termination error.
    if (!signal.aborted) this.#connection ??= this.#initialize();
    return this.#untilTermination(this.#connection ?? Promise.reject(signal.reason));
  }

  async #initialize(): Promise<RuntimeChannel> {
    const { memoryHandle } = this.#transport;
    try {
      const channel = await this.#transport.open().catch(leaveToTermination);
      // Registered before the initialize request goes out, so that reports sent during
      // initialization already have a listener.
      this.#events.hearHost(channel);
      const request: InitializeRequest = {
        config: this.#config,
        observation: this.#observer.observing ? 'facts' : 'off',
        ...(memoryHandle && { memoryHandle }),
      };
      const { capabilities } = await channel
        .call('initialize', request, { transfer: portsOf(memoryHandle) })
        .catch(leaveToTermination);
      // The client may have been terminated while the host was answering. Throwing here keeps the
      // manifest from being set and the documents from being connected.
      this.#termination.signal.throwIfAborted();
      this.#capabilities = capabilities;
      this.#events.connected(capabilities);
      // Comes after the manifest is stored, since documents ask for entry formats and export
      // routes that are read from it.
      this.#documents.connect(channel);
      return channel;
    } catch (error) {
      // Cleared before the documents hear of the failure: somebody who reopens a model in response
      // must start a new attempt, not join the failed one.
      this.#connection = undefined;
      this.#documents.terminate(error, { type: 'rejected', error });
      this.#events.failedToConnect(error);
      throw error;
    }
  }

  async #describe(
    request: Omit<DescribeRequest, 'operationId'>,
    signal: AbortSignal | undefined,
  ): Promise<DescribeResult> {
    const channel = await this.#connectedFor(signal);
    const call: ObservedCall<DescribeResult, DescribeResult> = {
      operation: 'describe',
      facts: { entryFormat: this.#entryFormat(request.file.filename) },
      timeout: this.#operationTimeout,
      timeoutMessage: 'Document description timed out.',
      signal,
      send: (operationId, signal) =>
        channel.call('describe', { ...request, operationId }, { signal }),
      take: async (answer) => answer,
    };
    return runObservedCall(call, this.#watch);
  }

  async #connectedFor(signal: AbortSignal | undefined): Promise<RuntimeChannel> {
    // An aborted signal ends only this caller's wait; the shared connection attempt goes on for
    // the others.
    const channel = await waitWithAbort(this.#connected(), signal);
    // The signal may abort just as the connection is ready, so it is checked once more before the
    // caller sends anything.
    if (signal?.aborted) throw new OperationAbortedError();
    return channel;
  }

  #untilTermination<Value>(pending: Promise<Value>): Promise<Value> {
    return untilAborted(pending, this.#termination.signal);
  }

  #entryFormat(filename: string): string | undefined {
    const kernels = this.#capabilities?.registrations.filter(({ kind }) => kind === 'kernel') ?? [];
    const extensions = kernels.flatMap((kernel) => kernel.extensions);
    return entryFormatOf(filename, extensions);
  }

  #checkTimeout(milliseconds: number, kind: 'Operation' | 'Transcode'): void {
    if (!Number.isFinite(milliseconds) || milliseconds < 0) {
      throw new TypeError(`${kind} timeout must be a finite nonnegative number.`);
    }
    // Turning a timeout off is possible on every transport: 0 passes both checks. A value such as
    // 5000 is refused where recovery is unsupported, and -1, NaN or Infinity are refused
    // everywhere.
    if (milliseconds > 0 && this.#transport.operationTimeoutRecovery.kind === 'unsupported') {
      throw new TypeError(
        `This transport cannot enforce a wall-clock ${kind.toLowerCase()} deadline.`,
      );
    }
  }

  /**
   * The signal is aborted first, so code that reacts to a terminated document finds the client
   * already ended and cannot open another. The events are disposed last, after the documents have
   * settled their operations.
   */
  #end(close?: RuntimeCloseRecord): void {
    if (this.#termination.signal.aborted) return;
    const error = new RuntimeTerminatedError(close);
    this.#termination.abort(error);
    this.#recovery.stop();
    const reason: TerminationReason = close
      ? { type: 'transport-closed', close }
      : { type: 'terminated-by-caller' };
    this.#documents.terminate(error, reason);
    this.#events.dispose();
  }
}

/**
 * Lists what must be transferred along with the memory handle. Absent ports are left out, because
 * a transfer list may hold only objects; without a handle the list is empty.
 */
function portsOf({ fileSystemPort, computeStorePort }: RuntimeMemoryHandle = {}): object[] {
  return [fileSystemPort, computeStorePort].filter((port) => port !== undefined);
}
