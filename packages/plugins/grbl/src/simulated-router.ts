/*
 * Defines a machine for the runtime that behaves like the Grbl router but talks to a controller
 * simulated in memory. Discovery offers one fixed candidate; connecting builds the controller,
 * puts a byte stream around it and opens the ordinary Grbl session on that stream. The manifest is
 * the shared one with its own identity and one more action, a press of Play, which reaches the
 * controller directly and not through the stream.
 */
import { defineConfiguration } from '@zorlen/runtime';
import {
  candidateTimes,
  defineMachine,
  defineMachineAction,
  machineManifestOf,
  type MachineDefinition,
} from '@zorlen/runtime/machines';
import { z } from 'zod';
import { grblSubmissionConfiguration, longMillManifest, longMillModel } from './manifest.ts';
import type { VirtualGrbl } from './simulator/virtual-grbl.ts';

const qualification = { status: 'qualified', profileId: 'grbl-simulator' } as const;
/**
 * The shared actions are taken out so that the Play action can stand before them in the list
 * below; the other fields are spread as they are.
 */
const { actions, ...common } = longMillManifest(qualification);

const manifest: MachineDefinition['manifest'] = {
  ...common,
  identity: {
    typeId: 'grbl.simulator',
    vendor: 'Qiv',
    model: longMillModel,
    displayName: 'Simulated LongMill',
    family: 'Grbl',
  },
  simulated: true,
  actions: [
    defineMachineAction(
      {
        componentId: 'controller',
        id: 'grbl-simulator.lid.press',
        version: 1,
        label: 'Press Play on the controller',
        description: 'What somebody does at a real machine to begin a job, or to go on.',
        effects: ['motion', 'run'],
        scope: 'any',
        when: ['held'],
        safety: { authority: 'person', attended: true, interlocks: [] },
        requires: [],
        confirms: 'acknowledgement',
        qualification,
      },
      z.strictObject({}),
    ),
    ...actions,
  ],
  qualifications: [
    {
      id: 'grbl-simulator',
      environment: 'simulation',
      model: longMillModel,
      firmware: ['Grbl 1.1h'],
      attachments: [],
      evidence: 'The driver’s own tests run against this simulator.',
    },
  ],
};

async function newController(): Promise<VirtualGrbl> {
  // The simulator is loaded only when a connection needs it. With homing switches it starts
  // locked, and a stock top at -75 with the default plate of 15 mm puts the plate's top at -60.
  const { VirtualGrbl: Controller } = await import('./simulator/virtual-grbl.ts');
  return new Controller({ homingSwitches: true, statusMask: 3, stockTop: -75 });
}

/** The same router with a simulated controller: nothing moves but its position. */
export const createSimulatedRouter = (createController = newController) =>
  defineMachine({
    id: 'grbl.simulator',
    name: 'Simulated Grbl router',
    version: '1.0.0',
    vendor: 'Qiv',
    manifest,
    submissionConfiguration: grblSubmissionConfiguration,
    bindingConfiguration: defineConfiguration({
      id: 'grbl.simulator.binding',
      version: '1',
      schema: z.strictObject({}),
      ui: { version: 1 },
    }),

    async *discover(_input, { clock }) {
      yield {
        type: 'found',
        candidate: {
          id: 'grbl-simulator',
          name: 'Simulated LongMill',
          endpoint: { transport: 'serial', path: 'simulator' },
          claimedIdentity: { serial: 'grbl-simulator', model: longMillModel },
          ...candidateTimes(clock.now()),
        },
      };
    },

    async connect({ candidate, signal }, runtime) {
      const [{ openGrblSession }, { createVirtualGrblStream }, grbl] = await Promise.all([
        import('./session/session.ts'),
        import('./simulator/stream.ts'),
        createController(),
      ]);
      // The stream and the Play action below must share this one controller, or a press would not
      // release the job that the session sent.
      const stream = createVirtualGrblStream(grbl);
      return openGrblSession({
        stream,
        runtime,
        manifest: machineManifestOf(manifest, grblSubmissionConfiguration.manifest),
        id: candidate.claimedIdentity.serial ?? candidate.id,
        name: candidate.name,
        signal,
        ownActions: {
          // The key is the component id and the action id from the manifest, joined by a colon;
          // the two places have to change together. The press is accepted even when nothing is
          // held, in which case it has no effect.
          async 'controller:grbl-simulator.lid.press'(controller) {
            grbl.pressPlay();
            return controller.accepted();
          },
        },
      });
    },
  });

export const grblSimulatorMachine = createSimulatedRouter();
