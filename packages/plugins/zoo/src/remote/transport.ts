/*
 * Opens a WebSocket, presents the token and passes decoded messages on once the engine has
 * accepted the session. Until then messages are held back, and initialize stays undecided through
 * #opening. Acceptance, refusal, an error, the timeout and disposal settle it through the same end
 * function, and the first of them wins. Subscribe before calling initialize to hear the first
 * messages. After a close or dispose nothing can be sent.
 */
import { debuglog } from 'node:util';
import { after, isPlainRecord, messageOf, Topic, type Unsubscribe } from '@zorlen/core';
import type { KernelLogger } from '@zorlen/runtime';
import { lentNetwork } from '@zorlen/runtime/kernel-services';
import { KclAuthError, KclConnectionError, KclError } from '../language/errors.ts';
import { decodeFrame, type EngineMessage, type ModelingRequest } from '../wire/envelopes.ts';
import { isMissingToken } from '../wire/failures.ts';
import { errorOfClose, type CloseErrors } from './close-codes.ts';

export interface TransportOptions {
  /** The engine's WebSocket. */
  readonly baseUrl: string;
  readonly closeErrors?: CloseErrors | undefined;
  /** Must reach nobody but the engine: no log, no error. */
  readonly token?: string | undefined;
  readonly logger: Pick<KernelLogger, 'debug' | 'warn' | 'error'>;
  /** Milliseconds that the engine has for accepting the session. */
  readonly authTimeout?: number;
}

const AUTH_MILLISECONDS = 30_000; // a service that has slept takes some seconds to wake

/** Shown by NODE_DEBUG=kcl-response. */
const logResponse = debuglog('kcl-response');

/** One WebSocket to the remote engine, for one session. Another session takes another transport. */
export class ZooWebSocketTransport {
  readonly #options: TransportOptions;
  readonly #messages = new Topic<EngineMessage>({ name: 'engine-messages' });
  readonly #closings = new Topic<void>({ name: 'engine-closings' });
  /**
   * Present from #attach to #detach. Its events are forgotten before it is closed, so a socket
   * given up on can't change the state any more.
   */
  #socket: { readonly webSocket: WebSocket; forgetEvents(): void } | undefined;
  /**
   * Set only while initialize is undecided.
   */
  #opening: { end(error?: KclError): void } | undefined;
  /**
   * Tells an engine that was never reached from a connection that broke later.
   */
  #hasOpened = false;
  #isConnected = false;
  /** What came before the engine accepted the session. */
  #held: EngineMessage[] = [];

  constructor(options: TransportOptions) {
    this.#options = options;
  }

  /** Whether the engine has accepted the session, and the socket is still open. */
  get connected(): boolean {
    return this.#isConnected;
  }

  /** Settles once the engine has accepted or refused the session. */
  async initialize(): Promise<void> {
    const { baseUrl, authTimeout = AUTH_MILLISECONDS } = this.#options;
    let webSocket: WebSocket;
    try {
      const url = withSmallPicture(baseUrl);
      // Uses the network lent by the runtime if there is one, otherwise the global WebSocket.
      webSocket = lentNetwork()?.openWebSocket(url) ?? new WebSocket(url);
    } catch (error) {
      // Also covers an address that can't be parsed.
      throw KclError.simple('io', messageOf(error));
    }
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const callOff = after(authTimeout, () => {
      // Comes first, so an acceptance that arrives late isn't heard after the timeout was told.
      this.#detach();
      this.#opening?.end(new KclAuthError('Authentication timeout', 408));
    });
    this.#opening = {
      end: (error) => {
        // Cleared at once, so a close event that follows an error or the acceptance finds nothing
        // left to settle.
        this.#opening = undefined;
        callOff();
        if (error) reject(error);
        else resolve();
      },
    };
    // Listens in the same turn in which the socket was made, so no event is lost.
    this.#attach(webSocket);
    return promise;
  }

  onMessage(handler: (message: EngineMessage) => void): Unsubscribe {
    return this.#messages.subscribe(handler);
  }

  /** Not called when `dispose` closes the socket. */
  onSocketClosed(handler: () => void): Unsubscribe {
    return this.#closings.subscribe(handler);
  }

  /** Throws when the socket isn't open. */
  sendRaw(request: ModelingRequest): void {
    this.#send(request);
  }

  /**
   * Detaching first keeps the close event from being heard. An initialize still under way is
   * rejected here, or it would wait until its timeout. Both topics end too, so the transport can't
   * be used again.
   */
  dispose(): void {
    this.#detach();
    this.#opening?.end(KclConnectionError.webSocketFailed('Transport disposed'));
    this.#isConnected = false;
    this.#held = [];
    this.#messages.dispose();
    this.#closings.dispose();
  }

  #attach(webSocket: WebSocket): void {
    // One signal removes all four listeners together.
    const events = new AbortController();
    const { signal } = events;
    // The default would deliver binary frames as Blobs, which #read doesn't take for bytes.
    webSocket.binaryType = 'arraybuffer';
    webSocket.addEventListener('open', () => this.#presentToken(), { signal });
    webSocket.addEventListener('message', ({ data }) => this.#receive(data), { signal });
    webSocket.addEventListener('close', (event) => this.#handleClose(event), { signal });
    webSocket.addEventListener('error', () => this.#handleError(webSocket), { signal });
    this.#socket = { webSocket, forgetEvents: () => events.abort() };
  }

  #detach(): void {
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.forgetEvents();
    socket?.webSocket.close(); // does nothing to a closed one
  }

  #presentToken(): void {
    const { token } = this.#options;
    this.#hasOpened = true;
    if (token === undefined) return; // the engine may want none
    this.#send({ type: 'headers', headers: { Authorization: `Bearer ${token}` } });
  }

  #send(record: object): void {
    const webSocket = this.#socket?.webSocket;
    // Before initialize and after #detach there is no socket, and the comparison with undefined
    // throws here as well.
    if (webSocket?.readyState !== WebSocket.OPEN) {
      throw new Error('The connection to the engine is not open.');
    }
    webSocket.send(JSON.stringify(record));
  }

  #receive(data: unknown): void {
    const message = this.#read(data);
    if (!message) return;
    const { record } = message;
    logResponse('Received message: %s', record['request_id']);
    // An acceptance counts only while the opening is undecided; a later one is emitted like other
    // messages.
    if (this.#opening && isAcceptance(message)) {
      // Set before anything is emitted, so handlers that send a command in reply find the
      // transport connected.
      this.#isConnected = true;
      this.#opening.end();
      const held = this.#held;
      this.#held = [];
      // The acceptance goes out before what was held. The loop ends before the code that awaits
      // initialize continues, since a promise resumes it only in a later step.
      for (const each of [message, ...held]) this.#messages.emit(each);
    } else if (this.#isConnected) {
      this.#messages.emit(message);
    } else {
      this.#held.push(message);
    }
    if (isMissingToken(record)) {
      this.#options.logger.debug(
        'Received auth_token_missing - ignoring as auth may succeed later',
      );
    }
  }

  #read(data: unknown): EngineMessage | undefined {
    // Binary frames become bytes, while text frames stay strings; decodeFrame gets either.
    const frame = data instanceof ArrayBuffer ? new Uint8Array(data) : data;
    let reason: string | undefined;
    try {
      const message = decodeFrame(frame);
      if (isPlainRecord(message?.record)) return message;
    } catch (error) {
      reason = messageOf(error);
    }
    // Also reached without an error, when a frame decodes to something that isn't a record; reason
    // is then undefined.
    this.#options.logger.warn('Received unknown message type:', {
      data: { type: typeof data, reason },
    });
    return undefined;
  }

  #handleClose({ code, reason }: CloseEvent): void {
    const { logger, closeErrors } = this.#options;
    logger.debug('WebSocket disconnected', { data: { code, reason } });
    this.#isConnected = false;
    this.#held = [];
    // Does nothing once the opening is settled. If an error event came first, its text stays the
    // one told.
    this.#opening?.end(errorOfClose({ code, reason }, closeErrors));
    this.#detach();
    // Comes last, so handlers find connected false and the socket gone. It also happens when the
    // engine closes before it has accepted the session.
    this.#closings.emit();
  }

  /** A close event follows, which does the rest. */
  #handleError({ readyState }: WebSocket): void {
    // readyState is the index into the list: 3 gives 'CLOSED'.
    const state = stateNames[readyState] ?? 'UNKNOWN';
    this.#options.logger.error('WebSocket error:', { data: { state } });
    this.#opening?.end(
      this.#hasOpened
        ? KclConnectionError.webSocketFailed(`Connection error occurred in state: ${state}`)
        : KclConnectionError.apiUnavailable('Unable to connect to the Zoo CAD API.'),
    );
  }
}

const stateNames = ['CONNECTING', 'OPEN', 'CLOSING', 'CLOSED'];

/** The engine also streams pictures of the scene, which nobody looks at. */
function withSmallPicture(baseUrl: string): URL {
  // Throws for an address that isn't a URL, which initialize turns into an 'io' error. Other
  // parameters of the address are kept.
  const url = new URL(baseUrl);
  url.searchParams.set('video_res_width', '256');
  url.searchParams.set('video_res_height', '256');
  return url;
}

/**
 * Success alone isn't enough, since answers to commands report it too; the type of the response
 * decides.
 */
function isAcceptance({ record }: EngineMessage): boolean {
  const { success, resp } = record;
  return success === true && isPlainRecord(resp) && resp['type'] === 'modeling_session_data';
}
