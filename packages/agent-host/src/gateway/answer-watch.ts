import { bindResponse } from './billing.ts';
import {
  gatewayFailureFrame,
  gatewayResponseError,
  GatewayModelTransportError,
  streamFailureError,
} from './errors.ts';

const MAX_RELAYED_CHARACTERS = 64 * 1024; // the gateway's own failure stands at the end of a stream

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
  #operationId: string | undefined;

  /** The gateway names the operation under which it charges a funded call. */
  constructor({ isFunded }: { readonly isFunded: boolean }) {
    this.#isFunded = isFunded;
  }

  get operationId(): string | undefined {
    return this.#operationId;
  }

  readonly fetch: typeof globalThis.fetch = async (input, init) => {
    let response: Response;
    try {
      response = await fetch(input, init);
    } catch (error) {
      this.#cause = error;
      throw error;
    }
    this.#status = response.status;
    if (!response.ok) {
      this.#refusal = await gatewayResponseError(response.clone());
      return response;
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
    return new TransformStream({
      transform: (chunk, controller) => {
        controller.enqueue(chunk); // first, so that nobody waits for us
        this.#relayed = (this.#relayed + decoder.decode(chunk, { stream: true })).slice(
          -MAX_RELAYED_CHARACTERS,
        );
      },
    });
  }
}
