import { bindResponse } from './billing.ts';
import {
  gatewayFailureFrame,
  gatewayResponseError,
  GatewayModelTransportError,
  lateRefusalError,
  streamFailureError,
  toldFaultError,
} from './errors.ts';

const MAX_RELAYED_CHARACTERS = 64 * 1024; // why a stream was ended stands at its end
const MAX_ANSWER_BYTES = 64 * 1024 * 1024; // about twice what 128,000 tokens take with an event for each
/** Providers' clients read an event of the stream at once, and a list of millions of numbers takes gigabytes. */
const MAX_EVENT_BYTES = 8 * 1024 * 1024;
/** Brackets within each other in one event. Providers' clients need kilobytes for each. */
const MAX_OPEN_BRACKETS = 20_000;
const MAX_REDIRECTS = 5;
const MAX_REFUSAL_BYTES = 64 * 1024; // a sentence with details, or the beginning of a web page

/**
 * Sees the raw answer to one model call. Providers' clients tell failures by a text alone, which lacks the gateway's
 * code and what else it told.
 */
export class AnswerWatch {
  #refusal: GatewayModelTransportError | undefined;
  #cause: unknown;
  #status: number | undefined;
  #relayed = '';
  readonly #isFunded: boolean;
  readonly #fetch: typeof globalThis.fetch;
  #operationId: string | undefined;

  constructor({
    isFunded,
    fetch,
  }: {
    /** The gateway names the operation under which it charges a funded call. */
    readonly isFunded: boolean;
    readonly fetch: typeof globalThis.fetch;
  }) {
    this.#isFunded = isFunded;
    this.#fetch = fetch;
  }

  get operationId(): string | undefined {
    return this.#operationId;
  }

  readonly fetch: typeof globalThis.fetch = async (input, init) => {
    let response: Response;
    try {
      response = await this.#send(String(input), init);
    } catch (error) {
      this.#cause = error;
      throw error;
    }
    this.#status = response.status;
    if (!response.ok) {
      const refusal = new Response(
        response.body?.pipeThrough(firstBytes(MAX_REFUSAL_BYTES)),
        response,
      );
      this.#refusal = await gatewayResponseError(refusal.clone());
      return refusal;
    }
    if (this.#isFunded) {
      try {
        this.#operationId = bindResponse(response).operationId;
      } catch (error) {
        this.#refusal = error as GatewayModelTransportError;
        await response.body?.cancel();
        throw error;
      }
    }
    return new Response(response.body?.pipeThrough(this.#reading()), response);
  };

  /** Follows redirects within the same host alone: the key and the chat are for nobody else. */
  async #send(address: string, init: RequestInit | undefined): Promise<Response> {
    let place = new URL(address);
    for (let hops = 0; ; hops += 1) {
      const response = await this.#fetch(place.href, { ...init, redirect: 'manual' });
      const next = redirectOf(response, place);
      if (!next) return response;
      await response.body?.cancel();
      const isSafe = next.hostname === place.hostname && !isLessPrivate(next, place);
      const keepsMethod = response.status === 307 || response.status === 308;
      if (!isSafe || !keepsMethod || hops === MAX_REDIRECTS) {
        this.#refusal = otherAddress(place, next, response.status);
        throw this.#refusal;
      }
      place = next;
    }
  }

  /** Whether the stream of chat completions has told its end. */
  get isDone(): boolean {
    return /^data: *\[DONE\]/m.test(this.#relayed);
  }

  /** Why the call failed, of which the provider's client tells this. */
  failureOf(message: string): GatewayModelTransportError {
    const known =
      this.#refusal ??
      gatewayFailureFrame(this.#relayed, this.#status) ??
      lateRefusalError(this.#relayed) ??
      toldFaultError(this.#relayed);
    if (known) return known;
    const { code } = streamFailureError(message);
    return new GatewayModelTransportError({ code, message, cause: this.#cause });
  }

  #reading(): TransformStream<Uint8Array, Uint8Array> {
    const decoder = new TextDecoder();
    let received = 0;
    const events = new EventWatch();
    return new TransformStream({
      transform: (chunk, controller) => {
        received += chunk.byteLength;
        const refusal =
          received > MAX_ANSWER_BYTES
            ? unusableAnswer(megabytes(MAX_ANSWER_BYTES))
            : events.refusalOf(chunk);
        if (refusal) {
          this.#refusal = refusal;
          return controller.error(refusal);
        }
        controller.enqueue(chunk); // first, so that nobody waits for us
        this.#relayed = (this.#relayed + decoder.decode(chunk, { stream: true })).slice(
          -MAX_RELAYED_CHARACTERS,
        );
      },
    });
  }
}

/** People are told this, and nobody asks for such an answer again. */
function unusableAnswer(what: string): GatewayModelTransportError {
  const message = `The model’s answer has ${what}, so Qiv ended the call. Try again, or choose another model.`;
  return new GatewayModelTransportError({ code: 'INVALID_REQUEST', message });
}

const megabytes = (bytes: number) => `more than ${bytes / 1024 / 1024} MB`;

/** Looks for events that would keep their reader busy for minutes. An empty line ends an event. */
class EventWatch {
  #bytes = 0;
  /** Those in texts count too: there they are the input of a call. */
  #openBrackets = 0;
  #isLineEmpty = true;

  refusalOf(chunk: Uint8Array): GatewayModelTransportError | undefined {
    for (const byte of chunk) {
      this.#bytes += 1;
      if (byte === 0x0a) {
        if (this.#isLineEmpty) this.#bytes = this.#openBrackets = 0;
        this.#isLineEmpty = true;
      } else if (byte !== 0x0d) {
        this.#isLineEmpty = false;
        if (byte === 0x5b || byte === 0x7b) this.#openBrackets += 1;
        else if ((byte === 0x5d || byte === 0x7d) && this.#openBrackets > 0)
          this.#openBrackets -= 1;
      }
      if (this.#bytes > MAX_EVENT_BYTES) {
        return unusableAnswer(`${megabytes(MAX_EVENT_BYTES)} in one piece`);
      }
      if (this.#openBrackets > MAX_OPEN_BRACKETS) {
        return unusableAnswer('lists within lists without an end');
      }
    }
    return undefined;
  }
}

function redirectOf({ status, headers }: Response, from: URL): URL | undefined {
  const location = headers.get('location');
  if (status < 300 || status >= 400 || location === null) return undefined;
  return URL.parse(location, from.href) ?? undefined;
}

const isLessPrivate = (next: URL, before: URL) =>
  before.protocol === 'https:' && next.protocol !== 'https:';

function otherAddress(from: URL, { origin, pathname }: URL, status: number) {
  const address = origin + pathname.replace(/\/(?:messages|responses|chat\/completions)\/?$/, '');
  const message = `${from.host} sends Qiv to another address, ${address}. If you trust it, enter it as the provider’s address.`;
  return new GatewayModelTransportError({ code: 'INVALID_REQUEST', message, status });
}

/** Ends a body early, and the connection with it. */
function firstBytes(limit: number): TransformStream<Uint8Array, Uint8Array> {
  let left = limit;
  return new TransformStream({
    transform(chunk, controller) {
      controller.enqueue(chunk.subarray(0, left));
      left -= chunk.byteLength;
      if (left <= 0) controller.terminate();
    },
  });
}
