/*
 * Keeps the calls that wait for an answer, each under its id, and settles their promises. `add`
 * stores the resolvers beside the call's name, which later picks the schema for the result.
 * Answers and failures both go through `#take`, which removes the entry first, so whichever comes
 * second finds nothing. Progress only looks the entry up and leaves it waiting.
 */
import { getOwn } from '@zorlen/core';
import type { ProtocolSchemas } from '../wire/protocol-schemas.ts';
import { fromWireError, type ProgressFrame, type ResponseFrame } from '../wire/wire-frames.ts';
import { validateWireFrame } from '../wire/wire-validation.ts';

interface PendingCall extends PromiseWithResolvers<unknown> {
  readonly name: string;
  readonly onProgress: ((frame: ProgressFrame) => void) | undefined;
}

/** The calls of a client that wait. Whoever takes one out settles it, so each is settled once. */
export class PendingCalls {
  readonly #schemas: ProtocolSchemas | undefined;
  readonly #calls = new Map<string, PendingCall>();

  constructor(schemas: ProtocolSchemas | undefined) {
    this.#schemas = schemas;
  }

  get ids(): string[] {
    // A copy, so that a loop over it can settle calls, which removes them from the map.
    return [...this.#calls.keys()];
  }

  add(id: string, call: Pick<PendingCall, 'name' | 'onProgress'>): Promise<unknown> {
    const result = Promise.withResolvers<unknown>();
    this.#calls.set(id, { ...call, ...result });
    return result.promise;
  }

  onProgress(frame: ProgressFrame): void {
    try {
      this.#calls.get(frame.i)?.onProgress?.(frame);
    } catch (error) {
      console.error('[rpc] a progress handler threw', error);
    }
  }

  onResponse(frame: ResponseFrame): void {
    const call = this.#take(frame.i);
    if (!call) return; // settled long ago
    // The entry is already gone, so a result that fails its check must reject here, or the caller
    // would wait forever.
    try {
      if (frame.o === 0) throw fromWireError(frame.e);
      const result = validateWireFrame({
        validator: this.#schemas && getOwn(this.#schemas.calls, call.name)?.result,
        site: 'client-call-result',
        entry: call.name,
        payload: frame.d,
      });
      call.resolve(result);
    } catch (error) {
      call.reject(error);
    }
  }

  /** Answers whether the call was still waiting. */
  fail(id: string, error: unknown): boolean {
    const call = this.#take(id);
    call?.reject(error);
    return call !== undefined;
  }

  #take(id: string): PendingCall | undefined {
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    return call;
  }
}
