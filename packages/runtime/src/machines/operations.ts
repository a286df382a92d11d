import { z } from 'zod';
import { machineFailureCodeSchema } from './failure-codes.ts';
import { identity, instant, json, maybe, message, record, requester, text } from './values.ts';

/** Whatever is sent to a machine: a control, a program, its start, a stop, or a control held down. */
export const operationKinds = ['action', 'transfer', 'start', 'stop', 'hold'] as const;
export type MachineOperationKind = (typeof operationKinds)[number];

const receiptOf = { operationId: identity, machineId: identity, observedAt: instant };

/** How an operation went. "unknown": it may have reached the machine, and nobody can tell yet. */
export const machineOperationReceiptSchema = z.discriminatedUnion('status', [
  record({
    ...receiptOf,
    kind: z.enum(operationKinds),
    status: z.literal('accepted'),
    /** The procedure that an action started. */
    activityId: maybe(identity),
    /** The program that a transfer stored. */
    transferId: maybe(identity),
    /** The run that a start began. */
    runId: maybe(identity),
  }),
  record({
    ...receiptOf,
    kind: z.enum(operationKinds),
    status: z.literal('rejected'),
    code: machineFailureCodeSchema,
    message,
  }),
  record({
    ...receiptOf,
    kind: z.enum(operationKinds),
    status: z.literal('unknown'),
    reason: message,
  }),
]);
export type MachineOperationReceipt = z.infer<typeof machineOperationReceiptSchema>;

/**
 * "confirming": sent, but the machine hasn't shown the effect yet. "attention": it never did, and a person
 * should look.
 */
export const operationStates = [
  'planned',
  'sending',
  'accepted',
  'rejected',
  'confirming',
  'attention',
] as const;
export type MachineOperationState = (typeof operationStates)[number];

/** A recent operation, as those who watch its machine see it. */
export const machineOperationRecordSchema = record({
  operationId: identity,
  machineId: identity,
  kind: z.enum(operationKinds),
  inputDigest: identity,
  state: z.enum(operationStates),
  updatedAt: instant,
  receipt: maybe(machineOperationReceiptSchema),
  confirmingSince: maybe(instant),
  requestedBy: maybe(requester),
  approvedBy: maybe(requester),
  /** Somebody said that they stand at the machine. */
  attended: maybe(z.literal(true)),
  action: maybe(
    record({ componentId: identity, id: identity, label: text, activityId: maybe(identity) }),
  ),
});
export type MachineOperationRecord = z.infer<typeof machineOperationRecordSchema>;

/** What an action is asked to do. An approval is good for exactly this. */
export const machineActionIntentSchema = record({
  componentId: identity,
  action: identity,
  version: z.int().min(1),
  /** The run that the asker saw, which the action is about. */
  expectedRunId: identity.nullable(),
  parameters: json,
});
export type MachineActionIntent = z.infer<typeof machineActionIntentSchema>;

export type MachineRefusal = {
  readonly code: z.infer<typeof machineFailureCodeSchema>;
  readonly message: string;
};
