import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { LendPart } from './web-socket-link.ts';

/** Large parts of frames that wait in this process until their page fetches them, each once. */
export class LentParts {
  readonly #parts = new Map<string, { readonly bytes: Uint8Array; settle(): void }>();

  readonly lend: LendPart = (bytes) => {
    const name = randomBytes(16).toString('hex');
    const { promise: returned, resolve: settle } = Promise.withResolvers<void>();
    this.#parts.set(name, { bytes, settle });
    const takeBack = () => {
      this.#parts.delete(name);
      settle();
    };
    return { name, returned, takeBack };
  };

  /** Answers the page of this origin that asks for a part by its name. */
  answer({ method, url }: IncomingMessage, response: ServerResponse, origin: string): void {
    const name = url!.slice(1);
    const part = this.#parts.get(name);
    if (!part || method !== 'GET') {
      response.writeHead(404).end();
      return;
    }
    this.#parts.delete(name);
    response.once('close', part.settle);
    response.writeHead(200, {
      'access-control-allow-origin': origin,
      'cache-control': 'no-store',
      'content-type': 'application/octet-stream',
      'content-length': part.bytes.length,
      connection: 'close',
    });
    response.end(part.bytes);
  }
}
