import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { CodedError } from '@zorlen/core';
import { z } from 'zod';

const prefix = 'qiv-mcp-host-v1';
const LIFETIME_MILLISECONDS = 12 * 60 * 60 * 1000;

const claimsSchema = z.strictObject({
  v: z.literal(1),
  chatId: z.string().min(1),
  /** Names the session of the outside agent. */
  sessionKey: z.string().min(1),
  /** The run for which the capability was made. The session may serve later runs of the chat. */
  runId: z.string().min(1),
  allowedTools: z.array(z.string()),
  issuedAt: z.int(),
  expiresAt: z.int(),
});

export type HostMcpClaims = z.infer<typeof claimsSchema>;

/** Refuses a token without telling which check it has failed. */
export class HostMcpCapabilityError extends CodedError {
  constructor(message = 'A Qiv Host MCP capability is required.') {
    super('MCP_CAPABILITY_REFUSED', message);
  }
}

/** Makes and checks the tokens by which outside agents reach the tools. They end with this process. */
export class HostMcpCapabilities {
  readonly #key = randomBytes(32);
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  mint(
    { runId, chatId }: Pick<HostMcpClaims, 'runId' | 'chatId'>,
    allowedTools: readonly string[],
  ): { readonly token: string; readonly expiresAt: string } {
    const issuedAt = this.#now();
    const expiresAt = issuedAt + LIFETIME_MILLISECONDS;
    const sessionKey = randomBytes(16).toString('base64url');
    const claims: HostMcpClaims = {
      v: 1,
      chatId,
      sessionKey,
      runId,
      allowedTools: [...allowedTools],
      issuedAt,
      expiresAt,
    };
    const encoded = Buffer.from(JSON.stringify(claims)).toString('base64url');
    return {
      token: [prefix, encoded, this.#sign(encoded)].join('.'),
      expiresAt: new Date(expiresAt).toISOString(),
    };
  }

  /** The claims of a token that holds now. */
  verify(token: string): HostMcpClaims {
    return this.verifyLeased(token, () => false);
  }

  /** Does the same as `verify`, but lets a session go on with its work after its token has expired. */
  verifyLeased(token: string, isAtWork: (sessionKey: string) => boolean): HostMcpClaims {
    const claims = this.#verifySigned(token);
    if (this.#now() < claims.expiresAt || isAtWork(claims.sessionKey)) return claims;
    throw new HostMcpCapabilityError();
  }

  #verifySigned(token: string): HostMcpClaims {
    const [start, encoded, signature, ...more] = token.split('.');
    if (start !== prefix || !encoded || !signature || more.length > 0) {
      throw new HostMcpCapabilityError();
    }
    const given = Buffer.from(signature, 'base64url');
    const own = Buffer.from(this.#sign(encoded), 'base64url');
    if (given.length !== own.length || !timingSafeEqual(given, own)) {
      throw new HostMcpCapabilityError();
    }
    const claims = claimsSchema.parse(JSON.parse(Buffer.from(encoded, 'base64url').toString()));
    const { issuedAt, expiresAt } = claims;
    if (issuedAt > this.#now() || expiresAt > issuedAt + LIFETIME_MILLISECONDS) {
      throw new HostMcpCapabilityError();
    }
    return claims;
  }

  #sign(encoded: string): string {
    return createHmac('sha256', this.#key).update(encoded).digest('base64url');
  }
}
