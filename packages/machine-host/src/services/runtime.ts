/*
 * Puts together the services that machine drivers may use, out of the secret store, the artifact
 * reader and the other parts that a host passes in. The credentials and discovery parts are built
 * once, while connection() makes a new frozen set of services at each call. Both share one clock,
 * which turns the injected now into ISO text. Secrets are looked up by reference when a service
 * needs them, not when the runtime is built.
 */
import type {
  MachineConnectionServices,
  MachineDiscoveryServices,
  MachineLogEntry,
} from '@zorlen/runtime/machines';
import type { MachineSecretStore } from '../secrets/secret-store.ts';
import { readCheckedArtifact, type ReadArtifact } from './artifact.ts';
import { listenDatagrams } from './datagrams.ts';
import { listSerialPorts, openSerial, type SerialDriver } from './serial.ts';
import { openSocket, readCertificate } from './sockets.ts';
import { captureRtspsStill } from './still/capture.ts';
import { findFfmpeg as findInstalledFfmpeg } from './still/ffmpeg.ts';
import { connectStream } from './streams.ts';
import { uploadFile } from './upload.ts';

export interface MachineRuntimeOptions {
  readonly secrets: MachineSecretStore;
  readonly readArtifact: ReadArtifact;
  readonly log?: (entry: MachineLogEntry) => void;
  readonly serial?: SerialDriver;
  readonly findFfmpeg?: () => Promise<string | undefined>;
  readonly now?: () => number;
}

/** All that the host lends to drivers. */
export interface MachineRuntime {
  readonly credentials: Pick<MachineSecretStore, 'has' | 'forget'>;
  readonly discovery: MachineDiscoveryServices;
  readonly connection: () => MachineConnectionServices;
  /** For binding alone: reads what a machine presents before anybody trusts it. */
  readonly readCertificate: typeof readCertificate;
}

export function createNodeMachineRuntime(options: MachineRuntimeOptions): MachineRuntime {
  const { secrets, readArtifact, log, serial, now = Date.now } = options;
  const { findFfmpeg = findInstalledFfmpeg } = options;
  const clock = Object.freeze({ now: () => new Date(now()).toISOString() });
  const connection = (): MachineConnectionServices => ({
    clock,
    // Without a log the entry is dropped; the async wrapper turns an exception thrown by the log
    // into a rejection.
    log: async (entry) => log?.(entry),
    connectStream,
    ...(serial && { openSerial: (request) => openSerial(serial, request) }),
    readArtifact: (request) => readCheckedArtifact(readArtifact, request),
    async resolveSecret({ reference, signal }) {
      signal.throwIfAborted();
      return secrets.resolve(reference);
    },
    uploadFile: (request) => uploadFile(request, (reference) => secrets.resolve(reference)),
    async captureNetworkStill(request) {
      const { endpoint, trust, secretRef, connectTimeout, signal } = request;
      return captureRtspsStill(request, {
        ffmpeg: await findFfmpeg(),
        // Passed as a function, so the secret is resolved only after the request has been checked
        // and ffmpeg found.
        password: () => secrets.resolve(secretRef),
        openUpstream: () =>
          openSocket({ endpoint, transport: 'tls', trust, connectTimeout, signal }),
        now,
      });
    },
  });
  return Object.freeze({
    credentials: Object.freeze({
      // Wrapped one by one, so that holders of credentials reach neither resolve nor stage.
      has: (reference: string) => secrets.has(reference),
      forget: (reference: string) => secrets.forget(reference),
    }),
    discovery: Object.freeze({
      clock,
      listenDatagrams,
      ...(serial && {
        listSerialPorts: ({ signal }: { readonly signal: AbortSignal }) =>
          listSerialPorts(serial, signal),
      }),
    }),
    connection: () => Object.freeze(connection()),
    readCertificate,
  });
}
