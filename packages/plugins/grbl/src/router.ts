import { CodedError, onAbort } from '@zorlen/core';
import { defineConfiguration } from '@zorlen/runtime';
import { defineMachine, machineManifestOf, type MachineDefinition } from '@zorlen/runtime/machines';
import { z } from 'zod';
import { discoverGrblPorts } from './discovery.ts';
import { grblSubmissionConfiguration, longMillManifest, longMillModel } from './manifest.ts';

const manifest: MachineDefinition['manifest'] = {
  ...longMillManifest(undefined),
  identity: {
    typeId: 'grbl.longmill-mk2-30x30',
    vendor: 'Sienci Labs',
    model: longMillModel,
    displayName: 'LongMill MK2 30x30',
    family: 'Grbl',
  },
  qualifications: [],
};

/**
 * What a stream may carry counts over its whole life, and a job must not end because it has lasted long. The
 * driver bounds single lines and what waits to be written itself.
 */
const withoutBound = Number.MAX_SAFE_INTEGER;

/** A router with a Grbl or grblHAL controller at a serial port. */
export const grblMachine = defineMachine({
  id: 'grbl.longmill',
  name: 'Grbl router',
  version: '1.0.0',
  vendor: 'Qiv',
  manifest,
  submissionConfiguration: grblSubmissionConfiguration,
  bindingConfiguration: defineConfiguration({
    id: 'grbl.binding',
    version: '1',
    schema: z.strictObject({
      baudRate: z.int().min(1).default(115_200).meta({ title: 'Serial speed' }),
    }),
    defaults: { baudRate: 115_200 },
    ui: { version: 1 },
  }),
  discover: discoverGrblPorts,

  async connect({ candidate, configuration, signal }, runtime) {
    const { endpoint, claimedIdentity } = candidate;
    if (!runtime.openSerial) {
      throw new CodedError(
        'MACHINE_UNAVAILABLE',
        'This host has no serial access, so it cannot reach a Grbl controller.',
      );
    }
    if (endpoint.transport !== 'serial') {
      throw new CodedError(
        'MACHINE_UNAVAILABLE',
        'A Grbl controller is reached over a serial port, not the network.',
      );
    }
    const { baudRate = 115_200 } = configuration as { readonly baudRate?: number };
    const { openGrblSession } = await import('./session/session.ts');
    // Once it is open, the session closes the port: it has to stop a running machine first.
    const opening = new AbortController();
    const forgetSignal = onAbort(signal, (reason) => opening.abort(reason));
    const stream = await runtime
      .openSerial({
        path: endpoint.path,
        baudRate,
        maximumReadBytes: withoutBound,
        maximumWriteBytes: withoutBound,
        signal: opening.signal,
      })
      .finally(forgetSignal);
    return openGrblSession({
      stream,
      runtime,
      manifest: machineManifestOf(manifest, grblSubmissionConfiguration.manifest),
      id: claimedIdentity.serial ?? candidate.id,
      name: candidate.name,
      signal,
    });
  },
});
