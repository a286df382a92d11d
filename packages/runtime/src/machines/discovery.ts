import { z } from 'zod';
import { identity, instant, maybe, record, text } from './values.ts';

export const machineEndpointSchema = z.discriminatedUnion('transport', [
  record({
    transport: z.literal('network'),
    /** A host name or an IP address. */
    address: z
      .string()
      .min(1)
      .max(253)
      .regex(/^[A-Za-z0-9.:_%-]+$/),
    port: maybe(z.int().min(1).max(65_535)),
    /** The network interface that it was heard on. */
    interface: maybe(text),
  }),
  record({ transport: z.literal('serial'), path: text }),
]);
export type MachineEndpoint = z.infer<typeof machineEndpointSchema>;

/** A machine that was found. Nothing that it claims is proven yet. */
export const machineCandidateSchema = record({
  /** Unique for its provider, and the same whenever the machine is found again. */
  id: identity,
  name: text,
  endpoint: machineEndpointSchema,
  claimedIdentity: record({ model: maybe(text), serial: maybe(identity) }),
  observedAt: instant,
  expiresAt: instant,
  /** The host adds this when it has the machine's access code already. */
  credential: maybe(z.literal('saved')),
});
export type MachineCandidate = z.infer<typeof machineCandidateSchema>;

const candidateLifetime = 5 * 60_000; // a person needs a while to choose one

/** How long a machine that was just found is offered. */
export function candidateTimes(
  observedAt: string,
): Pick<MachineCandidate, 'observedAt' | 'expiresAt'> {
  const expiresAt = new Date(Date.parse(observedAt) + candidateLifetime).toISOString();
  return { observedAt, expiresAt };
}

export const machineDiscoveryEventSchema = z.discriminatedUnion('type', [
  record({ type: z.literal('found'), candidate: machineCandidateSchema }),
  record({ type: z.literal('lost'), candidateId: identity }),
]);
export type MachineDiscoveryEvent = z.infer<typeof machineDiscoveryEventSchema>;
