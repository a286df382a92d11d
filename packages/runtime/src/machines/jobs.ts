import { isContentDigest, type ContentDigest } from '@zorlen/core';
import { z } from 'zod';
import { machineCheckSchema } from './observations.ts';
import { machineOperationReceiptSchema } from './operations.ts';
import {
  identity,
  instant,
  json,
  jsonRecord,
  listOf,
  maybe,
  message,
  milliseconds,
  record,
  requester,
  text,
} from './values.ts';

const digest = z.custom<ContentDigest>(isContentDigest, 'Expected a digest');

/** The program file of a job, proved by its digest. */
export const machineArtifactReferenceSchema = record({
  projectId: identity,
  /** Inside the project folder. */
  path: z.string().min(1).max(4096),
  digest,
  length: z.int().min(0),
  mediaType: identity,
  contract: record({ id: identity, version: z.int().min(1) }),
  /** What of the file runs: a member of an archive, or the file itself by its path. */
  selectedMember: z.string().min(1).max(4096),
});
export type MachineArtifactReference = z.infer<typeof machineArtifactReferenceSchema>;

/** What is known of a program. Its facts depend on its process. */
export const machineProgramSummarySchema = record({
  name: text,
  facts: z.custom<{ readonly process: string; readonly [fact: string]: z.infer<typeof json> }>(
    (value) => jsonRecord.safeParse(value).success && typeof Object(value).process === 'string',
    'Expected the facts of a program',
  ),
  estimatedDuration: maybe(milliseconds),
});
export type MachineProgramSummary = z.infer<typeof machineProgramSummarySchema>;

const preparedFacts = {
  program: machineProgramSummarySchema,
  checks: listOf(machineCheckSchema, 64),
  /** What the preparation took for granted of the machine; a start is refused once it changed. */
  setup: json,
  /** The name that the machine stores the program under, for stored delivery. */
  remoteName: maybe(identity),
  /** What read the program. */
  parser: record({ id: identity, version: identity }),
  /** The driver's own data for the start. */
  providerData: json,
  observedAt: instant,
};

/** What a driver makes of a program before a person accepts its job. */
export const jobPreparationSchema = z.discriminatedUnion('status', [
  record({ ...preparedFacts, status: z.literal('ready') }),
  record({ ...preparedFacts, status: z.literal('blocked') }),
  record({ status: z.literal('refused'), code: identity, message, observedAt: instant }),
]);
export type JobPreparation = z.infer<typeof jobPreparationSchema>;

export const preparedJobSchema = record({
  preparedId: identity,
  machineId: identity,
  physicalMachineId: identity,
  artifact: machineArtifactReferenceSchema,
  remoteName: maybe(identity),
  parser: record({ id: identity, version: identity }),
  configurationDigest: digest,
  providerDataDigest: digest,
  setupDigest: digest,
  preparedAt: instant,
  expiresAt: instant,
  preparedDigest: digest,
});
export type PreparedJob = z.infer<typeof preparedJobSchema>;

/** A preparation as the store keeps it, one file each. */
export const preparedJobRecordSchema = record({
  version: z.literal(2),
  prepared: preparedJobSchema,
  providerId: identity,
  configuration: json,
  providerData: json,
});
export type PreparedJobRecord = z.infer<typeof preparedJobRecordSchema>;

export const jobStates = [
  'preparing',
  'awaiting-approval',
  'transferring',
  'starting',
  'confirming',
  'unknown',
  'awaiting-start',
  'started',
  'failed',
  'rejected',
  'withdrawn',
] as const;

/** A program that somebody asked to run on a machine. */
export const machineJobSchema = record({
  version: z.literal(1),
  jobId: identity,
  machineId: identity,
  artifact: machineArtifactReferenceSchema,
  configuration: json,
  requestedBy: requester,
  state: z.enum(jobStates),
  createdAt: instant,
  updatedAt: instant,
  program: machineProgramSummarySchema,
  checks: listOf(machineCheckSchema, 64),
  prepared: maybe(preparedJobSchema),
  transferOperationId: maybe(identity),
  startOperationId: maybe(identity),
  transferId: maybe(identity),
  receipt: maybe(machineOperationReceiptSchema),
  run: maybe(
    record({
      runId: identity,
      outcome: z.enum(['running', 'completed', 'cancelled', 'failed', 'unknown', 'interrupted']),
      endedAt: maybe(instant),
      progress: maybe(json),
    }),
  ),
  failure: maybe(record({ code: identity, message })),
  resolvedBy: maybe(requester),
});
export type MachineJob = z.infer<typeof machineJobSchema>;

/** What a person decides of a job that waits for them. */
export const jobDecisionSchema = z.discriminatedUnion('decision', [
  record({
    decision: z.literal('accept'),
    /** The preparation that they saw. */
    preparedDigest: digest,
    /** The ids of what they vouch for. */
    attestations: listOf(identity, 16),
    attended: maybe(z.boolean()),
  }),
  record({ decision: z.literal('decline') }),
  /** Has the machine look at the program with other values. It goes on waiting for the person. */
  record({ decision: z.literal('change'), configuration: json }),
]);
export type MachineJobDecision = z.infer<typeof jobDecisionSchema>;
