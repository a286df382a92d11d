// What a Carvera C1 is and can do.

import { defineConfiguration } from '@zorlen/runtime';
import {
  defineMachineAction,
  machineJogHold,
  machineWorkAreaClearAttestation,
  standardMachineAction,
  type MachineDriverManifest,
  type MachineQualification,
} from '@zorlen/runtime/machines';
import { linearAxes, workOffsets } from '@zorlen/runtime/machines/gcode';
import { z } from 'zod';
import { carveraTravel, highestSpeed, rackTools } from './device-values.ts';

export const carveraModel = 'carvera-c1';

/**
 * The object is strict, so an unknown key is refused, while an empty one parses to G54. That
 * default stands both in the schema and in defaults, and the two have to stay the same. The choice
 * is where the program begins: one that selects G55 itself leaves the chosen zero from that line
 * on, which checksFor reports separately.
 */
export const carveraSubmissionConfiguration = defineConfiguration({
  id: 'makera.carvera.submission',
  version: '1',
  schema: z.strictObject({
    workOffset: z
      .enum(workOffsets)
      .default('G54')
      .meta({ title: 'Work zero', description: 'The program runs from this zero.' }),
  }),
  defaults: { workOffset: 'G54' },
  ui: { version: 1 },
});

/**
 * Combinations offered to the person for offset.set. They reach the schema as metadata, which
 * describes the field but validates nothing: the array itself takes any one to three axis names,
 * so a caller that doesn't go through the form can also send X with Z, or the same axis twice.
 */
const axisChoices = [
  { const: ['x', 'y', 'z'], title: 'X, Y and Z, with the tool on the stock' },
  { const: ['x', 'y'], title: 'X and Y' },
  { const: ['x'], title: 'X' },
  { const: ['y'], title: 'Y' },
  { const: ['z'], title: 'Z' },
];

/**
 * Input of the actions made by ownAction. Being strict, it takes an empty object and refuses one
 * with any key, such as a tool number.
 */
const nothing = z.strictObject({});
/**
 * At that pace about 25 readings have to fail in a row before a value counts as stale, so a few
 * lost answers don't matter. All observations at the end of the manifest share this limit.
 */
const STALE_AFTER = 5000; // milliseconds; the mill is asked five times a second
/** A zero that is set before the mill is homed lies elsewhere afterwards, and no program runs before. */
const atKnownPlace = { componentId: 'motion', group: 'position', trusted: true } as const;
/**
 * Goes with the actions that are this mill's own. The interlock list is empty although there is a
 * cover component, because the machine doesn't stop on an open cover; checksFor only draws
 * attention to it.
 */
const atMachine = { authority: 'person', attended: true, interlocks: [] } as const;

/** The controls are the same on the real mill and the simulated one, unlike what is proven of them. */
export function carveraManifest(
  qualification: MachineQualification | undefined,
): Omit<MachineDriverManifest, 'identity' | 'qualifications'> {
  // Without a qualification this is an empty object, so spreading it leaves the key out altogether
  // instead of setting it to undefined. It is spread into every action and into the jog hold,
  // which is how all of them carry the same proof or none.
  const proven = qualification ? { qualification } : {};
  // Builds an action from the shared vocabulary, such as motion.home. The input is spread last, so
  // an entry can replace what is set here. Entries name the states in which they are offered
  // themselves, because these differ widely: pausing needs a running job, resuming a held one, and
  // unlocking an alarm.
  const action = (input: Parameters<typeof standardMachineAction>[0]) =>
    standardMachineAction({ ...proven, ...input });
  // Builds an action that the shared vocabulary lacks; the "makera." in the ids keeps these apart
  // from standard ones such as tool.change. The parameter type admits five fields only, so an
  // entry can't change by accident when it is offered or who has to be present: each is for a
  // ready mill with a person beside it. Effects have to be spelled out for each, since nothing
  // here supplies them: fitting a tool moves the machine and concerns the spindle, while pairing
  // the probe changes settings only.
  const ownAction = (
    input: Pick<
      Parameters<typeof defineMachineAction>[0],
      'componentId' | 'id' | 'label' | 'description' | 'effects'
    >,
  ) =>
    defineMachineAction(
      {
        version: 1,
        scope: 'idle',
        when: ['ready'],
        safety: atMachine,
        requires: [],
        confirms: 'acknowledgement',
        ...proven,
        ...input,
      },
      nothing,
    );
  // All three switches share the id switch.set, so only componentId tells them apart. The kind
  // given here has to agree with that of the same component in the list below: the light is of
  // kind "light", air and vacuum are of kind "switch". They are offered during a job too, so that
  // someone can turn on the vacuum without pausing it.
  const toggle = (componentId: 'light' | 'air' | 'vacuum', label: string) =>
    action({
      componentId,
      componentKind: componentId === 'light' ? 'light' : 'switch',
      id: 'switch.set',
      label,
      when: ['ready', 'active'],
    });
  // Actions, the hold and the recovery steps refer to components by id, so renaming one means
  // changing all of these, and also the remedies in checksFor that name tools and tool.change.
  // Travel, rack size and highest speed come from the device values, which keeps the limits
  // offered here equal to those that programs are checked against. Setting a zero and probing need
  // a trusted position, while a step only needs one to be reported. Recovery lists unlocking
  // before homing: an unlocked mill may have lost its place, and homing finds it again.
  return {
    connection: {
      transport: 'network',
      exclusive: true,
      opening: 'nothing',
      identity: 'address',
    },
    axes: linearAxes.map((id) => ({ id, label: id.toUpperCase(), travel: carveraTravel[id] })),
    components: [
      { id: 'controller', label: 'Controller', kind: 'controller' },
      { id: 'motion', label: 'Position', kind: 'motion', axes: [...linearAxes] },
      { id: 'spindle', label: 'Spindle', kind: 'spindle' },
      { id: 'tools', label: 'Tools', kind: 'tools' },
      { id: 'probe', label: 'Probe', kind: 'probe' },
      { id: 'feed', label: 'Feed rate', kind: 'level' },
      { id: 'cover', label: 'Cover', kind: 'interlock' },
      { id: 'light', label: 'Light', kind: 'light' },
      { id: 'air', label: 'Air', kind: 'switch' },
      { id: 'vacuum', label: 'Vacuum', kind: 'switch' },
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
      }),
      action({
        componentId: 'motion',
        componentKind: 'motion',
        id: 'offset.set',
        label: 'Set zero here',
        when: ['ready'],
        requires: [atKnownPlace],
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
        schema: z.strictObject({ workOffset: z.enum(workOffsets) }),
      }),
      action({
        componentId: 'probe',
        componentKind: 'probe',
        id: 'probe.run',
        label: 'Probe Z',
        description:
          'Finds the top of the stock and sets the zero of Z there. Jog the probe over the stock first, close above it.',
        when: ['ready'],
        requires: [atKnownPlace],
        confirms: 'acknowledgement',
      }),
      action({
        componentId: 'tools',
        componentKind: 'tools',
        id: 'tool.change',
        label: 'Change the tool',
        when: ['ready'],
        schema: z.strictObject({
          tool: z
            .int('A tool’s number is a whole one, such as 1 for T1.')
            .min(0)
            .max(rackTools)
            .meta({ title: 'Tool (0 is the probe)' }),
        }),
      }),
      ownAction({
        componentId: 'tools',
        id: 'makera.tool.drop',
        label: 'Put the tool back',
        effects: ['motion', 'spindle'],
      }),
      ownAction({
        componentId: 'tools',
        id: 'makera.tool.fit',
        label: 'Fit a tool by hand',
        description: 'Opens the collet, so hold the tool that is in it.',
        effects: ['motion', 'spindle'],
      }),
      ownAction({
        componentId: 'tools',
        id: 'makera.tool.measure',
        label: 'Measure the tool',
        effects: ['motion'],
      }),
      ownAction({
        componentId: 'probe',
        id: 'makera.probe.pair',
        label: 'Pair the probe',
        description: 'Hold the probe near the spindle.',
        effects: ['settings'],
      }),
      action({
        componentId: 'spindle',
        componentKind: 'spindle',
        id: 'spindle.set',
        label: 'Spindle',
        description:
          'Turns the spindle for a time, a minute unless you say otherwise. Switched off sooner, the machine halts and wants to be unlocked and homed.',
        when: ['ready', 'active'],
        confirms: 'acknowledgement',
        schema: z.strictObject({
          on: z.boolean(),
          speed: z.number().min(0).max(highestSpeed).optional(),
          seconds: z.number().min(1).max(600).optional(),
        }),
      }),
      toggle('light', 'Light'),
      toggle('air', 'Air'),
      toggle('vacuum', 'Vacuum'),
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
        when: ['active'],
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'run.resume',
        label: 'Resume',
        when: ['held'],
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'run.cancel',
        label: 'Cancel the job',
        when: ['active', 'held'],
      }),
      action({
        componentId: 'controller',
        componentKind: 'controller',
        id: 'controller.reset',
        label: 'Restart the machine',
        description: 'It homes when it has started.',
        effects: ['coordinates'],
        when: ['ready', 'alarm'],
        confirms: 'acknowledgement',
      }),
      action({
        componentId: 'tools',
        componentKind: 'tools',
        id: 'interaction.respond',
        label: 'Answer',
        when: ['ready', 'active', 'held'],
        confirms: 'acknowledgement',
      }),
    ],
    // Renewed three times within its lease, the mill always has the next piece of its way.
    holds: [machineJogHold({ componentId: 'motion', lease: 600, bound: 1000, ...proven })],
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
      delivery: 'stored',
      start: 'remote',
      attestations: [machineWorkAreaClearAttestation],
      safety: { attended: true, interlocks: [] },
    },
    stop: {
      motion: 'halts',
      spindle: 'stops',
      heaters: 'none',
      position: 'may-be-lost',
      recovery: [
        { type: 'action', componentId: 'controller', action: 'controller.unlock' },
        { type: 'action', componentId: 'motion', action: 'motion.home' },
      ],
    },
    observations: {
      state: { staleAfter: STALE_AFTER },
      position: { staleAfter: STALE_AFTER },
      tools: { staleAfter: STALE_AFTER },
      inputs: { staleAfter: STALE_AFTER },
      accessories: { staleAfter: STALE_AFTER },
      temperature: { staleAfter: STALE_AFTER },
    },
  };
}
