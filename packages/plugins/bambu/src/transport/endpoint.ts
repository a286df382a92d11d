/*
 * Finds the address and the ports of a printer, from its candidate and its manifest, and throws
 * for a candidate that isn't on the network.
 */
import type { MachineCandidate, MachineManifest } from '@zorlen/runtime/machines';
import { BambuProtocolError } from '../messages/error.ts';

export function bambuCandidateAddress({ endpoint }: MachineCandidate): string {
  if (endpoint.transport === 'network') return endpoint.address;
  throw new BambuProtocolError(
    'BAMBU_MQTT_TRANSPORT_FAILED',
    'The printer is reached over the network.',
  );
}

/**
 * The manifest must list a service of this id with a port; the printer link asks for "mqtt" and
 * "upload".
 */
export function bambuServicePort(manifest: Pick<MachineManifest, 'connection'>, id: string) {
  return manifest.connection.services!.find((service) => service.id === id)!.port!;
}
