/*
 * Opens the TLS stream that MQTT runs over, within fixed timeouts and byte limits, and turns
 * failures into protocol errors. The limits are exported because the printer link counts towards
 * them, to open its next connection in time.
 */
import { codeOf } from '@zorlen/core';
import type {
  ByteStream,
  MachineConnectInput,
  MachineConnectionServices,
  ServiceTrust,
} from '@zorlen/runtime/machines';
import { BambuProtocolError } from '../messages/error.ts';
import { bambuCandidateAddress } from './endpoint.ts';

/** What one connection may carry in its whole life. An X1C sends as much in about ten minutes. */
export const maximumReadBytes = 4 * 1024 * 1024;
export const maximumWriteBytes = 256 * 1024;

export async function openMqttStream(
  { candidate, signal }: Pick<MachineConnectInput, 'candidate' | 'signal'>,
  { connectStream }: Pick<MachineConnectionServices, 'connectStream'>,
  { trust, port }: { readonly trust: ServiceTrust; readonly port: number },
): Promise<ByteStream> {
  try {
    // The await is needed: a promise returned as it is would reject outside this try.
    return await connectStream({
      endpoint: { address: bambuCandidateAddress(candidate), port },
      transport: 'tls',
      trust,
      connectTimeout: 10_000,
      idleTimeout: 90_000,
      maximumReadBytes,
      maximumWriteBytes,
      signal,
    });
  } catch (error) {
    // An abort comes first, so that a cancelled attempt isn't told as a printer that doesn't
    // answer.
    signal.throwIfAborted();
    throw codeOf(error) === 'MACHINE_TLS_PIN_MISMATCH'
      ? new BambuProtocolError(
          'BAMBU_CERTIFICATE_CHANGED',
          'The printer shows another certificate than when it was added.',
          { cause: error },
        )
      : new BambuProtocolError(
          'BAMBU_MQTT_TRANSPORT_FAILED',
          'The printer doesn’t answer. Check that it is switched on and on the same network.',
          { cause: error },
        );
  }
}
