// What a row must hold to be understood. Whatever else it holds is kept.

import { z } from 'zod';
import { providerMessageSchema, userMessageSchema } from './messages.ts';
import type { RowType } from './rows.ts';

const id = z.string().min(1);
/**
 * The list may be empty, and so may the strings in it, unlike `id`.
 */
const ids = z.array(z.string());
const attempt = z.int().positive();

/**
 * The type is any non-empty text here, so the envelope of an unknown row type still passes.
 * Another version than 1 doesn't. The time must end in "Z": zod refuses an offset such as "+02:00"
 * by default.
 */
const envelope = {
  type: id,
  version: z.literal(1),
  leaderEpoch: id,
  epoch: z.int().nonnegative().optional(),
  sequence: z.int().nonnegative(),
  recordedAt: z.iso.datetime(),
  runId: id,
  commandId: id.optional(),
  attempt: attempt.optional(),
};

export const rowEnvelopeSchema = z.looseObject(envelope);

/**
 * Its shape is also spread into the "history.rewound" row, so a field added here becomes a demand
 * on those rows as well as on the rewind of an admission.
 */
export const rewindSchema = z.looseObject({ retainedMessageIds: ids });

/**
 * Both fields may be absent, but one of a wrong type fails the whole row.
 */
const failure = {
  detail: z.looseObject({ code: z.string(), message: z.string() }).optional(),
  executed: z.boolean().optional(),
};
/**
 * Only these two texts are checked. Token counts and the rest pass through as they are, so their
 * types aren't assured.
 */
const compaction = z.looseObject({ lane: z.string(), tier: z.string() }).optional();

/**
 * Later spreads win. The body can tighten the envelope: "turn.changed" makes `attempt` required,
 * though it's optional above. The literal type comes last because the envelope's `type` would
 * otherwise accept any non-empty text.
 */
const row = <Type extends RowType, Body extends z.core.$ZodLooseShape>(type: Type, body: Body) =>
  z.looseObject({ ...envelope, ...body, type: z.literal(type) });
/**
 * One schema can stand for several states, as for "paused" and "completed". The union below picks
 * its member by `state`, so no state may be listed in two of them.
 */
const lifecycle = <State extends string, Body extends z.core.$ZodLooseShape>(
  states: readonly [State, ...State[]],
  body: Body,
) => row('run.lifecycle', { ...body, state: z.literal(states) });

/**
 * The `Record` over `RowType` makes the compiler ask for a schema whenever a row type is added. In
 * the two unions, a state or action that isn't listed fails the row. A nudge must carry its
 * message, while a "terminate" row passes without one.
 */
export const rowSchemas: Readonly<Record<RowType, z.ZodType>> = {
  'run.lifecycle': z.discriminatedUnion('state', [
    // The admission is read by `admissionOf`: a run counts as admitted even when only a newer version knows how.
    lifecycle(['admitted'], {}),
    lifecycle(['running'], { placement: z.looseObject({ checkoutId: id }).optional() }),
    lifecycle(['paused', 'completed'], {}),
    lifecycle(['failed', 'cancelled'], failure),
  ]),
  'message.appended': row('message.appended', { message: providerMessageSchema }),
  'message.envelope-replaced': row('message.envelope-replaced', {
    messageId: id,
    replacement: providerMessageSchema,
    details: compaction,
  }),
  'safeguard.recorded': z.discriminatedUnion('action', [
    row('safeguard.recorded', {
      safeguardId: id,
      action: z.literal('nudge'),
      reason: z.string(),
      message: userMessageSchema,
    }),
    row('safeguard.recorded', {
      safeguardId: id,
      action: z.literal('terminate'),
      reason: z.string(),
    }),
  ]),
  'interrupt.recorded': row('interrupt.recorded', {
    interruptId: id,
    phase: z.enum(['requested', 'resolved']),
    reason: z.string(),
    payload: z.unknown(),
  }),
  'approval.spent': row('approval.spent', { interruptId: id, phase: z.string() }),
  'history.rewound': row('history.rewound', rewindSchema.shape),
  'history.compacted': row('history.compacted', {
    evictedMessageIds: ids,
    summary: providerMessageSchema,
    details: compaction,
  }),
  'turn.history-projection-committed': row('turn.history-projection-committed', {
    retainedMessageIds: ids,
    message: userMessageSchema,
    context: z.looseObject({}),
  }),
  'turn.changed': row('turn.changed', { turnId: id, chatId: id, attempt, checkoutId: id }),
  'turn.finalized': row('turn.finalized', {
    turnId: id,
    chatId: id,
    projectId: id,
    checkoutId: id,
    changedPaths: ids,
  }),
  'turn.failed': row('turn.failed', { turnId: id, chatId: id, reason: z.string(), code: id }),
  'turn.conflicted': row('turn.conflicted', { turnId: id, chatId: id, checkoutId: id }),
  'model.invocation-prepared': row('model.invocation-prepared', {
    attemptId: id,
    purpose: z.string(),
    modelId: z.string(),
  }),
  'model.invocation-bound': row('model.invocation-bound', { attemptId: id, operationId: id }),
  'model.invocation-settled': row('model.invocation-settled', { attemptId: id }),
};
