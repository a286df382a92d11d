import { CodedError, codeOf, messageOf } from '@zorlen/core';
import { z } from 'zod';

export const wireVersion = 1;

const correlationId = z.string().min(1);
const wireError = z.object({ m: z.string(), c: z.string() });

function frame<Kind extends string, Fields extends z.ZodRawShape>(kind: Kind, fields: Fields) {
  return z.object({ v: z.literal(wireVersion), k: z.literal(kind), ...fields });
}

/**
 * Every frame that two of our processes exchange, one option for each kind. Calls and streams carry
 * the id `i` that the client gave them.
 */
const wireMessageSchema = z.discriminatedUnion('k', [
  // client to server
  frame('rq', { i: correlationId, n: z.string(), a: z.unknown() }),
  frame('ss', { i: correlationId, n: z.string(), a: z.unknown() }),
  /** Drops the stream `i`, or aborts the call `i`, which is still answered. */
  frame('su', { i: correlationId }),
  /** The reader has come past the oldest event of stream `i` that was marked with `m`. */
  frame('fa', { i: correlationId }),
  /** How many events, and of how many bytes, each later stream may run ahead of its reader. */
  frame('fw', { c: z.int().positive(), b: z.int().positive() }),

  // server to client
  z.discriminatedUnion('o', [
    frame('lh', { o: z.literal(1), d: z.unknown() }),
    frame('lh', { o: z.literal(0), e: wireError }),
  ]),
  frame('lk', {}),
  z.discriminatedUnion('o', [
    frame('rs', { i: correlationId, o: z.literal(1), d: z.unknown() }),
    frame('rs', { i: correlationId, o: z.literal(0), e: wireError }),
  ]),
  frame('rp', { i: correlationId, d: z.unknown() }),
  /** `m` asks for an "fa" once this event was read. */
  frame('sn', { i: correlationId, d: z.unknown(), m: z.literal(1).optional() }),
  frame('sc', { i: correlationId }),
  frame('se', { i: correlationId, e: wireError }),
  frame('lb', { r: z.string() }),

  // either way
  frame('nt', { n: z.string(), a: z.unknown() }),
]);

export type WireMessage = z.infer<typeof wireMessageSchema>;
export type WireError = z.infer<typeof wireError>;
export type FrameKind = WireMessage['k'];
type FrameOf<Kind extends FrameKind> = Extract<WireMessage, { k: Kind }>;

export type RequestFrame = FrameOf<'rq'>;
export type ResponseFrame = FrameOf<'rs'>;
export type ProgressFrame = FrameOf<'rp'>;
export type SubscribeFrame = FrameOf<'ss'>;
export type StreamEventFrame = FrameOf<'sn'>;
export type StreamCompleteFrame = FrameOf<'sc'>;
export type StreamErrorFrame = FrameOf<'se'>;
export type UnsubscribeFrame = FrameOf<'su'>;
export type NotifyFrame = FrameOf<'nt'>;
export type HelloFrame = FrameOf<'lh'>;
export type KeepaliveFrame = FrameOf<'lk'>;
export type ByeFrame = FrameOf<'lb'>;
export type FlowAckFrame = FrameOf<'fa'>;
export type FlowWindowFrame = FrameOf<'fw'>;

export interface VersionMismatch {
  readonly expected: typeof wireVersion;
  readonly received: unknown;
  readonly kind: FrameKind;
}

/** Whether the value is a readable frame. A known kind of another version is reported. */
export function isWireMessage(
  value: unknown,
  onVersionMismatch?: (mismatch: VersionMismatch) => void,
): value is WireMessage {
  const result = wireMessageSchema.safeParse(value);
  if (result.success) return true;
  if (typeof value !== 'object' || value === null) return false;
  const { v: received, k: kind } = value as { v?: unknown; k?: unknown };
  const kindIsKnown =
    typeof kind === 'string' && !result.error.issues.some(({ path }) => path[0] === 'k');
  if (received !== wireVersion && kindIsKnown) {
    onVersionMismatch?.({ expected: wireVersion, received, kind: kind as FrameKind });
  }
  return false;
}

/** The error that settles the call or stream for which an unreadable frame was meant. */
export interface UnreadableAnswer {
  readonly k: string;
  readonly i: string;
  readonly e: WireError;
}

/** Answers a frame that failed `isWireMessage`, unless it doesn't say what it was meant for. */
export function unreadableAnswer(raw: unknown): UnreadableAnswer | undefined {
  if (typeof raw !== 'object' || raw === null) return undefined;
  const { v, k, i } = raw as { v?: unknown; k?: unknown; i?: unknown };
  if (typeof k !== 'string' || typeof i !== 'string' || i === '') return undefined;
  const e =
    v === wireVersion
      ? { m: `Unreadable "${k}" wire frame.`, c: 'FRAME_UNREADABLE' }
      : { m: versionMessage(v), c: 'WIRE_VERSION_UNSUPPORTED' };
  return { k, i, e };
}

export function toWireError(error: unknown): WireError {
  return { m: messageOf(error), c: codeOf(error) ?? 'REMOTE_ERROR' };
}

export function fromWireError({ m, c }: WireError): CodedError {
  return new CodedError(c, m);
}

export function versionMessage(received: unknown): string {
  // A peer's record may hold anything under `toString`, so it isn't asked for its text.
  const isObject = typeof received === 'object' && received !== null;
  const text = isObject ? Object.prototype.toString.call(received) : String(received);
  return `Wire version ${text} is not supported; expected ${wireVersion}.`;
}
