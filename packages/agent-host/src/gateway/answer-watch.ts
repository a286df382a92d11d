import { bindResponse } from './billing.ts';
import {
  gatewayFailureFrame,
  gatewayResponseError,
  GatewayModelTransportError,
  streamFailureError,
} from './errors.ts';

const MAX_RELAYED_CHARACTERS = 64 * 1024; // the gateway's own failure stands at the end of a stream
const MAX_ANSWER_BYTES = 64 * 1024 * 1024; // about twice what 128,000 tokens take with an event for each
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
      response = await this.#fetch(input, init);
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

  /** Why the call failed, of which the provider's client tells this. */
  failureOf(message: string): GatewayModelTransportError {
    const known = this.#refusal ?? gatewayFailureFrame(this.#relayed, this.#status);
    if (known) return known;
    const { code } = streamFailureError(message);
    return new GatewayModelTransportError({ code, message, cause: this.#cause });
  }

  #reading(): TransformStream<Uint8Array, Uint8Array> {
    const decoder = new TextDecoder();
    let received = 0;
    return new TransformStream({
      transform: (chunk, controller) => {
        received += chunk.byteLength;
        if (received > MAX_ANSWER_BYTES) {
          this.#refusal = endlessAnswer();
          return controller.error(this.#refusal);
        }
        controller.enqueue(chunk); // first, so that nobody waits for us
        this.#relayed = (this.#relayed + decoder.decode(chunk, { stream: true })).slice(
          -MAX_RELAYED_CHARACTERS,
        );
      },
    });
  }
}

function endlessAnswer(): GatewayModelTransportError {
  const limit = `${MAX_ANSWER_BYTES / 1024 / 1024} MB`;
  const message = `The model went on answering past ${limit}, so Qiv ended the call. Try again, or choose another model.`;
  return new GatewayModelTransportError({ code: 'MALFORMED_RESPONSE', message });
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
