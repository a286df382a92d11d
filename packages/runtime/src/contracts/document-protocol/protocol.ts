import { CodedError } from '@zorlen/core';
import type { ProtocolSchemas } from '@zorlen/rpc';
import { z } from 'zod';
import { runtimeCalls } from './calls.ts';
import { runtimeNotifications } from './notifications.ts';

/** Grows with every change that an older end would misunderstand. */
export const runtimeProtocolVersion = 1;

const hello = z.object({ v: z.number() });

/** How a client works the documents of a kernel host. */
export const runtimeDocumentProtocolSchemas = {
  hello,
  calls: runtimeCalls,
  listens: {},
  notifies: runtimeNotifications,
} satisfies ProtocolSchemas;

export type RuntimeDocumentProtocol = typeof runtimeDocumentProtocolSchemas;

export class TransportProtocolVersionError extends CodedError {
  readonly expected: number;
  readonly received: number;

  constructor(expected: number, received: number) {
    super(
      'TRANSPORT_PROTOCOL_VERSION_MISMATCH',
      `Runtime transport protocol version mismatch: expected ${expected}, received ${received}. ` +
        'Local and remote runtime versions must agree on the wire protocol — verify both ends ship the same @zorlen/runtime build.',
    );
    this.expected = expected;
    this.received = received;
  }
}

/** Refuses a host of another version by its hello. */
export function validateProtocolHeader({ v }: z.infer<typeof hello>): void {
  if (v !== runtimeProtocolVersion) {
    throw new TransportProtocolVersionError(runtimeProtocolVersion, v);
  }
}
