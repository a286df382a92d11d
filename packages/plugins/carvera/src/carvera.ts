/*
 * Defines the Carvera as a machine that the runtime can discover and connect to. Discovery yields
 * candidates, and connect turns a chosen one into a session, giving it a way to open the TCP
 * stream, the manifest and what is remembered of that mill. That memory belongs to the machine
 * definition and not to a session, so it outlasts a lost link.
 */
import { CodedError } from '@zorlen/core';
import { defineConfiguration } from '@zorlen/runtime';
import { defineMachine, machineManifestOf, type MachineDefinition } from '@zorlen/runtime/machines';
import { z } from 'zod';
import { carveraPort } from './device-values.ts';
import { discoverMills } from './discovery.ts';
import { KnownMills } from './known-mills.ts';
import { carveraManifest, carveraModel, carveraSubmissionConfiguration } from './manifest.ts';

/**
 * The spread comes first, so the identity and the empty qualifications replace whatever the
 * general manifest has there.
 */
const manifest: MachineDefinition['manifest'] = {
  ...carveraManifest(undefined),
  identity: {
    typeId: 'makera.carvera-c1',
    vendor: 'Makera',
    model: carveraModel,
    displayName: 'Carvera C1',
    family: 'Carvera',
  },
  qualifications: [],
};

export const carveraBindingConfiguration = defineConfiguration({
  id: 'makera.carvera.binding',
  version: '2.0.0',
  schema: z.strictObject({}),
  ui: { version: 1 },
});

const CONNECT_MILLISECONDS = 5000;
const IDLE_MILLISECONDS = 60_000; // the session itself notices sooner that the mill is silent
/** What a stream may carry counts over its whole life, and the mill is asked for its status all the time. */
const withoutBound = Number.MAX_SAFE_INTEGER;

export interface CarveraMachineOptions {
  readonly discoveryPort?: number;
  /** Milliseconds between two questions for the status. */
  readonly askEvery?: number;
}

/** A mill on the local network. */
export const createCarveraMachine = ({ discoveryPort, askEvery }: CarveraMachineOptions = {}) => {
  // Made once for each machine definition. Reconnecting with the same candidate id gets the same
  // facts, as long as they haven't been pushed out by those of other mills.
  const known = new KnownMills();
  return defineMachine({
    id: 'makera.carvera',
    name: 'Carvera mill',
    version: '1.0.0',
    vendor: 'Qiv',
    manifest,
    submissionConfiguration: carveraSubmissionConfiguration,
    bindingConfiguration: carveraBindingConfiguration,
    // An undefined port makes discoverMills fall back to its default.
    discover: (input, services) => discoverMills(input, services, discoveryPort),

    async connect({ candidate, signal }, runtime) {
      const { endpoint, id, name } = candidate;
      if (endpoint.transport !== 'network') {
        throw new CodedError('MACHINE_UNAVAILABLE', 'A Carvera is reached over the network.');
      }
      const { address, port = carveraPort } = endpoint;
      // The session code is loaded at the first connection, not with the plug-in.
      const { connectCarveraSession } = await import('./session/session.ts');
      return connectCarveraSession({
        id,
        name,
        // The session gets a function and not an open stream, so it decides when to connect. The
        // stream is bound to the lifetime signal that the session passes in, while the signal of
        // the connection attempt goes to the session separately.
        open: (lifetime) =>
          runtime.connectStream({
            endpoint: { address, port },
            transport: 'tcp',
            trust: { type: 'system' },
            connectTimeout: CONNECT_MILLISECONDS,
            idleTimeout: IDLE_MILLISECONDS,
            maximumReadBytes: withoutBound,
            maximumWriteBytes: withoutBound,
            signal: lifetime,
          }),
        runtime,
        manifest: machineManifestOf(manifest, carveraSubmissionConfiguration.manifest),
        facts: known.factsOf(id),
        ...(askEvery !== undefined && { askEvery }),
        signal,
      });
    },
  });
};

export const carveraMachine = createCarveraMachine();
