/*
 * Turns one discovery datagram into a candidate machine, or throws `BAMBU_DISCOVERY_INVALID`. The
 * bytes are measured, decoded and split into a map of headers, from which the model, serial number
 * and name are taken. Identity is only claimed here: it is what the sender says, checked for form
 * and for agreement between model and serial number.
 */
import type { Datagram, MachineCandidate } from '@zorlen/runtime/machines';
import { announcementSuffix, isSerialOf, normalizeBambuModel } from '../models/device-values.ts';
import { manifestFacts } from '../models/facts.ts';
import { BambuProtocolError } from './error.ts';

export const maximumDiscoveryBytes = 8192;
const maximumLines = 64;

export interface HeardAnnouncement {
  readonly datagram: {
    readonly bytes: Uint8Array;
    readonly peer: Pick<Datagram['peer'], 'address' | 'interface'>;
  };
  readonly observedAt: string;
  readonly expiresAt: string;
}

/** Reads what a printer calls out on the network, which has the form of an HTTP message's head. */
export function parseBambuDiscoveryDatagram(heard: HeardAnnouncement): MachineCandidate {
  const { datagram, observedAt, expiresAt } = heard;
  const { address, interface: heardOn } = datagram.peer;
  const headers = headersOf(datagram.bytes);
  // Header names are stored in lower case, so the names asked for here must be in lower case too.
  const own = (name: string) => headers.get(`${name}${announcementSuffix}`);
  const model = normalizeBambuModel(upTo(64, own('devmodel')));
  // A `usn` header that is too long leaves the serial number out; `devid` is read only when there
  // is no `usn`. Without a serial number, the id is built on the network address.
  const serial = upTo(64, headers.has('usn') ? headers.get('usn') : own('devid'));
  if (!model || (serial !== undefined && !isSerialOf(model, serial))) throw invalid();
  return {
    id: `${manifestFacts[model].providerId}:${serial ?? address}`,
    name: upTo(128, own('devname')) ?? 'Bambu printer',
    endpoint: { transport: 'network', address, interface: heardOn },
    claimedIdentity: { model, ...(serial !== undefined && { serial }) },
    observedAt,
    expiresAt,
  };
}

function headersOf(bytes: Uint8Array): ReadonlyMap<string, string> {
  const [first = '', ...lines] = textOf(bytes).split(/\r?\n/);
  const isKnown = ['NOTIFY * HTTP/1.1', 'HTTP/1.1 200 OK'].includes(first.trim());
  // The first line isn't among `lines`, so a message may have 64 lines in all, blank ones
  // included.
  if (!isKnown || lines.length >= maximumLines) throw invalid();
  const headers = new Map<string, string>();
  for (const line of lines) {
    if (line === '') continue;
    // Only the first colon divides, so a value may hold a port. A line without one gives -1 and
    // fails the check below, and one bad line rejects the whole datagram.
    const colon = line.indexOf(':');
    const name = line.slice(0, colon).toLowerCase();
    const value = line.slice(colon + 1).trim();
    const isSound =
      line.length <= 512 &&
      colon > 0 &&
      name.length <= 128 &&
      value !== '' &&
      value.length <= 256 &&
      !headers.has(name);
    if (!isSound) throw invalid();
    headers.set(name, value);
  }
  return headers;
}

function textOf(bytes: Uint8Array): string {
  if (bytes.length > maximumDiscoveryBytes) throw invalid();
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw invalid();
  }
}

/**
 * A value that is too long is dropped, not cut: a name of 129 characters gives way to 'Bambu
 * printer'.
 */
const upTo = (maximum: number, value: string | undefined) =>
  value !== undefined && value.length <= maximum ? value : undefined;

const invalid = () => new BambuProtocolError('BAMBU_DISCOVERY_INVALID');
