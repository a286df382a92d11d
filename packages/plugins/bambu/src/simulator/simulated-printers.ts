/*
 * Builds machine definitions whose printer is a simulator, and registers two of them, for the X1C
 * and the A1 mini. Discovery yields one made-up candidate from fixed values. Connecting takes the
 * simulator that was passed in, or makes one from the connection's configuration, and opens the
 * ordinary session over a link to it. The simulator, link, image and session modules are imported
 * only on connecting, so defining the machines doesn't load them.
 */
import {
  candidateTimes,
  defineMachine,
  machineManifestOf,
  type MachineConnectInput,
  type MachineConnectionServices,
  type MachineDefinition,
  type MachineSession,
} from '@zorlen/runtime/machines';
import type { BambuModel } from '../models/device-values.ts';
import { manifestFacts } from '../models/facts.ts';
import {
  bambuManifest,
  bambuSettingsConfiguration,
  bambuSubmissionConfiguration,
} from '../models/manifest.ts';
import { readSimulatorConfiguration, simulatorBindingConfiguration } from './configuration.ts';
import { simulatedSerials } from './serials.ts';
import type { BambuSimulator } from './simulator.ts';

/**
 * Both the manifest's qualification and its one list entry use this id, so that the first refers
 * to the second.
 */
const profileId = 'bambu-simulator';

export interface SimulatorInput {
  /** A simulator that is there already; else each connection has its own. */
  readonly simulator?: BambuSimulator;
}

export function simulatorParts(
  model: BambuModel,
  { simulator }: SimulatorInput = {},
): MachineDefinition {
  const { simulatorId: id } = manifestFacts[model];
  const name = `Simulated ${model}`;
  const manifest = bambuManifest(model, {
    isSimulated: true,
    qualification: { status: 'qualified', profileId },
    qualifications: [
      {
        id: profileId,
        environment: 'simulation',
        model,
        firmware: ['simulator-2'],
        attachments: [],
        evidence: 'The driver’s own tests run against this simulator.',
      },
    ],
  });
  return {
    id,
    name,
    version: '2.0.0',
    vendor: 'Bambu Lab',
    manifest,
    submissionConfiguration: bambuSubmissionConfiguration,
    bindingConfiguration: simulatorBindingConfiguration,
    settingsConfiguration: bambuSettingsConfiguration,

    // Ends after one candidate. It has the same id as the definition, and a signal that is aborted
    // already throws before anything is yielded.
    async *discover({ signal }, { clock }) {
      signal.throwIfAborted();
      yield {
        type: 'found',
        candidate: {
          id,
          name,
          endpoint: {
            transport: 'network',
            address: `${manifestFacts[model].identity.model}.simulator.invalid`,
            interface: 'simulator',
          },
          claimedIdentity: { serial: simulatedSerials[model], model },
          ...candidateTimes(clock.now()),
        },
      };
    },

    async connect(input, runtime) {
      // A simulator that was passed in is shared by the connections of this definition, and their
      // configuration is then not read.
      const printer = simulator ?? (await createSimulator(model, input, runtime));
      return connectSimulator(printer, input, runtime);
    },
  };

  async function connectSimulator(
    printer: BambuSimulator,
    { candidate, signal }: MachineConnectInput,
    runtime: MachineConnectionServices,
  ): Promise<MachineSession> {
    const [{ openBambuSession }, { createSimulatorLink }, { simulatedCameraJpeg }, still] =
      await Promise.all([
        import('../session/session.ts'),
        import('./link.ts'),
        import('./image.ts'),
        import('../messages/still.ts'),
      ]);
    return openBambuSession({
      model,
      name: candidate.name,
      manifest: machineManifestOf(manifest, bambuSubmissionConfiguration.manifest),
      link: createSimulatorLink(printer, signal),
      form: printer.form,
      runtime,
      // Reading goes through the simulator, which falls back to a fixed job of white PLA if it was
      // made without a reader.
      readArtifact: (artifact, reading) => printer.readPrepared(artifact, reading),
      stillCapture: {
        type: 'supported',
        capture: async () => still.parseBambuStill(simulatedCameraJpeg(), runtime.clock.now()),
      },
      signal,
    });
  }
}

async function createSimulator(
  model: BambuModel,
  { configuration }: MachineConnectInput,
  { clock, readArtifact }: MachineConnectionServices,
): Promise<BambuSimulator> {
  const { BambuSimulator: Simulator } = await import('./simulator.ts');
  const { speed, developerMode, faults, wireForm } = readSimulatorConfiguration(configuration);
  // The speed multiplies the time that has passed on the clock: at 10, one second counts as ten.
  // Without a wire form the key is left out, and the constructor takes its default.
  return new Simulator({
    model,
    clock,
    speed,
    developerMode,
    faults,
    readArtifact,
    cadence: true,
    ...(wireForm && { form: wireForm }),
  });
}

/**
 * No simulator is passed here, so each connection makes a new printer: trays, runs and results of
 * one connection are gone in the next.
 */
export const bambuSimulatorMachine = defineMachine(simulatorParts('X1C'));
export const bambuA1MiniSimulatorMachine = defineMachine(simulatorParts('A1 mini'));
