// What a LongMill MK2 30x30 with a Grbl controller is and can do.

import { defineConfiguration } from '@zorlen/runtime';
import {
  machineJogHold,
  machineWorkAreaClearAttestation,
  standardMachineAction,
  type MachineDriverManifest,
  type MachineQualification,
} from '@zorlen/runtime/machines';
import { linearAxes, workOffsets } from '@zorlen/runtime/machines/gcode';
import { z } from 'zod';
import { PLATE_THICKNESS } from './procedures/plate.ts';

export const longMillModel = 'longmill-mk2-30x30';

/**
 * What a person chooses when handing in a job. The defaults stand twice, in the schema and in the
 * defaults object, and have to be changed together: parsing an empty object gives G54 and pause,
 * the same as the object says. The schema is strict, so a misspelt or unknown key is refused
 * instead of being dropped without a word. A work offset has to be one of workOffsets, which must
 * therefore go on containing G54.
 */
export const grblSubmissionConfiguration = defineConfiguration({
  id: 'grbl.submission',
  version: '1',
  schema: z.strictObject({
    workOffset: z
      .enum(workOffsets)
      .default('G54')
      .meta({ title: 'Work zero', description: 'The program runs from this zero.' }),
    toolChange: z.enum(['pause', 'refuse']).default('pause').meta({
      title: 'Bit changes',
      description: 'Whether the job may pause for you to change the bit.',
    }),
  }),
  defaults: { workOffset: 'G54', toolChange: 'pause' },
  ui: { version: 1 },
});

/** What people set to zero together, as forms offer it. */
const axisChoices = [
  { const: ['x', 'y', 'z'], title: 'X, Y and Z, with the bit on the stock' },
  { const: ['x', 'y'], title: 'X and Y' },
  { const: ['x'], title: 'X' },
  { const: ['y'], title: 'Y' },
  { const: ['z'], title: 'Z' },
];

/**
 * For actions that take nothing: an empty object passes and one with any key is refused, where a
 * plain z.object would strip the key and accept the rest. Pausing, resuming and cancelling use it,
 * so a parameter sent to them by mistake comes back as an error instead of being ignored.
 */
const noParameters = z.strictObject({});
/**
 * In milliseconds, and shared by position, inputs and accessories below. Five reports a second are
 * one every 200 ms, so about 25 in a row have to be missing before a value counts as stale. A few
 * lost reports do no harm, but a value near 200 would make readings flicker between fresh and
 * stale.
 */
const STALE_AFTER = 5000; // the controller reports five times a second

/** The controls are the same on the real router and the simulated one, unlike what is proven of them. */
export function longMillManifest(
  qualification: MachineQualification | undefined,
): Omit<MachineDriverManifest, 'identity' | 'qualifications'> {
  // Spread into the jog hold and, through the helper below, into the actions. Without a
  // qualification it is an empty object, so the key is left out altogether rather than being
  // present with the value undefined.
  const proven = qualification ? { qualification } : {};
  // Adds the shared qualification to an action. The input is spread last, so an action that
  // brought its own qualification would keep it. The parameter type is taken from
  // standardMachineAction, so a change to what that function accepts shows up here as a type
  // error.
  const action = (input: Parameters<typeof standardMachineAction>[0]) =>
    standardMachineAction({ ...proven, ...input });
  // An action's componentId and componentKind have to agree with an entry in components, and its
  // when lists the statuses in which it is offered. Cancelling, resetting and answering are
  // offered in all five statuses used here, while unlocking needs an alarm. Z counts down from 0
  // at the top to -114, unlike X and Y. The hold's numbers belong together: three renewals within
  // a lease of 900 ms are one every 300 ms, and beginJog queues moves of half the bound, 500 ms
  // each, so a new move is queued before the last one has run out.
  return {
    connection: {
      transport: 'serial',
      exclusive: true,
      opening: 'resets',
      identity: 'reported',
    },
    axes: [
      { id: 'x', label: 'X', travel: { min: 0, max: 792 } },
      { id: 'y', label: 'Y', travel: { min: 0, max: 845 } },
      { id: 'z', label: 'Z', travel: { min: -114, max: 0 } },
    ],
    components: [
      { id: 'controller', label: 'Controller', kind: 'controller' },
      { id: 'motion', label: 'Position', kind: 'motion', axes: ['x', 'y', 'z'] },
      { id: 'router', label: 'Router', kind: 'spindle' },
      { id: 'coolant', label: 'Coolant', kind: 'switch' },
      { id: 'tools', label: 'Bit', kind: 'tools' },
      { id: 'touch-plate', label: 'Touch plate', kind: 'probe' },
      { id: 'feed', label: 'Feed rate', kind: 'level' },
    ],
    processes: [{ type: 'milling' }],
    actions: [
      action({
        componentId: 'motion',
        componentKind: 'motion',
        id: 'motion.home',
        label: 'Home',
        description: 'Moves to the limit switches, so that the machine knows where it is.',
        when: ['ready', 'alarm'],
      }),
      action({
        componentId: 'motion',
        componentKind: 'motion',
        id: 'motion.step',
        label: 'Step',
        when: ['ready', 'active'], // the next one may be asked for while the last one ends
        requires: [{ componentId: 'motion', group: 'position' }],
        confirms: 'acknowledgement',
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'controller.unlock',
        label: 'Unlock',
        description: 'Lets the machine move again. It may not know where it is.',
        when: ['alarm'],
        confirms: 'acknowledgement',
      }),
      action({
        componentId: 'motion',
        componentKind: 'motion',
        id: 'offset.set',
        label: 'Set zero here',
        when: ['ready'],
        confirms: 'acknowledgement',
        schema: z.strictObject({
          axes: z
            .array(z.enum(linearAxes))
            .min(1)
            .max(3)
            .meta({ title: 'Axes', anyOf: axisChoices }),
        }),
      }),
      action({
        componentId: 'motion',
        componentKind: 'motion',
        id: 'offset.select',
        label: 'Choose zero',
        when: ['ready'],
        confirms: 'acknowledgement',
        schema: z.strictObject({ workOffset: z.enum(workOffsets) }),
      }),
      action({
        componentId: 'touch-plate',
        componentKind: 'probe',
        id: 'probe.run',
        label: 'Probe Z',
        description: 'Finds the top of the stock with the touch plate.',
        when: ['ready'],
        confirms: 'acknowledgement',
        schema: z.strictObject({
          thickness: z
            .number()
            .min(0)
            .max(50)
            .optional()
            .meta({
              title: `Plate thickness (mm), ${PLATE_THICKNESS} unless you say otherwise`,
            }),
        }),
      }),
      action({
        componentId: 'tools',
        componentKind: 'tools',
        id: 'tool.change',
        label: 'Change the bit',
        when: ['ready'],
        confirms: 'acknowledgement',
        schema: z.strictObject({
          tool: z
            .int('A bit’s number is a whole one, such as 1 for T1.')
            .min(0)
            .meta({ title: 'Number of the bit (1 for T1)' }),
        }),
      }),
      action({
        componentId: 'router',
        componentKind: 'spindle',
        id: 'spindle.set',
        label: 'Router',
        description: 'Turns the router for a time, a minute unless you say otherwise.',
        when: ['ready', 'active'],
        confirms: 'acknowledgement',
        schema: z.strictObject({
          on: z.boolean(),
          speed: z.number().min(0).max(30_000).optional(),
          seconds: z.number().min(1).max(600).optional(),
        }),
      }),
      action({
        componentId: 'coolant',
        componentKind: 'switch',
        id: 'switch.set',
        label: 'Coolant',
        when: ['ready', 'active', 'held'],
      }),
      action({
        componentId: 'feed',
        componentKind: 'level',
        id: 'level.set',
        label: 'Feed rate',
        when: ['ready', 'active', 'held'],
        schema: z.strictObject({
          ratio: z
            .number()
            .min(0.1)
            .max(2)
            .meta({ title: 'Share of the programmed feed (0.8 is 80 %)' }),
        }),
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'run.pause',
        label: 'Pause',
        when: ['ready', 'active'],
        schema: noParameters,
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'run.resume',
        label: 'Resume',
        when: ['held'],
        schema: noParameters,
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'run.cancel',
        label: 'Cancel the job',
        when: ['ready', 'active', 'held', 'alarm', 'unknown'],
        schema: noParameters,
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'controller.reset',
        label: 'Reset the controller',
        when: ['ready', 'active', 'held', 'alarm', 'unknown'],
        confirms: 'acknowledgement',
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'interaction.respond',
        label: 'Answer',
        when: ['ready', 'active', 'held', 'alarm', 'unknown'],
        confirms: 'acknowledgement',
      }),
    ],
    // Renewed three times within its lease, the machine always has the next piece of its way.
    holds: [machineJogHold({ componentId: 'motion', lease: 900, bound: 1000, ...proven })],
    jobs: {
      type: 'supported',
      accepts: [
        {
          contract: { id: 'gcode', version: 1 },
          mediaType: 'text/x-gcode',
          requiredMembers: [],
          payloadSelection: 'single',
          technology: 'milling',
          extensions: ['.nc', '.gcode', '.ngc', '.tap', '.cnc'],
        },
      ],
      delivery: 'streamed',
      start: 'at-machine',
      attestations: [machineWorkAreaClearAttestation],
      safety: { attended: true, interlocks: [] },
    },
    stop: {
      motion: 'halts',
      spindle: 'stops',
      heaters: 'none',
      position: 'may-be-lost',
      recovery: [{ type: 'action', componentId: 'motion', action: 'motion.home' }],
    },
    observations: {
      position: { staleAfter: STALE_AFTER },
      inputs: { staleAfter: STALE_AFTER },
      accessories: { staleAfter: STALE_AFTER },
    },
  };
}
