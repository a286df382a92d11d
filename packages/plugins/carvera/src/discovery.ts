/*
 * Turns either an entered address or the broadcasts of mills into candidates for a connection. An
 * entered address is answered at once without listening; otherwise datagrams are parsed,
 * unreadable ones are dropped, and each mill is yielded the first time it is heard.
 */
import {
  candidateTimes,
  type DiscoveryInput,
  type MachineCandidate,
  type MachineDiscoveryEvent,
  type MachineDiscoveryServices,
} from '@zorlen/runtime/machines';
import { carveraDiscoveryPort, carveraPort } from './device-values.ts';
import { parseCarveraBroadcast } from './link/broadcast.ts';
import { carveraModel } from './manifest.ts';

/**
 * At one call a second, a mill is heard about five times in this span, so a lost datagram or two
 * doesn't hide it.
 */
const discoveryListen = 5000; // milliseconds; mills call out every second
const MAX_DATAGRAMS = 1024;
const MAX_DATAGRAM_BYTES = 512;

/** Hears the mills that call out, or takes the address that a person entered. */
export async function* discoverMills(
  { endpoint, signal }: Pick<DiscoveryInput, 'endpoint' | 'signal'>,
  { clock, listenDatagrams }: Pick<MachineDiscoveryServices, 'clock' | 'listenDatagrams'>,
  port = carveraDiscoveryPort,
): AsyncGenerator<MachineDiscoveryEvent> {
  // An endpoint of another transport ends the search with no candidates. An entered one isn't
  // contacted here, so being found doesn't mean that a mill answers.
  if (endpoint) {
    if (endpoint.transport !== 'network') return;
    const { address, port: entered = carveraPort } = endpoint;
    const name = `Carvera at ${address}`;
    yield { type: 'found', candidate: candidateOf({ name, address, port: entered }, clock.now()) };
    return;
  }
  // The ids yielded so far. Since an id is made of address and port, a mill that changes its name
  // meanwhile isn't offered again, while two mills with the same name both are.
  const told = new Set<string>();
  const heard = listenDatagrams({
    port,
    durationMs: discoveryListen,
    maximumDatagramBytes: MAX_DATAGRAM_BYTES,
    maximumDatagrams: MAX_DATAGRAMS,
    signal,
  });
  for await (const { bytes } of heard) {
    const broadcast = parseCarveraBroadcast(bytes);
    if (!broadcast) continue;
    const candidate = candidateOf(broadcast, clock.now());
    if (told.has(candidate.id)) continue;
    told.add(candidate.id);
    yield { type: 'found', candidate };
  }
}

/**
 * What a broadcast and an entered address have in common, so that both lead to the same form of
 * id.
 */
interface Announced {
  readonly name: string;
  readonly address: string;
  readonly port: number;
}

/** A mill that is busy is offered as well: whoever connects to it is told. */
function candidateOf({ name, address, port }: Announced, observedAt: string): MachineCandidate {
  return {
    id: `carvera:${address}:${port}`,
    name,
    endpoint: { transport: 'network', address, port },
    claimedIdentity: { model: carveraModel },
    ...candidateTimes(observedAt),
  };
}
