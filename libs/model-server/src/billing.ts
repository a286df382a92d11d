// Plays an account that pays for model calls, and the service that tells what each of them cost.

import type { IncomingMessage, ServerResponse } from 'node:http';

export interface PlayedBilling {
  /** The token of the account. Calls with another one aren't found. */
  readonly token?: string;
  /** Answers in place of the service: a receipt, an answer with a status, or none ever. */
  readonly receipt?: (
    attemptId: string,
    /** How often it was looked up, with this time. */
    lookups: number,
  ) => object | { readonly status: number; readonly body: object | string } | 'hang' | undefined;
}

/** What the service knows of one call. */
export interface Charge {
  readonly operationId: string;
  readonly state: 'pending' | 'terminal' | 'voided';
  readonly lookups: number;
}

const lookupPath = '/v1/billing/attempts/gateway/';

export class PlayedAccount {
  readonly charges = new Map<string, Charge>();
  readonly #billing: PlayedBilling;

  constructor(billing: PlayedBilling) {
    this.#billing = billing;
  }

  /** Notes the call before it is answered. One that was made or voided before is refused: it would be paid twice. */
  begin({ headers }: IncomingMessage, response: ServerResponse) {
    const attemptId = headers['x-qiv-attempt-id'];
    if (typeof attemptId !== 'string' || this.charges.has(attemptId)) {
      const message = 'A paid call needs an attempt id of its own.';
      reply(response, 409, { error: { type: 'INVALID_REQUEST', message } });
      return 'refused';
    }
    const operationId = `operation-${this.charges.size}`;
    this.charges.set(attemptId, { operationId, state: 'pending', lookups: 0 });
    response.setHeader('x-qiv-operation-id', operationId);
    return { end: () => this.#change(attemptId, { state: 'terminal' }) };
  }

  /** Whether the request was for the service. */
  async answer(path: string, request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    if (!path.startsWith(lookupPath)) return false;
    const attemptId = decodeURIComponent(path.slice(lookupPath.length));
    const { token, receipt } = this.#billing;
    if (token !== undefined && request.headers.authorization !== `Bearer ${token}`) {
      reply(response, 401, {});
      return true;
    }
    const isKnown = this.charges.has(attemptId);
    const lookups = (this.charges.get(attemptId)?.lookups ?? 0) + 1;
    // A call that wasn't made yet must not be made any more once somebody was told so.
    if (!isKnown) this.charges.set(attemptId, { operationId: '', state: 'voided', lookups });
    this.#change(attemptId, { lookups });
    const told = receipt?.(attemptId, lookups) ?? this.#receiptOf(attemptId);
    if (told === 'hang') return true;
    const { status = 200, body = told } = told as {
      readonly status?: number;
      readonly body?: object;
    };
    reply(response, status, body);
    return true;
  }

  #receiptOf(attemptId: string): object {
    const { state, operationId } = this.charges.get(attemptId)!;
    if (state === 'voided') return { state: 'not_found', voided: true };
    if (state === 'pending') return { state };
    return { state, operationId, receipt: { customerState: 'charged', chargedCreditAtoms: 1200 } };
  }

  #change(attemptId: string, changes: Partial<Charge>): void {
    this.charges.set(attemptId, { ...this.charges.get(attemptId)!, ...changes });
  }
}

function reply(response: ServerResponse, status: number, body: object | string): void {
  const isText = typeof body === 'string';
  response.writeHead(status, { 'content-type': isText ? 'text/html' : 'application/json' });
  response.end(isText ? body : JSON.stringify(body));
}
