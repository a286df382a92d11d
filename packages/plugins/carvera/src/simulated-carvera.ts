/*
 * Defines a machine whose mill is a simulator in this process, driven through the same session
 * code as a real one. Discovery yields one fixed candidate without searching for anything.
 * Connecting creates the simulator the first time, then opens a session whose link leads to it.
 * The simulator and the known mills belong to the definition and not to a session, so both outlast
 * a disconnect.
 */
import {
  candidateTimes,
  defineMachine,
  machineManifestOf,
  type MachineDefinition,
} from '@zorlen/runtime/machines';
import { carveraBindingConfiguration } from './carvera.ts';
import { KnownMills } from './known-mills.ts';
import { carveraManifest, carveraModel, carveraSubmissionConfiguration } from './manifest.ts';
import type { CarveraSimulator } from './simulator/simulator.ts';

const profileId = 'carvera-simulator';

/**
 * The entries after the spread replace those of the same name that the Carvera manifest brings
 * along.
 */
const manifest: MachineDefinition['manifest'] = {
  ...carveraManifest({ status: 'qualified', profileId }),
  identity: {
    typeId: 'makera.carvera-simulator',
    vendor: 'Makera',
    model: carveraModel,
    displayName: 'Simulated Carvera',
    family: 'Carvera',
  },
  simulated: true,
  qualifications: [
    {
      id: profileId,
      environment: 'simulation',
      model: carveraModel,
      firmware: ['simulator-1'],
      attachments: [],
      evidence: 'The driver’s own tests run against this simulator.',
    },
  ],
};

async function newSimulator(): Promise<CarveraSimulator> {
  // Loaded when first needed; the import at the top is for the type alone and loads nothing.
  const { createCarveraSimulator } = await import('./simulator/simulator.ts');
  return createCarveraSimulator();
}

/** The same mill in software. There is one, which goes on while nobody is connected. */
export const createSimulatedCarvera = (create = newSimulator, askEvery?: number) => {
  const known = new KnownMills();
  let simulator: Promise<CarveraSimulator> | undefined;
  return defineMachine({
    id: 'makera.carvera-simulator',
    name: 'Simulated Carvera mill',
    version: '1.0.0',
    vendor: 'Qiv',
    manifest,
    submissionConfiguration: carveraSubmissionConfiguration,
    bindingConfiguration: carveraBindingConfiguration,

    async *discover(_input, { clock }) {
      yield {
        type: 'found',
        candidate: {
          id: 'carvera-simulator',
          name: 'Simulated Carvera',
          endpoint: { transport: 'network', address: 'carvera.simulator.invalid' },
          claimedIdentity: { serial: 'carvera-simulator', model: carveraModel },
          ...candidateTimes(clock.now()),
        },
      };
    },

    async connect({ candidate, signal }, runtime) {
      // Keeps the promise and not its result, so that two connections at the same time share one
      // simulator. With the result kept, the second would create another while the first still
      // waited.
      simulator ??= create();
      const [{ connectCarveraSession }, mill] = await Promise.all([
        import('./session/session.ts'),
        simulator,
      ]);
      return connectCarveraSession({
        id: candidate.id,
        name: candidate.name,
        // Called for a link to the mill, each time to the same simulator, so a program that played
        // before a drop is not replaced by a fresh mill.
        async open() {
          mill.run();
          return mill.open();
        },
        runtime,
        manifest: machineManifestOf(manifest, carveraSubmissionConfiguration.manifest),
        facts: known.factsOf(candidate.id),
        ...(askEvery !== undefined && { askEvery }),
        signal,
      });
    },
  });
};

/**
 * Made when the module loads, but no simulator exists until the first connect.
 */
export const carveraSimulatorMachine = createSimulatedCarvera();
