import { deepFreeze, isJsonValue, type JsonValue } from '@zorlen/core';
import {
  machineCandidateSchema,
  machineDirectoryEntrySchema,
  machineIdentity,
  machineInstant,
  type MachineDescriptor,
  type MachineSnapshot,
  type ServiceTrust,
} from '@zorlen/runtime/machines';
import { z } from 'zod';

/** Names the machine's folder, too. */
export const machineIdSchema = z.string().regex(/^[a-z0-9][a-z0-9-]{0,79}$/);

const trust = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('system') }),
  z.strictObject({ type: z.literal('pinned'), certificate: z.string() }),
]) satisfies z.ZodType<ServiceTrust>;

const bindingRecord = z.strictObject({
  version: z.literal(2),
  id: machineIdSchema,
  /** Given by the person who bound it. */
  name: machineIdentity,
  providerId: machineIdentity,
  /** The machine's own identity, as it told it when it was bound. */
  physicalId: machineIdentity,
  candidate: machineCandidateSchema,
  configuration: z.custom<JsonValue>(isJsonValue, 'Expected a JSON value'),
  connection: z.strictObject({
    /** "none", or the reference of its access code. */
    secretRef: z.string(),
    serviceTrust: z.record(z.string(), trust),
  }),
  boundAt: machineInstant,
  testing: z.exactOptional(z.literal(true)),
  last: z.exactOptional(
    z.strictObject({ descriptor: z.unknown(), snapshot: z.unknown(), observedAt: machineInstant }),
  ),
});

type Parsed = z.infer<typeof bindingRecord>;

/** A bound machine, as its folder keeps it. */
export type MachineRecord = Readonly<Omit<Parsed, 'last'>> & {
  /** What it was and said last. */
  readonly last?: {
    readonly descriptor: MachineDescriptor;
    readonly snapshot: MachineSnapshot;
    readonly observedAt: string;
  };
};

/** What an earlier version remembered of a machine may not read any more: only that is given up. */
export function parseMachineBindingRecord(value: unknown): MachineRecord {
  const { last, ...binding } = bindingRecord.parse(value);
  if (!last) return deepFreeze(binding);
  const { data: entry } = machineDirectoryEntrySchema.safeParse({
    machineId: binding.id,
    name: binding.name,
    providerId: binding.providerId,
    descriptor: last.descriptor,
    snapshot: last.snapshot,
    freshness: 'stale',
  });
  if (!entry) return deepFreeze(binding);
  const { descriptor, snapshot } = entry;
  return deepFreeze({ ...binding, last: { descriptor, snapshot, observedAt: last.observedAt } });
}
