import { z } from 'zod';
import type {
  MachineAction,
  MachineActionEffect,
  MachineComponent,
  MachineSafety,
} from './manifest.ts';
import { axisName, identity, slotAddress } from './values.ts';

type Authority = MachineSafety['authority'];

interface StandardAction {
  readonly authority: Authority;
  /** Somebody has to stand at the machine. */
  readonly attended: boolean;
  readonly effects: readonly MachineActionEffect[];
  readonly scope: MachineAction['scope'];
  readonly schema: z.ZodType;
}

/** The longest step, in millimetres. Further ways are jogged, which ends when the person lets go. */
const LONGEST_STEP = 10;

/** The parameters of one exact move: the axis, signed millimetres, and millimetres a minute. */
export const machineStepParameters = z.strictObject({
  axis: axisName,
  distance: z.number().min(-LONGEST_STEP).max(LONGEST_STEP),
  feed: z.number().min(1).max(100_000),
});

const nothing = z.strictObject({});
const slot = z.strictObject({ slot: slotAddress });

/** Controls that many machines have, with the least safety that each needs wherever it is offered. */
export const standardMachineActions = {
  'motion.home': {
    authority: 'person',
    attended: true,
    effects: ['motion', 'coordinates'],
    scope: 'idle',
    schema: nothing,
  },
  'motion.step': {
    authority: 'person',
    attended: true,
    effects: ['motion'],
    scope: 'idle',
    schema: machineStepParameters,
  },
  'controller.unlock': {
    authority: 'person',
    attended: true,
    effects: ['motion'],
    scope: 'any',
    schema: nothing,
  },
  'controller.reset': {
    authority: 'person',
    attended: true,
    effects: ['motion', 'run'],
    scope: 'any',
    schema: nothing,
  },
  // It can only bring the machine to rest, so whoever sees a reason may use it.
  'run.pause': {
    authority: 'agent',
    attended: false,
    effects: [],
    scope: 'operation',
    schema: nothing,
  },
  'run.resume': {
    authority: 'agent',
    attended: false,
    effects: ['motion', 'run'],
    scope: 'operation',
    schema: nothing,
  },
  'run.cancel': {
    authority: 'agent',
    attended: false,
    effects: ['run'],
    scope: 'operation',
    schema: nothing,
  },
  // The question that it answers is put to a person.
  'interaction.respond': {
    authority: 'person',
    attended: false,
    effects: [],
    scope: 'any',
    schema: z.strictObject({ promptId: identity, answer: identity }),
  },
  'probe.run': {
    authority: 'person',
    attended: true,
    effects: ['motion', 'coordinates'],
    scope: 'idle',
    schema: nothing,
  },
  'tool.change': {
    authority: 'person',
    attended: true,
    effects: ['motion', 'spindle'],
    scope: 'idle',
    schema: z.strictObject({ tool: z.int().min(0) }),
  },
  'spindle.set': {
    authority: 'person',
    attended: true,
    effects: ['spindle'],
    scope: 'idle',
    schema: z.strictObject({ on: z.boolean(), speed: z.number().min(0).optional() }),
  },
  'offset.set': {
    authority: 'person',
    attended: false,
    effects: ['coordinates'],
    scope: 'idle',
    schema: z.strictObject({ axes: z.array(axisName).min(1) }),
  },
  'offset.select': {
    authority: 'person',
    attended: false,
    effects: ['coordinates'],
    scope: 'idle',
    schema: z.strictObject({ workOffset: identity }),
  },
  'heater.set': {
    authority: 'person',
    attended: false,
    effects: ['thermal'],
    scope: 'any',
    /** Degrees Celsius; 0 switches it off. */
    schema: z.strictObject({ target: z.number().min(0).max(500) }),
  },
  'switch.set': {
    authority: 'person',
    attended: false,
    effects: [],
    scope: 'any',
    schema: z.strictObject({ on: z.boolean() }),
  },
  'level.set': {
    authority: 'person',
    attended: false,
    effects: [],
    scope: 'any',
    schema: z.strictObject({ ratio: z.number().min(0) }),
  },
  'option.set': {
    authority: 'person',
    attended: false,
    effects: [],
    scope: 'any',
    schema: z.strictObject({ option: identity }),
  },
  'material.load': {
    authority: 'person',
    attended: false,
    effects: ['material', 'motion', 'thermal'],
    scope: 'idle',
    schema: slot,
  },
  'material.unload': {
    authority: 'person',
    attended: false,
    effects: ['material', 'motion', 'thermal'],
    scope: 'idle',
    schema: nothing,
  },
  'material.set': {
    authority: 'person',
    attended: false,
    effects: ['settings'],
    scope: 'any',
    schema: slot,
  },
  'material.calibration.run': {
    authority: 'person',
    attended: false,
    effects: ['material', 'motion', 'thermal'],
    scope: 'idle',
    schema: nothing,
  },
  'material.calibration.select': {
    authority: 'person',
    attended: false,
    effects: ['settings'],
    scope: 'any',
    schema: slot,
  },
  'material.calibration.save': {
    authority: 'person',
    attended: false,
    effects: ['settings'],
    scope: 'any',
    schema: slot,
  },
  'material.calibration.delete': {
    authority: 'person',
    attended: false,
    effects: ['settings'],
    scope: 'any',
    schema: nothing,
  },
  'calibration.run': {
    authority: 'person',
    attended: false,
    effects: ['motion', 'thermal'],
    scope: 'idle',
    schema: nothing,
  },
} as const satisfies Record<string, StandardAction>;

export type StandardActionId = keyof typeof standardMachineActions;

/** The parameters of a held jog: the axis, its direction, and millimetres a minute. */
export const machineJogParameters = z.strictObject({
  axis: axisName,
  direction: z.union([z.literal(1), z.literal(-1)]),
  feed: z.number().min(1).max(100_000),
});

export const standardMachineHolds = { 'motion.jog': { schema: machineJogParameters } } as const;

export function isStandardActionId(id: string): id is StandardActionId | 'motion.jog' {
  return Object.hasOwn(standardMachineActions, id) || Object.hasOwn(standardMachineHolds, id);
}

/** Components on which these families can harm nobody. A "switch" may be a router; a light is only a light. */
const lowRisk: ReadonlySet<string> = new Set([
  'light:switch.set',
  'light:level.set',
  'camera:switch.set',
]);

export const isLowRisk = (kind: MachineComponent['kind'], id: string) =>
  lowRisk.has(`${kind}:${id}`);

/** Whether nobody need stand at the machine for a control, whatever the family asks for elsewhere. */
export const isUnattendedAction = isLowRisk;

export function stricterAuthority(first: Authority, second: Authority = 'agent'): Authority {
  return first === 'person' || second === 'person' ? 'person' : 'agent';
}

/**
 * The safety that holds: what the driver declared, and at least that of the family. Drivers are checked
 * against it again, so that none can make a control laxer than it is everywhere else.
 */
export function effectiveSafety(
  control: { readonly id: string; readonly safety: MachineSafety },
  componentKind: MachineComponent['kind'],
): MachineSafety {
  const { id, safety } = control;
  if (!isStandardActionId(id) || isUnattendedAction(componentKind, id)) return safety;
  const family =
    id === 'motion.jog'
      ? { authority: 'person' as const, attended: true }
      : standardMachineActions[id];
  return {
    ...safety,
    authority: stricterAuthority(family.authority, safety.authority),
    attended: family.attended || safety.attended,
  };
}
