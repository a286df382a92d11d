import { isContentDigest, isPlainRecord, type ContentDigest, type JsonValue } from '@zorlen/core';
import type { ProtocolSchemas } from '@zorlen/rpc';
import type {
  ActionDigest,
  CanonicalAction,
  ComputeGetAnswer,
  ComputePinAnswer,
  ComputePutAnswer,
  ComputeStoreControl,
  ComputeStoreSession,
} from '@zorlen/runtime/compute';
import { z } from 'zod';

// The kernel hosts at the other end run model code, so what they send is checked, as far as the store doesn't do it
// itself. What the store answers is taken as it comes.
const actionDigest = z.custom<ActionDigest>((value) => typeof value === 'string');
const actionDigests = z.array(actionDigest).readonly();
const contentDigest = z.custom<ContentDigest>(isContentDigest);
const count = z.int().nonnegative();
const discovery = z.custom<JsonValue>((value) => value !== undefined).exactOptional();
const retention = z.object({ name: z.string() });

const answer = <Answer>() => z.custom<Answer>(isPlainRecord);
type Operation = (...args: never[]) => unknown;
type AnswerOf<Of extends Operation> = Awaited<ReturnType<Of>>;

export const computeStoreProtocol = {
  hello: z.unknown(),
  calls: {
    /** Begins a session in place of the one before. */
    open: { result: answer<Pick<ComputeStoreSession, 'generation' | 'durable'>>() },
    get: {
      args: z.object({
        digests: actionDigests,
        resident: actionDigests.exactOptional(),
        discovery,
        maxEntries: z.number(),
        maxBytes: z.number(),
        generation: count,
      }),
      result: answer<ComputeGetAnswer>(),
    },
    /** Contents come ahead of their entries, and in pieces, so that nothing waits behind a large one. */
    send: {
      args: z.object({
        put: count,
        pieces: z.array(
          z.object({
            digest: contentDigest,
            size: count,
            position: count,
            bytes: z.instanceof(Uint8Array),
          }),
        ),
      }),
      result: z.unknown(),
    },
    put: {
      args: z.object({
        put: count,
        entries: z.array(
          z.object({
            action: z.custom<CanonicalAction>(isPlainRecord),
            actionDigest,
            contentDigest,
            mediaType: z.string(),
            determinism: z.string(),
            requiredContent: z.array(contentDigest).readonly().exactOptional(),
          }),
        ),
        discovery,
        generation: count,
        durability: z.literal('disposable'),
      }),
      result: answer<ComputePutAnswer>(),
    },
    pin: {
      args: z.object({ digests: actionDigests, retention, generation: count }),
      result: answer<ComputePinAnswer>(),
    },
    release: {
      args: z.object({ retention }),
      result: answer<AnswerOf<ComputeStoreSession['release']>>(),
    },
    inspect: { result: answer<AnswerOf<ComputeStoreControl['inspect']>>() },
    clear: { result: answer<AnswerOf<ComputeStoreControl['clear']>>() },
    collect: { result: answer<AnswerOf<ComputeStoreControl['collect']>>() },
  },
  listens: {},
  notifies: {
    /** What was sent for a put isn't needed any more. */
    drop: z.object({ put: count }),
  },
} as const satisfies ProtocolSchemas;

type Calls = typeof computeStoreProtocol.calls;
export type ArgumentsFor<Name extends keyof Calls> = Calls[Name] extends {
  readonly args: infer Schema extends z.ZodType;
}
  ? z.output<Schema>
  : unknown;
export type ContentPiece = ArgumentsFor<'send'>['pieces'][number];
