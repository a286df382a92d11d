/*
 * Defines the three kinds of event that a journal of machine operations can hold, and checks
 * unknown values against them. The field `type` selects the schema, and the TypeScript types are
 * inferred from the schemas, so the two can't drift apart. Objects are strict: a field that isn't
 * listed here makes the event invalid.
 */
import {
  machineIdentity,
  machineInstant,
  machineOperationReceiptSchema,
  machineRequesterSchema,
  operationKinds,
  operationStates,
} from '@zorlen/runtime/machines';
import { isJsonValue, type JsonValue } from '@zorlen/core';
import { z } from 'zod';

const version = z.literal(1);
const json = z.custom<JsonValue>(isJsonValue, 'Expected a JSON value');

/**
 * An `exactOptional` field may be absent but not present as undefined. So `attended` is either
 * true or missing, and false is refused.
 */
const planned = z.strictObject({
  version,
  type: z.literal('machine-operation-planned'),
  machineId: machineIdentity,
  providerId: machineIdentity,
  physicalMachineId: machineIdentity,
  operationId: machineIdentity,
  kind: z.enum(operationKinds),
  inputDigest: machineIdentity,
  intent: json,
  requestedBy: machineRequesterSchema,
  approvedBy: z.exactOptional(machineRequesterSchema),
  attended: z.exactOptional(z.literal(true)),
  action: z.exactOptional(
    z.strictObject({ componentId: machineIdentity, id: machineIdentity, label: z.string() }),
  ),
  plannedAt: machineInstant,
});
export type PlannedEvent = Readonly<z.infer<typeof planned>>;

const sending = z.strictObject({
  version,
  type: z.literal('machine-operation-sending'),
  operationId: machineIdentity,
  observedAt: machineInstant,
});

const result = z.strictObject({
  version,
  type: z.literal('machine-operation-result'),
  operationId: machineIdentity,
  /** The answer itself, a restart of the host, what the machine reported, or what its driver knew. */
  source: z.enum(['attempt', 'recovery', 'observation', 'provider']),
  state: z.enum(operationStates),
  receipt: machineOperationReceiptSchema,
  observedAt: machineInstant,
});
export type ResultEvent = Readonly<z.infer<typeof result>>;

const journalEvent = z.discriminatedUnion('type', [planned, sending, result]);
/** One line in the log of a machine's operations. */
export type MachineJournalEvent = Readonly<z.infer<typeof journalEvent>>;

/**
 * Throws on a mismatch. As the `parse` of an event log it must not alter events: `decodeFrame`
 * encodes the result again and compares the text, so a default added to a schema would make older
 * lines count as corrupt.
 */
export function parseJournalEvent(value: unknown): MachineJournalEvent {
  return journalEvent.parse(value);
}
