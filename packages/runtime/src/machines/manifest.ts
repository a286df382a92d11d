import { cloneBoundedJson, type BoundedJsonLimits } from '@zorlen/core';
import { z } from 'zod';
import type { ConfigurationManifest } from '../configuration/define-configuration.ts';
import { recordOf } from '../contracts/document-protocol/values.ts';
import {
  axisName,
  axisRange,
  identity,
  jsonRecord,
  listOf,
  maybe,
  message,
  milliseconds,
  quantity,
  record,
  text,
} from './values.ts';

/** The type of machine names the file of its saved settings, too. */
export const machineTypeIdSchema = z.string().regex(/^[a-z0-9][a-z0-9.-]{0,127}$/);

/** What a form for values is made from. */
const configuration = recordOf<ConfigurationManifest>();

export const machineStatuses = ['ready', 'active', 'held', 'alarm', 'unknown'] as const;
export type MachineStatus = (typeof machineStatuses)[number];
export const machineStatusSchema = z.enum(machineStatuses);

/** What a control may change. One without effects can harm nothing, so an agent may use it unasked. */
export const machineActionEffects = [
  'motion',
  'spindle',
  'emission',
  'thermal',
  'material',
  'coordinates',
  'run',
  'settings',
] as const;
export type MachineActionEffect = (typeof machineActionEffects)[number];
export const effectsSchema = listOf(z.enum(machineActionEffects), machineActionEffects.length);

const standardGroups = [
  'state',
  'position',
  'temperature',
  'material',
  'tools',
  'environment',
  'load',
  'accessories',
  'inputs',
] as const;

/** Kinds of observed values that go stale together. A vendor's own are named "vendor.group". */
export type ObservationGroup = (typeof standardGroups)[number] | `${string}.${string}`;
export const observationGroupSchema = z.custom<ObservationGroup>(
  (value) =>
    typeof value === 'string' &&
    ((standardGroups as readonly string[]).includes(value) ||
      /^[a-z][a-z0-9-]{0,63}(?:\.[a-z0-9-]{1,63})+$/.test(value)),
  'Expected an observation group',
);

/** What clears a problem: a person's hand, one of the machine's own actions, or stopping it. */
export const machineRemedySchema = z.discriminatedUnion('type', [
  record({ type: z.literal('person'), instruction: text }),
  record({
    type: z.literal('action'),
    componentId: identity,
    action: identity,
    /** What the action is used with, where only this helps. */
    parameters: maybe(jsonRecord),
  }),
  record({ type: z.literal('stop'), consequence: text }),
]);
export type MachineRemedy = z.infer<typeof machineRemedySchema>;

/** How a control leaves the machine, in single words: motion "halts", heaters "none". */
const machineOutcomeSchema = record({
  motion: text,
  spindle: text,
  emission: maybe(text),
  heaters: text,
  position: z.enum(['kept', 'may-be-lost']),
  recovery: listOf(machineRemedySchema, 16),
});
export type MachineOutcome = z.infer<typeof machineOutcomeSchema>;

/**
 * Who may use a control. "person": only a person may; "agent": the agent may too, and is approved by a
 * person where the control has effects. Attended: somebody has to stand at the machine.
 */
export const machineSafetySchema = record({
  authority: z.enum(['agent', 'person']),
  attended: z.boolean(),
  /** What has to be safe, such as a closed lid. */
  interlocks: listOf(identity, 32),
});
export type MachineSafety = z.infer<typeof machineSafetySchema>;

/** Whether a control was seen to work on a real machine. One that was only designed needs testing mode. */
const machineQualificationSchema = z.discriminatedUnion('status', [
  record({ status: z.literal('qualified'), profileId: identity }),
  record({ status: z.literal('designed'), reason: text }),
]);
export type MachineQualification = z.infer<typeof machineQualificationSchema>;

const control = {
  componentId: identity,
  id: identity,
  version: z.int().min(1),
  label: text,
  description: maybe(message),
  effects: effectsSchema,
  /** The states of the machine in which the control can be used. */
  when: listOf(machineStatusSchema, machineStatuses.length),
  safety: machineSafetySchema,
  /** What has to be known and fresh before the control is sent; `trusted`: the machine knows where it is. */
  requires: listOf(
    record({
      componentId: identity,
      group: observationGroupSchema,
      trusted: maybe(z.literal(true)),
    }),
    32,
  ),
  consequence: maybe(message),
  outcome: maybe(machineOutcomeSchema),
  /** "observation": the control counts as done once the machine reports it. */
  confirms: z.enum(['observation', 'acknowledgement']),
  qualification: machineQualificationSchema,
  /** The form of the control's parameters. */
  configuration,
};

/** A control that is used once. "idle": not while a program runs. "operation": about the program that runs. */
export const machineActionSchema = record({
  ...control,
  scope: z.enum(['idle', 'operation', 'any']),
});
export type MachineAction = z.infer<typeof machineActionSchema>;

/** A control that works only while a person keeps it pressed. */
export const machineHoldSchema = record({
  ...control,
  /** Milliseconds after which the host ends a hold that nobody renewed. */
  lease: milliseconds,
  /** The longest time, in milliseconds, that the machine may act on one renewal. */
  bound: milliseconds,
});
export type MachineHold = z.infer<typeof machineHoldSchema>;

/** A kind of program file that a machine runs. */
export const acceptedContainerSchema = record({
  contract: record({ id: identity, version: z.int().min(1) }),
  mediaType: identity,
  requiredMembers: listOf(text, 128),
  /** "plate": the first required member runs. "single": the file itself does. */
  payloadSelection: z.enum(['plate', 'single']),
  technology: identity,
  /** File names of such programs end so: ".gcode", ".gcode.3mf". */
  extensions: maybe(
    z
      .array(z.string().regex(/^\.[a-z0-9][a-z0-9.-]{0,15}$/))
      .min(1)
      .max(16)
      .refine((names) => new Set(names).size === names.length, 'Expected unique extensions')
      .readonly(),
  ),
});
export type MachineAcceptedContainer = z.infer<typeof acceptedContainerSchema>;

const attestation = record({ id: identity, label: text });
export type MachineAttestation = z.infer<typeof attestation>;

/** Every machine that takes programs asks for this before one starts. */
export const machineWorkAreaClearAttestation: MachineAttestation = Object.freeze({
  id: 'work-area-clear',
  label: 'The work area is clear',
});

/** What a driver says of its jobs; the form for starting one is added from its definition. */
const declaredJobs = {
  type: z.literal('supported'),
  accepts: z.array(acceptedContainerSchema).min(1).max(32).readonly(),
  /** "streamed": the host feeds the program all the time that it runs. */
  delivery: z.enum(['stored', 'streamed']),
  /** "at-machine": a person presses the machine's own start. */
  start: z.enum(['remote', 'at-machine']),
  attestations: listOf(attestation, 16),
  safety: record({ attended: z.boolean(), interlocks: listOf(identity, 32) }),
};
const noJobs = record({ type: z.literal('unsupported') });

const machineJobsSchema = z.discriminatedUnion('type', [
  noJobs,
  record({ ...declaredJobs, submission: configuration }),
]);
export type MachineJobsDeclaration = z.infer<typeof machineJobsSchema>;

const connectionSchema = record({
  transport: z.enum(['network', 'serial']),
  /** The machine serves one application at a time. */
  exclusive: z.boolean(),
  /** What opening the connection does to the machine; some controllers restart. */
  opening: z.enum(['nothing', 'resets']),
  /** How the machine is recognised: by its certificate, by what it says, or by its address alone. */
  identity: z.enum(['authenticated', 'reported', 'address']),
  /**
   * TLS services of the machine. Their certificates are pinned when it is bound. One with the id of a camera may be away
   * then: the driver gets no certificate of it, and the machine can be bound again.
   */
  services: maybe(
    // Without a port, it is the one that the machine was found at.
    listOf(record({ id: identity, label: text, port: maybe(z.int().min(1).max(65_535)) }), 16),
  ),
  /** "secret": a person enters the machine's access code. */
  credential: maybe(z.enum(['none', 'secret'])),
});

const axisSchema = record({
  id: axisName,
  label: maybe(text),
  /** The travel in machine coordinates: millimetres, or degrees of a rotary axis. */
  travel: maybe(axisRange),
  rotary: maybe(z.literal(true)),
});

export const machineComponentKinds = [
  'controller',
  'motion',
  'spindle',
  'laser',
  'heater',
  'toolhead',
  'tools',
  'probe',
  'material-system',
  'interlock',
  'light',
  'fan',
  'switch',
  'level',
  'sensor',
  'camera',
] as const;

const componentSchema = record({
  id: identity,
  label: text,
  kind: z.enum(machineComponentKinds),
  /** The axes that a "motion" moves. */
  axes: maybe(listOf(axisName, 16)),
  /** The nozzles of a "toolhead". */
  nozzles: maybe(
    listOf(record({ id: maybe(identity), diameter: quantity, material: maybe(text) }), 16),
  ),
  /** The feeders of a "material-system", and the toolheads that each reaches. */
  units: maybe(
    listOf(
      record({
        id: identity,
        label: text,
        kind: identity,
        slots: listOf(record({ id: identity, label: text }), 64),
      }),
      32,
    ),
  ),
  routes: maybe(listOf(record({ unitId: identity, toolheadIds: listOf(identity, 16) }), 32)),
});
export type MachineComponent = z.infer<typeof componentSchema>;

const fffProcess = record({
  type: z.literal('fff'),
  bed: record({
    /** The component that heats it. */
    heater: maybe(identity),
    plates: listOf(record({ id: identity, label: text }), 32),
  }),
});
const processSchema = z.discriminatedUnion('type', [
  fffProcess,
  record({ type: z.enum(['milling', 'laser', 'other']) }),
]);
export type MachineProcess = z.infer<typeof processSchema>;

export function fffProcessOf({ processes }: { readonly processes: readonly MachineProcess[] }) {
  return processes.find((process): process is z.infer<typeof fffProcess> => process.type === 'fff');
}

/** Observed values of a group are good for this many milliseconds. */
export type ObservationBudgets = {
  readonly [Group in ObservationGroup]?: { readonly staleAfter: number };
};
const observationBudgetsSchema = z
  .record(z.string(), record({ staleAfter: milliseconds }))
  .refine(
    (budgets) =>
      Object.keys(budgets).every((group) => observationGroupSchema.safeParse(group).success),
    'Expected observation groups',
  )
  .readonly() as unknown as z.ZodType<ObservationBudgets, ObservationBudgets>;

const qualificationProfile = record({
  id: identity,
  environment: z.enum(['hardware', 'simulation']),
  model: text,
  /** The firmware versions that it was seen with. */
  firmware: listOf(text, 64),
  attachments: listOf(text, 32),
  evidence: z.string().max(8192),
});
export type MachineQualificationProfile = z.infer<typeof qualificationProfile>;

const manifestShape = {
  identity: record({
    typeId: machineTypeIdSchema,
    vendor: text,
    model: text,
    displayName: text,
    family: maybe(text),
  }),
  /** There is no such machine: no access code is asked for, and nothing is pinned. */
  simulated: maybe(z.literal(true)),
  connection: connectionSchema,
  axes: listOf(axisSchema, 16),
  components: listOf(componentSchema, 128),
  processes: listOf(processSchema, 16),
  actions: listOf(machineActionSchema, 256),
  holds: listOf(machineHoldSchema, 64),
  /** How a stop leaves the machine. */
  stop: machineOutcomeSchema,
  observations: observationBudgetsSchema,
  qualifications: listOf(qualificationProfile, 64),
};

/** One type of machine, as the host lists it and sessions are opened with it. */
export const machineManifestSchema = record({ ...manifestShape, jobs: machineJobsSchema });
export type MachineManifest = z.infer<typeof machineManifestSchema>;

const declaredManifest = record({
  ...manifestShape,
  jobs: z.discriminatedUnion('type', [noJobs, record(declaredJobs)]),
});
/** What a driver writes. Its actions and holds carry the schemas of their parameters besides. */
export type DeclaredMachineManifest = z.infer<typeof declaredManifest>;

export const providerLimits: BoundedJsonLimits = {
  code: 'MACHINE_PROVIDER',
  maximumNodes: 200_000,
  maximumDepth: 64,
  maximumCharacters: 8 * 1024 * 1024,
};

/** Parses a manifest and checks that its parts name each other rightly. */
export function parseMachineManifest(value: unknown): MachineManifest {
  const { data, error } = machineManifestSchema.safeParse(cloneBoundedJson(value, providerLimits));
  if (error) throw new TypeError(`parseMachineManifest: ${z.prettifyError(error)}`);
  assertReferences(data);
  return data;
}

function assertReferences(manifest: MachineManifest): void {
  const { axes, components, connection, actions, holds, jobs } = manifest;
  assertUnique(components, 'component');
  assertUnique(connection.services ?? [], 'service');
  assertUnique(axes, 'axis');

  const kinds = new Map(components.map(({ id, kind }) => [id, kind]));
  const declared = new Set<string>();
  for (const one of [...actions, ...holds]) {
    const key = [one.componentId, one.id, 'scope' in one ? 'action' : 'hold'].join(':');
    if (declared.has(key)) refuse(`${one.id} is declared twice on ${one.componentId}.`);
    declared.add(key);
    if (!kinds.has(one.componentId)) {
      refuse(`${one.id} targets unknown component ${one.componentId}.`);
    }
    for (const interlock of one.safety.interlocks) {
      if (kinds.get(interlock) !== 'interlock')
        refuse(`${interlock} is not an interlock component.`);
    }
  }

  const axisIds = new Set(axes.map(({ id }) => id));
  for (const { id, kind, axes: moved = [] } of components) {
    if (kind === 'motion' && !moved.every((axis) => axisIds.has(axis))) {
      refuse(`${id} moves an undeclared axis.`);
    }
  }
  if (
    jobs.type === 'supported' &&
    !jobs.attestations.some(({ id }) => id === machineWorkAreaClearAttestation.id)
  ) {
    refuse('a machine that takes jobs must ask for the work-area-clear attestation.');
  }
  const heater = fffProcessOf(manifest)?.bed.heater;
  if (heater !== undefined && kinds.get(heater) !== 'heater') {
    refuse(`the bed heater ${heater} is not a heater component.`);
  }
}

function assertUnique(items: readonly { readonly id: string }[], name: string): void {
  if (new Set(items.map(({ id }) => id)).size !== items.length) {
    refuse(`${name} ids must be unique.`);
  }
}

function refuse(problem: string): never {
  throw new TypeError(`parseMachineManifest: ${problem}`);
}

/** What a connected machine says it can do, in the configuration that it has now. */
export const capabilitiesShape = {
  connection: connectionSchema,
  axes: manifestShape.axes,
  components: manifestShape.components,
  processes: manifestShape.processes,
  actions: manifestShape.actions,
  holds: manifestShape.holds,
  jobs: machineJobsSchema,
  stop: machineOutcomeSchema,
};

/** The capabilities of a machine that has everything its manifest declares. */
export function machineCapabilitiesOf(manifest: MachineManifest) {
  const { connection, axes, components, processes, actions, holds, jobs, stop } = manifest;
  return { connection, axes, components, processes, actions, holds, jobs, stop };
}
