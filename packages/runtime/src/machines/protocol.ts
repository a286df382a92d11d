/*
 * Describes in one table of zod schemas what may pass between the machines' host and its clients,
 * and derives the TypeScript types from that same table. A call pairs its arguments with one
 * result, while a stream pairs its arguments with the schema of a single event. The hello object
 * supplies the literals that the hello schema accepts, so both follow one version number. The list
 * of operation names is kept by hand next to the table: the compiler rejects a name that is in
 * neither `calls` nor `listens`, but a new entry has to be added to the list as well.
 */
import type { ProtocolSchemas } from '@zorlen/rpc';
import { z } from 'zod';
import type { MachineProviderDescriptor } from './definition.ts';
import {
  machineDirectoryCursorSchema,
  machineDirectoryEntrySchema,
  machineDirectorySnapshotSchema,
  parseMachineDirectoryFrame,
} from './directory.ts';
import {
  machineCandidateSchema,
  machineDiscoveryEventSchema,
  machineEndpointSchema,
} from './discovery.ts';
import { machineFailureCodeSchema } from './failure-codes.ts';
import {
  jobDecisionSchema,
  machineArtifactReferenceSchema,
  machineJobSchema,
  machineProgramSummarySchema,
} from './jobs.ts';
import { machineCheckSchema } from './observations.ts';
import {
  machineActionIntentSchema,
  machineOperationReceiptSchema,
  machineOperationRecordSchema,
} from './operations.ts';
import { machineStillSchema } from './still.ts';
import {
  identity,
  instant,
  json,
  listOf,
  maybe,
  message,
  milliseconds,
  record,
  requester,
} from './values.ts';

/** Grows with every change that an older end would misunderstand. */
export const machinesProtocolVersion = 3;
/**
 * The hello schema takes its server literal from here, and both take the version from the same
 * constant. With version 3, a hello that carries 2 fails to parse. `as const` keeps the exact
 * literal types, and freezing keeps the shared object from being changed at run time.
 */
export const machinesHello = Object.freeze({
  server: 'machines',
  protocolVersion: machinesProtocolVersion,
} as const);

/**
 * The annotation widens the type to a plain object, so the input of `list` and `listProviders` is
 * typed as `object` in `MachineCalls`.
 */
const nothing: z.ZodType<object, object> = record({});
/**
 * A bare shape and not a schema, so that it can be wrapped alone, as in `get`, or spread among
 * other fields, as in `checkJob`. A field added here becomes part of the arguments of each call
 * that uses it.
 */
const machine = { machineId: identity };
/** Tells who exactly asks. What they may do follows from the port they ask on. */
const asker = { requestedBy: maybe(requester) };
/**
 * False is allowed here, but an operation record takes only true, so a false has to be left out
 * when a record is made from these arguments.
 */
const attended = maybe(z.boolean());
/**
 * The code is an `identity` and not one of the machine failure codes, so `checkJob` can refuse
 * with a code outside that list. The refusal of `approveAction` is bound to the list.
 */
const refused = { code: identity, message };

/**
 * Checks no more than that the value is an object with a `manifest` key: `{ manifest: 1 }` passes,
 * and the descriptor type is then taken on trust. The null test has to come before `in`, because
 * `typeof null` is also 'object' and `in` throws on null.
 */
const provider = z.custom<MachineProviderDescriptor>(
  (value) => typeof value === 'object' && value !== null && 'manifest' in value,
  'Expected a provider',
);
/**
 * Takes unknown input and hands it to the directory's own parser, whose return type becomes the
 * event type of `watch`.
 */
const directoryFrame = z.unknown().transform((frame, context) => {
  // An ordinary exception thrown in a transform would escape even from `safeParse`. Caught here,
  // it becomes a normal validation failure of the frame.
  try {
    return parseMachineDirectoryFrame(frame);
  } catch (error) {
    context.addIssue({ code: 'custom', message: String(error) });
    // Satisfies the compiler without widening the output type. The issue added above already makes
    // the parse fail, so this value doesn't reach the caller as a frame.
    return z.NEVER;
  }
});

/** The protocol between the machines' host and those who watch and drive them: pages, and the agent's tools. */
export const machinesProtocolSchemas = {
  hello: record({
    server: z.literal(machinesHello.server),
    protocolVersion: z.literal(machinesProtocolVersion),
  }),
  calls: {
    listProviders: { args: nothing, result: listOf(provider) },
    beginBinding: {
      args: record({ candidate: machineCandidateSchema, name: z.string().max(256) }),
      result: z.discriminatedUnion('status', [
        record({ status: z.literal('bound'), machineId: identity }),
        /** The page goes on with the desktop shell, which takes the access code. */
        record({ status: z.literal('operator-action-required'), ceremonyId: identity }),
      ]),
    },
    removeBinding: {
      args: record(machine),
      result: record({ status: z.literal('removed'), machineId: identity }),
    },
    list: { args: nothing, result: machineDirectorySnapshotSchema },
    get: { args: record(machine), result: machineDirectoryEntrySchema },
    captureStill: { args: record(machine), result: machineStillSchema },
    checkJob: {
      args: record({
        ...machine,
        artifact: machineArtifactReferenceSchema,
        configuration: json,
      }),
      result: z.discriminatedUnion('status', [
        record({ status: z.literal('refused'), ...refused }),
        record({
          status: z.enum(['ready', 'blocked']),
          program: machineProgramSummarySchema,
          checks: listOf(machineCheckSchema, 64),
          configuration: json,
        }),
      ]),
    },
    requestJob: {
      args: record({
        ...machine,
        ...asker,
        jobId: identity,
        artifact: machineArtifactReferenceSchema,
        configuration: json,
        program: maybe(machineProgramSummarySchema),
      }),
      result: machineJobSchema,
    },
    listJobs: {
      args: record({ machineId: maybe(identity), projectId: maybe(identity) }),
      result: listOf(machineJobSchema, 10_000),
    },
    resolveJob: {
      args: record({
        jobId: identity,
        resolution: jobDecisionSchema,
        resolvedBy: maybe(requester),
      }),
      result: machineJobSchema,
    },
    withdrawJob: {
      args: record({ jobId: identity, resolvedBy: maybe(requester) }),
      result: machineJobSchema,
    },
    applyAction: {
      args: record({
        ...machine,
        ...asker,
        operationId: identity,
        ...machineActionIntentSchema.unwrap().shape,
        attended,
      }),
      result: machineOperationReceiptSchema,
    },
    approveAction: {
      args: record({
        ...machine,
        operationId: identity,
        approvedBy: maybe(requester),
        decision: z.enum(['approve', 'deny']),
        intent: machineActionIntentSchema,
      }),
      result: z.discriminatedUnion('status', [
        record({ status: z.literal('approved'), operationId: identity, expiresAt: instant }),
        record({ status: z.literal('denied'), operationId: identity }),
        record({ status: z.literal('refused'), code: machineFailureCodeSchema, message }),
      ]),
    },
    stop: {
      args: record({ ...machine, ...asker, operationId: maybe(identity) }),
      result: machineOperationReceiptSchema,
    },
    beginHold: {
      args: record({
        ...machine,
        ...asker,
        operationId: identity,
        componentId: identity,
        hold: identity,
        version: z.int().min(1),
        parameters: json,
        attended,
      }),
      result: z.discriminatedUnion('status', [
        /** Renew it well before `lease` milliseconds are over, or the host ends it. */
        record({ status: z.literal('held'), holdId: identity, lease: milliseconds }),
        record({ status: z.literal('ended'), receipt: machineOperationReceiptSchema }),
      ]),
    },
    renewHold: {
      args: record({ holdId: identity }),
      result: record({ status: z.enum(['held', 'ended']) }),
    },
    endHold: {
      args: record({ holdId: identity }),
      /** Null: there was no such hold any more. */
      result: machineOperationReceiptSchema.nullable(),
    },
    reconcileOperation: {
      args: record({ ...machine, operationId: identity }),
      result: machineOperationRecordSchema,
    },
    setTesting: {
      args: record({ ...machine, ...asker, enabled: z.boolean() }),
      result: machineDirectoryEntrySchema,
    },
  },
  listens: {
    discover: {
      args: record({
        providerId: identity,
        endpoint: maybe(machineEndpointSchema),
        configuration: json,
      }),
      event: machineDiscoveryEventSchema,
    },
    watch: {
      args: record({ cursor: maybe(machineDirectoryCursorSchema) }),
      event: directoryFrame,
    },
    watchJobs: {
      args: record({ machineId: maybe(identity), projectId: maybe(identity) }),
      event: machineJobSchema,
    },
  },
  notifies: {},
} satisfies ProtocolSchemas;

/**
 * Exact, because the table is checked with `satisfies` and not annotated: the names and the schema
 * of each entry survive for the mapped types below.
 */
export type MachinesProtocol = typeof machinesProtocolSchemas;

/** All that can be asked of the machines' host, in the order in which it is listed. */
export const machineOperationNames = [
  'listProviders',
  'discover',
  'beginBinding',
  'removeBinding',
  'list',
  'get',
  'watch',
  'captureStill',
  'checkJob',
  'requestJob',
  'listJobs',
  'watchJobs',
  'resolveJob',
  'withdrawJob',
  'applyAction',
  'approveAction',
  'stop',
  'beginHold',
  'renewHold',
  'endHold',
  'reconcileOperation',
  'setTesting',
] as const satisfies readonly (
  | keyof MachinesProtocol['calls']
  | keyof MachinesProtocol['listens']
)[];

/**
 * Follows the table by itself: a call added there appears here under the same name. The result of
 * `renewHold`, for instance, has a status of 'held' or 'ended'.
 */
export type MachineCalls = {
  readonly [Name in keyof MachinesProtocol['calls']]: {
    /**
     * The output type is the value after parsing, with transforms applied, and not what the sender
     * passed in.
     */
    readonly input: z.output<MachinesProtocol['calls'][Name]['args']>;
    readonly result: z.output<MachinesProtocol['calls'][Name]['result']>;
  };
};
/**
 * Describes one event of a stream, not the sequence of them.
 */
export type MachineStreams = {
  readonly [Name in keyof MachinesProtocol['listens']]: {
    readonly input: z.output<MachinesProtocol['listens'][Name]['args']>;
    /**
     * Matters for `watch`: its schema accepts unknown, so the input type would say nothing, while
     * the output type is the parsed frame.
     */
    readonly event: z.output<MachinesProtocol['listens'][Name]['event']>;
  };
};
