// What a machine reports: values of its components, and with them its whole state.

import { messageOf } from '@zorlen/core';
import { z } from 'zod';
import {
  capabilitiesShape,
  effectsSchema,
  machineRemedySchema,
  machineSafetySchema,
  machineStatusSchema,
  observationGroupSchema,
  type ObservationBudgets,
} from './manifest.ts';
import { machineOperationRecordSchema } from './operations.ts';
import {
  axisName,
  identity,
  instant,
  json,
  listOf,
  maybe,
  message,
  milliseconds,
  perAxis,
  quantity,
  record,
  slotAddress,
  text,
} from './values.ts';

const loadedMaterial = record({
  materialType: text,
  color: maybe(z.string().regex(/^#[0-9A-Fa-f]{6}(?:[0-9A-Fa-f]{2})?$/)),
  preset: maybe(record({ profileId: identity, settingId: z.string().max(128) })),
  brand: maybe(text),
  nozzleTemperature: maybe(record({ min: quantity, max: quantity })),
  calibration: maybe(
    z.discriminatedUnion('type', [
      record({ type: z.literal('default') }),
      record({ type: z.literal('profile'), profileId: identity }),
    ]),
  ),
});

const materialSlot = record({
  slot: slotAddress,
  state: z.enum(['loaded', 'empty', 'unknown']),
  identifiedBy: maybe(z.enum(['tag', 'person', 'unset', 'unknown'])),
  material: maybe(loadedMaterial),
  remainingPercent: maybe(z.number().min(0).max(100)),
  editing: maybe(record({ allowed: z.boolean(), duringRun: z.boolean(), reason: maybe(text) })),
});
export type MaterialSlot = z.infer<typeof materialSlot>;

const tableOf = <Row extends z.ZodType>(row: Row) =>
  record({ revision: identity, capacity: maybe(z.int().min(0)), rows: listOf(row) });

/** The value of one component, by its kind. */
const componentValueSchema = z.discriminatedUnion('kind', [
  record({ kind: z.literal('switch'), on: z.boolean() }),
  /** 1 is full, or as programmed: an override may go beyond. */
  record({ kind: z.literal('level'), ratio: z.number().min(0) }),
  record({ kind: z.literal('option'), option: identity }),
  record({
    kind: z.literal('readings'),
    values: listOf(record({ label: text, value: quantity, target: maybe(quantity) }), 64),
  }),
  record({ kind: z.literal('interlock'), state: z.enum(['safe', 'unsafe', 'unknown']) }),
  record({
    kind: z.literal('motion'),
    position: record({ work: perAxis, machine: maybe(perAxis) }),
    /** How far the machine knows where it is. */
    trust: z.enum(['homed', 'kept', 'lost', 'unknown']),
    workOffset: record({ id: identity, origin: maybe(perAxis) }),
    /** The axes whose limit switch is pressed. */
    limits: listOf(axisName, 16),
  }),
  record({
    kind: z.literal('spindle'),
    mode: z.enum(['off', 'clockwise', 'counterclockwise']),
    /** Turns a minute. */
    commanded: z.number(),
    actual: maybe(z.number()),
  }),
  record({
    kind: z.literal('tools'),
    current: maybe(z.int().min(0)),
    table: tableOf(
      record({
        tool: z.int().min(0),
        label: maybe(text),
        length: maybe(z.number()),
        diameter: maybe(z.number()),
      }),
    ),
  }),
  record({ kind: z.literal('probe'), connected: z.boolean(), triggered: z.boolean() }),
  record({
    kind: z.literal('material-system'),
    slots: listOf(materialSlot, 128),
    /** Which slot's material is in use, and which one is being changed to. */
    current: maybe(slotAddress),
    target: maybe(slotAddress),
    units: maybe(
      listOf(
        record({
          unitId: identity,
          humidityIndex: maybe(z.number()),
          temperature: maybe(quantity),
        }),
        32,
      ),
    ),
  }),
  record({ kind: z.literal('vendor'), type: identity, data: maybe(json) }),
]);
export type ComponentValue = z.infer<typeof componentValueSchema>;

/** One component's observed value. A component has at most one of each group. */
export const componentObservationSchema = record({
  componentId: identity,
  group: observationGroupSchema,
  receivedAt: instant,
  /** The time from which nobody knows whether the value still holds. */
  validUntil: maybe(instant),
  value: componentValueSchema,
});
export type ComponentObservation = z.infer<typeof componentObservationSchema>;

const runStates = [
  'starting',
  'running',
  'paused',
  'finishing',
  'completed',
  'cancelled',
  'failed',
  'unknown',
] as const;

/** A program that the machine runs, or ran last. */
const machineRunSchema = record({
  runId: identity,
  /** The job that it belongs to, where the driver knows. */
  jobId: maybe(identity),
  /** "external": it wasn't started from this application. */
  origin: z.enum(['qiv', 'external']),
  delivery: z.enum(['stored', 'streamed']),
  state: z.enum(runStates),
  paused: maybe(
    record({ by: z.enum(['program', 'person', 'agent', 'machine']), reason: maybe(text) }),
  ),
  program: maybe(record({ name: text })),
  startedAt: maybe(instant),
  endedAt: maybe(instant),
  progress: record({
    /** "queued": lines taken by the machine, which may not have run yet. */
    basis: z.enum(['executed', 'queued']),
    fraction: maybe(z.number().min(0).max(1)),
    elapsed: maybe(milliseconds),
    remaining: maybe(milliseconds),
    counters: listOf(
      record({ id: identity, label: text, current: z.number(), total: maybe(z.number()) }),
      16,
    ),
  }),
  stage: maybe(text),
});
export type MachineRun = z.infer<typeof machineRunSchema>;

const liveRunStates: ReadonlySet<MachineRun['state']> = new Set([
  'starting',
  'running',
  'paused',
  'finishing',
]);
export const isLiveRun = (run: MachineRun | undefined): run is MachineRun =>
  run !== undefined && liveRunStates.has(run.state);

/** A procedure in progress, which may need a person in between. */
const machineActivitySchema = record({
  activityId: identity,
  componentId: identity,
  kind: identity,
  label: text,
  runId: maybe(identity),
  operationId: maybe(identity),
  state: z.enum(['in-progress', 'needs-person', 'succeeded', 'failed', 'unknown']),
  steps: listOf(
    record({
      id: identity,
      label: text,
      actor: z.enum(['machine', 'person']),
      state: z.enum(['todo', 'active', 'done', 'skipped']),
    }),
    64,
  ),
  progress: maybe(z.number().min(0).max(1)),
  message: maybe(message),
  /** The action that ends it. */
  cancel: maybe(record({ componentId: identity, action: identity })),
  /** A question to the person, answered by the action "interaction.respond". */
  awaiting: maybe(
    record({
      kind: z.literal('confirmation'),
      promptId: identity,
      label: text,
      answers: listOf(
        record({ id: identity, label: text, role: z.enum(['confirm', 'retry', 'cancel']) }),
        16,
      ),
      effects: effectsSchema,
      safety: machineSafetySchema,
    }),
  ),
});
export type MachineActivity = z.infer<typeof machineActivitySchema>;

export const machineCheckSchema = record({
  id: identity,
  label: text,
  state: z.enum(['passed', 'attention', 'blocked', 'unknown']),
  source: z.enum(['observed', 'computed']),
  detail: maybe(message),
  remedy: maybe(machineRemedySchema),
});
export type MachineCheck = z.infer<typeof machineCheckSchema>;

/** Whether the machine takes an action or hold now. What isn't listed counts as available. */
const machineAvailabilitySchema = z.discriminatedUnion('state', [
  record({ componentId: identity, id: identity, state: z.literal('available') }),
  record({
    componentId: identity,
    id: identity,
    state: z.literal('unavailable'),
    code: identity,
    message,
    remedy: maybe(machineRemedySchema),
  }),
]);
export type MachineAvailability = z.infer<typeof machineAvailabilitySchema>;

const machineAlertSchema = record({
  code: identity,
  severity: maybe(z.enum(['warning', 'serious', 'fatal'])),
  message,
  /** The address of a page that tells more. */
  reference: maybe(message),
  blocks: z.enum(['nothing', 'run', 'motion', 'everything']),
  remedies: maybe(listOf(machineRemedySchema, 16)),
});
export type MachineAlert = z.infer<typeof machineAlertSchema>;

const snapshotShape = {
  /** Anything but "connected" ends the session. */
  connection: z.enum(['connected', 'disconnected', 'occupied']),
  observedAt: instant,
  state: record({
    status: machineStatusSchema,
    /** The machine's own word. */
    native: maybe(text),
    reason: maybe(text),
  }),
  run: maybe(machineRunSchema),
  components: listOf(componentObservationSchema),
  activities: listOf(machineActivitySchema, 16),
  checks: listOf(machineCheckSchema, 64),
  availability: listOf(machineAvailabilitySchema),
  alerts: listOf(machineAlertSchema, 256),
  /** The host adds the operations: a driver leaves them out. */
  operations: maybe(listOf(machineOperationRecordSchema, 64)),
};

/** Everything that a machine reports at one time. */
export const machineSnapshotSchema = record(snapshotShape);
export type MachineSnapshot = z.infer<typeof machineSnapshotSchema>;

/** What a connected machine says it is. */
export const machineDescriptorSchema = record({
  id: identity,
  name: text,
  vendor: text,
  model: text,
  firmware: text,
  capabilities: record({
    ...capabilitiesShape,
    // The host adds these.
    revision: maybe(identity),
    incarnation: maybe(z.string().max(256)),
    qualifications: maybe(listOf(identity, 64)),
  }),
});
export type MachineDescriptor = z.infer<typeof machineDescriptorSchema>;
export type MachineCapabilities = MachineDescriptor['capabilities'];

/** Components are parsed one by one later on, so that a faulty one costs no other. */
const uncheckedComponents = listOf(z.unknown());

/** One item of a session's stream of reports. */
export const machineObservationSchema = z.discriminatedUnion('type', [
  record({
    type: z.literal('snapshot'),
    snapshot: record({ ...snapshotShape, components: uncheckedComponents }),
  }),
  /** Only the components that changed. */
  record({ type: z.literal('changed'), observedAt: instant, components: uncheckedComponents }),
]);
export type MachineObservation =
  | { readonly type: 'snapshot'; readonly snapshot: MachineSnapshot }
  | {
      readonly type: 'changed';
      readonly observedAt: string;
      readonly components: readonly ComponentObservation[];
    };

/** Names an observation within a report. */
export function componentKeyOf(observation: {
  readonly componentId: string;
  readonly group: string;
}): string {
  return `${observation.componentId}\0${observation.group}`;
}

/** Stamps the time until which observations hold. Those of an undeclared group stay as they are. */
export function withValidity(
  observations: readonly ComponentObservation[],
  budgets: ObservationBudgets,
): readonly ComponentObservation[] {
  return observations.map((observation) => {
    const budget = budgets[observation.group];
    if (!budget) return observation;
    const validUntil = new Date(
      Date.parse(observation.receivedAt) + budget.staleAfter,
    ).toISOString();
    return { ...observation, validUntil };
  });
}

export interface AdmittedObservations {
  readonly components: readonly ComponentObservation[];
  readonly refused: readonly RefusedObservation[];
}

export interface RefusedObservation {
  readonly componentId?: string;
  readonly group?: string;
  readonly error: Error;
}

/** Takes the observations that read. One component that says nonsense doesn't cost the others. */
export function admitComponentObservations(
  candidates: readonly unknown[],
  receivedAt: string,
): AdmittedObservations {
  const components = new Map<string, ComponentObservation>();
  const refused: RefusedObservation[] = [];
  for (const candidate of candidates) {
    const { data, error } = componentObservationSchema.safeParse(candidate);
    if (data) {
      // A component and group named twice: the later one holds.
      components.set(componentKeyOf(data), restamped(data, receivedAt));
    } else {
      refused.push({ ...namesOf(candidate), error: new Error(messageOf(error), { cause: error }) });
    }
  }
  return { components: [...components.values()], refused };
}

/** The driver's clock may differ; how long its value holds is kept. */
function restamped(observation: ComponentObservation, receivedAt: string): ComponentObservation {
  const { validUntil, receivedAt: reportedAt } = observation;
  if (reportedAt === receivedAt) return observation;
  if (validUntil === undefined) return { ...observation, receivedAt };
  const lasts = Date.parse(validUntil) - Date.parse(reportedAt);
  const until = new Date(Date.parse(receivedAt) + Math.max(0, lasts)).toISOString();
  return { ...observation, receivedAt, validUntil: until };
}

function namesOf(candidate: unknown): { componentId?: string; group?: string } {
  const { componentId, group } = (candidate ?? {}) as Record<string, unknown>;
  return {
    ...(typeof componentId === 'string' && { componentId: componentId.slice(0, 256) }),
    ...(typeof group === 'string' && { group: group.slice(0, 256) }),
  };
}
