/*
 * Matches the language library's commands with the engine's answers by command id. A command goes
 * out through the transport and waits in #pendingCommands until #route finds a message with its
 * request_id and completes or fails it. A timeout, a closed socket, an interruption and disposal
 * take commands from the same map, so whichever comes first decides and the later ones find
 * nothing. Answers to sent commands come back through the returned promise, those to fired
 * commands through sendResponse. Failures travel as JSON text.
 */
import { debuglog } from 'node:util';
import { encode } from '@msgpack/msgpack';
import { after, isPlainRecord, messageOf, type PlainRecord } from '@zorlen/core';
import type { KernelLogger } from '@zorlen/runtime';
import type { EngineManager } from '../wire/engine-connection.ts';
import { encodeAnswer, readModelingRequest, type ModelingRequest } from '../wire/envelopes.ts';
import {
  formatFailure,
  formatFailures,
  isMissingToken,
  type EngineFailure,
} from '../wire/failures.ts';
import type { ZooWebSocketTransport } from './transport.ts';

export interface BridgeOptions {
  readonly transport: Pick<
    ZooWebSocketTransport,
    'connected' | 'onMessage' | 'onSocketClosed' | 'sendRaw'
  >;
  /** Takes the answers to fired commands, also those that failed. The library waits for some of them. */
  sendResponse(answer: Uint8Array): Promise<void>;
  readonly logger: Pick<KernelLogger, 'warn'>;
  /** Milliseconds that the engine has for each command. */
  readonly commandTimeout?: number;
}

const COMMAND_MILLISECONDS = 10 * 60_000; // a command also waits for all that were sent before it

/** Shown by NODE_DEBUG=kcl-request. */
const logRequest = debuglog('kcl-request');

const SENT_TWICE = 'You are attempting to send the same command twice. Rejecting this attempt.';

interface PendingCommand {
  complete(answer: Uint8Array): void;
  /** Takes the text of a failure. */
  fail(failure: string): void;
  callOffTimeout(): void;
}

/** Sends the language library's commands to the remote engine, and brings each its answer. */
export class ZooEngineBridge implements EngineManager {
  readonly #options: BridgeOptions;
  /**
   * Keyed by command id. An entry stays until #take removes it, and after that the id may be used
   * again.
   */
  readonly #pendingCommands = new Map<string, PendingCommand>();
  /** What the library hasn't been told the end of. */
  readonly #unsettled = new Set<Promise<unknown>>();
  readonly #subscriptions: readonly (() => void)[];
  /**
   * While this is set, new commands are refused.
   */
  #interruption: EngineFailure | undefined;

  constructor(options: BridgeOptions) {
    const { transport } = options;
    this.#options = options;
    this.#subscriptions = [
      transport.onMessage(({ record }) => this.#route(record)),
      transport.onSocketClosed(() => {
        this.rejectAllPendingCommand({
          error_code: 'connection_problem',
          message: 'WebSocket closed',
        });
      }),
    ];
  }

  async sendModelingCommandFromWasm(id: string, _range: string, text: string): Promise<Uint8Array> {
    if (!this.#options.transport.connected) {
      const message = 'WebSocket not connected — call transport.initialize() first';
      throw formatFailure({ error_code: 'connection_problem', message });
    }
    if (this.#pendingCommands.has(id)) {
      throw formatFailure({ error_code: 'duplicate_command', message: SENT_TWICE });
    }
    if (this.#interruption) throw formatFailure(this.#interruption, id);
    // Comes before the command is registered, so a throw here leaves nothing pending.
    const request = readModelingRequest(text, id);
    // Registered before sending, so a failed send rejects the same promise as a later failure
    // would, and #take stops the timer with it.
    const answer = this.#expectAnswer(id, (promise) => promise);
    try {
      this.#send('send', request);
    } catch (error) {
      const failure = { error_code: 'send_failed', message: messageOf(error) };
      this.#take(id)?.fail(formatFailure(failure, id));
    }
    return answer;
  }

  /**
   * Throws at once if the command can't be sent. What goes wrong after that reaches the library as
   * an answer, because the caller gets no promise.
   */
  fireModelingCommandFromWasm(id: string, _range: string, text: string): void {
    try {
      const request = readModelingRequest(text, id);
      if (this.#pendingCommands.has(id)) throw new Error(SENT_TWICE);
      if (this.#interruption) throw new Error(this.#interruption.message);
      this.#send('fire', request);
    } catch (error) {
      const failure = { error_code: 'fire_modeling_cmd_failed', message: messageOf(error) };
      throw new Error(formatFailure(failure), { cause: error });
    }
    // Registering after the send is early enough: messages arrive in a later turn of the event
    // loop. A command that failed to go out never gets here, so the library isn't told of it
    // twice.
    void this.#expectAnswer(id, (answer) => this.#handToLibrary(answer));
  }

  async startNewSession(): Promise<void> {
    // The scene is cleared by a command.
  }

  /** Waits until the commands that are on their way now are answered, have failed or are given up. */
  async flushPending(): Promise<void> {
    // allSettled reads the set at the call, so commands sent while it waits don't prolong the
    // wait.
    await Promise.allSettled(this.#unsettled);
  }

  /** Fails the commands on their way and all later ones, until it is called with nothing. */
  interrupt(message: string | undefined): void {
    // With interrupt('stop'), pending commands fail with execution_interrupted and later ones are
    // refused with the same message. interrupt(undefined) only lifts the refusal; commands that
    // failed stay failed.
    this.#interruption =
      message === undefined ? undefined : { error_code: 'execution_interrupted', message };
    if (this.#interruption) this.rejectAllPendingCommand(this.#interruption);
  }

  rejectAllPendingCommand(reason: EngineFailure): void {
    // Goes over a copy of the ids, since #take deletes from the map during the loop.
    for (const id of Array.from(this.#pendingCommands.keys())) {
      this.#take(id)?.fail(formatFailure(reason, id));
    }
  }

  dispose(): void {
    this.rejectAllPendingCommand({ error_code: 'bridge_disposed', message: 'Bridge disposed' });
    for (const unsubscribe of this.#subscriptions) unsubscribe();
  }

  #send(verb: 'send' | 'fire', request: ModelingRequest): void {
    // The check saves turning each request into text when nobody reads the log.
    if (logRequest.enabled) logRequest('%s %s', verb, JSON.stringify(request));
    this.#options.transport.sendRaw(request);
  }

  #expectAnswer<Result>(
    id: string,
    receive: (answer: Promise<Uint8Array>) => Promise<Result>,
  ): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Uint8Array>();
    // For a sent command this is the answer itself. For a fired one it ends only after
    // sendResponse has ended, so flushPending also waits for the handover to the library.
    const settled = receive(promise);
    const forget = () => void this.#unsettled.delete(settled);
    this.#unsettled.add(settled);
    // Passing forget for both outcomes also marks a rejection as handled, even if the caller drops
    // the promise.
    settled.then(forget, forget);
    const { commandTimeout = COMMAND_MILLISECONDS } = this.#options;
    const callOffTimeout = after(commandTimeout, () => {
      const message = `Timed out waiting for response to commandId: ${id}`;
      this.#take(id)?.fail(formatFailure({ error_code: 'timeout', message }, id));
    });
    this.#pendingCommands.set(id, { complete: resolve, fail: reject, callOffTimeout });
    return settled;
  }

  /** Whoever takes a command has to complete or fail it. */
  #take(id: string): PendingCommand | undefined {
    const command = this.#pendingCommands.get(id);
    // Without this, the timer of a settled command could later fail a newer command with the same
    // id.
    command?.callOffTimeout();
    this.#pendingCommands.delete(id);
    return command;
  }

  async #handToLibrary(answer: Promise<Uint8Array>): Promise<void> {
    // sendResponse is called apart from its options object, so it must not rely on `this`.
    const { sendResponse, logger } = this.#options;
    // A failure is turned from JSON text into MessagePack, so the library gets bytes in either
    // case.
    const bytes = await answer.catch((failure: string) => encode(JSON.parse(failure)));
    try {
      await sendResponse(bytes);
    } catch (error) {
      logger.warn('The KCL library refused an answer of the engine', { data: messageOf(error) });
    }
  }

  #route(message: PlainRecord): void {
    if (isMissingToken(message)) return;
    const { request_id: id, success, resp } = message;
    // Messages without a text id, or whose command is already settled, find no command and
    // complete or fail nothing here.
    const command = typeof id === 'string' ? this.#take(id) : undefined;
    if (success !== true) {
      command?.fail(formatFailures(reasonsIn(message), String(id)));
      return;
    }
    const { type, data } = isPlainRecord(resp) ? resp : {};
    // An unknown type is only logged. The command is still completed, or it would wait until its
    // timeout.
    if (command && !knownTypes.has(type)) {
      this.#options.logger.warn('Unknown response type:', { data: type });
    }
    command?.complete(encode(message));
    // The batch has an id of its own, completed above; the commands inside it are looked up
    // separately by theirs.
    if (type === 'modeling_batch' && isPlainRecord(data)) this.#completeEach(data['responses']);
  }

  /** Commands of a batch may be waited for one by one. */
  #completeEach(responses: unknown): void {
    // For responses such as { a: { response: r } }, command a is completed with r wrapped as a
    // modeling answer, as if it had been sent alone. Ids that nobody waits for are passed over.
    for (const [id, entry] of Object.entries(isPlainRecord(responses) ? responses : {})) {
      const response = isPlainRecord(entry) ? entry['response'] : undefined;
      if (!response) continue;
      const data = { modeling_response: response };
      this.#take(id)?.complete(encodeAnswer(id, { type: 'modeling', data }));
    }
  }
}

const knownTypes = new Set<unknown>([
  'modeling',
  'modeling_batch',
  'export',
  'modeling_session_data',
]);

function reasonsIn({ errors }: PlainRecord): EngineFailure[] {
  // Gives an empty list when errors isn't an array, and drops entries that aren't records. A
  // numeric code such as 7 becomes '7'.
  const reasons = (Array.isArray(errors) ? errors : []).filter(isPlainRecord);
  return reasons.map(({ error_code: code, message }) => ({
    error_code: String(code),
    message: String(message),
  }));
}
