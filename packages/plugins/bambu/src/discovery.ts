/*
 * Finds printers of one model and yields an event for each. An entered address becomes a candidate
 * at once; otherwise one listener per discovery port runs, merged joins their datagrams as they
 * arrive, and candidateOf turns them into candidates. The ids already reported are kept per call,
 * so a printer that calls out repeatedly is told once in each search.
 */
import {
  candidateTimes,
  type Datagram,
  type DiscoveryInput,
  type MachineCandidate,
  type MachineDiscoveryEvent,
  type MachineDiscoveryServices,
} from '@zorlen/runtime/machines';
import { maximumDiscoveryBytes, parseBambuDiscoveryDatagram } from './messages/announcement.ts';
import { discoveryPorts, type BambuModel } from './models/device-values.ts';
import { manifestFacts } from './models/facts.ts';

/**
 * At that pace a printer calls at least twice in the twelve seconds, so one lost datagram needn't
 * hide it.
 */
const LISTEN_MILLISECONDS = 12_000; // printers call out about every five seconds
/**
 * Holds for each port, since every listener gets its own limit.
 */
const MAX_DATAGRAMS = 1024;

/** Hears printers of one model, or takes the address that a person entered. */
export async function* discoverPrinters(
  model: BambuModel,
  { endpoint, signal }: DiscoveryInput,
  { clock, listenDatagrams }: MachineDiscoveryServices,
): AsyncGenerator<MachineDiscoveryEvent> {
  if (endpoint) {
    // An address of another transport ends the search without an event, and without listening.
    if (endpoint.transport !== 'network') return;
    const { providerId, identity } = manifestFacts[model];
    // The model is taken over from the request. Nothing is sent to the address to confirm it.
    const candidate: MachineCandidate = {
      id: `${providerId}:${endpoint.address}`,
      name: `Bambu Lab ${identity.displayName}`,
      endpoint: { transport: 'network', address: endpoint.address },
      claimedIdentity: { model },
      ...candidateTimes(clock.now()),
    };
    yield { type: 'found', candidate };
    return;
  }
  const told = new Set<string>();
  const listening = discoveryPorts.map((port) =>
    listenDatagrams({
      port,
      durationMs: LISTEN_MILLISECONDS,
      maximumDatagramBytes: maximumDiscoveryBytes,
      maximumDatagrams: MAX_DATAGRAMS,
      signal,
    }),
  );
  for await (const datagram of merged(listening)) {
    const candidate = candidateOf(datagram, candidateTimes(clock.now()));
    // An unreadable datagram has no candidate and fails the comparison as well, so candidate is
    // defined wherever its id is read.
    const isNew = candidate?.claimedIdentity.model === model && !told.has(candidate.id);
    if (!isNew) continue;
    told.add(candidate.id);
    yield { type: 'found', candidate };
  }
}

/** Other devices call out in the same way. */
function candidateOf(
  datagram: Datagram,
  times: Pick<MachineCandidate, 'observedAt' | 'expiresAt'>,
): MachineCandidate | undefined {
  // The parser throws on what it can't accept. Caught here, one such datagram is skipped and the
  // search goes on.
  try {
    return parseBambuDiscoveryDatagram({ datagram, ...times });
  } catch {
    return undefined;
  }
}

/** Gives the items of all as they come. One that fails ends nothing for the others. */
async function* merged<Item>(sources: readonly AsyncIterable<Item>[]): AsyncGenerator<Item> {
  const iterators = sources.map((source) => source[Symbol.asyncIterator]());
  // A failure turns into a done result. The race below therefore doesn't reject, and just the
  // failed source drops out.
  const next = (iterator: AsyncIterator<Item>) =>
    iterator.next().then(
      (result) => ({ iterator, result }),
      () => ({ iterator, result: { done: true, value: undefined } as const }),
    );
  // Holds one open request per running source, and asks all of them at once.
  const pending = new Map(iterators.map((iterator) => [iterator, next(iterator)]));
  try {
    while (pending.size > 0) {
      const { iterator, result } = await Promise.race(pending.values());
      if (result.done) {
        pending.delete(iterator);
        continue;
      }
      // Asks again before the yield, so the source goes on while the consumer is busy. Requests of
      // the other sources stay in the map and keep their results.
      pending.set(iterator, next(iterator));
      yield result.value;
    }
  } finally {
    // Also reached when the consumer stops early. Sources that ended are no longer in the map; the
    // rest are told to close and waited for.
    await Promise.all(Array.from(pending.keys(), (iterator) => iterator.return?.()));
  }
}
