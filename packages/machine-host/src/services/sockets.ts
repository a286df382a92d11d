/*
 * Opens TCP and TLS connections and decides whether the other end is the one expected. With system
 * trust Node checks the certificate during the handshake; with a pin the handshake accepts any
 * certificate and openSocket compares its digest afterwards. readCertificate uses the same
 * handshake without a comparison and hands over just the certificate, from which pinOf makes the
 * pin for later connections.
 */
import { connect as connectTcp, isIP, type Socket } from 'node:net';
import { connect as connectTls, TLSSocket } from 'node:tls';
import { after, contentDigestOf, onAbort } from '@zorlen/core';
import type { NetworkEndpoint, ServiceTrust } from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';

export interface OpenSocket {
  readonly endpoint: NetworkEndpoint;
  readonly transport: 'tls' | 'tcp';
  readonly trust: ServiceTrust;
  readonly connectTimeout: number;
  readonly signal: AbortSignal;
}

/** Gives a socket whose other end has proven itself, where the transport can prove it. */
export async function openSocket(request: OpenSocket): Promise<Socket> {
  const { endpoint, transport, trust, connectTimeout, signal } = request;
  if (signal.aborted) throw new MachineError('MACHINE_CONNECT_ABORTED', signal.reason);
  const socket = transport === 'tls' ? startTls(endpoint, trust) : startTcp(endpoint);
  // Success, failure, timeout and abort all settle this one promise, and the first to come wins.
  // An 'error' precedes its 'close', so the more telling cause is kept.
  const { promise: settled, resolve, reject } = Promise.withResolvers<void>();
  const fail = (error: unknown) => reject(new MachineError('MACHINE_CONNECT_FAILED', error));
  // On a TLS socket 'connect' fires before the handshake, when there is no certificate to compare
  // yet.
  socket.once(transport === 'tls' ? 'secureConnect' : 'connect', resolve);
  socket.once('error', fail);
  socket.once('close', fail);
  const callOff = [
    after(connectTimeout, () => reject(new MachineError('MACHINE_CONNECT_TIMEOUT'))),
    onAbort(signal, (reason) => reject(new MachineError('MACHINE_CONNECT_ABORTED', reason))),
  ];
  try {
    await settled;
    // Must come before the socket is returned: with a pin nothing else has checked the other end
    // so far.
    if (socket instanceof TLSSocket && !isTrusted(certificateOf(socket), trust)) {
      throw new MachineError('MACHINE_TLS_PIN_MISMATCH');
    }
    return socket;
  } catch (error) {
    socket.on('error', () => undefined); // one more may come while it is torn down
    socket.destroy();
    throw error;
  } finally {
    // The timer and the abort listener end here, as do the error listeners. From now on the socket
    // belongs to the caller, who must listen for 'error' and handle an abort.
    for (const stop of callOff) stop();
    socket.removeListener('error', fail);
    socket.removeListener('close', fail);
  }
}

function startTcp({ address, port }: NetworkEndpoint): Socket {
  return connectTcp({ host: address, port });
}

/**
 * The name is sent along only if the address is a host name, since TLS server names may not be IP
 * addresses.
 */
function startTls({ address, port }: NetworkEndpoint, trust: ServiceTrust): Socket {
  return connectTls({
    host: address,
    port,
    // A pinned certificate is compared whole, so who signed it doesn't matter.
    rejectUnauthorized: trust.type === 'system',
    ...(isIP(address) === 0 && { servername: address }),
  });
}

/** The certificate that the other end presents, in DER form. */
function certificateOf(socket: TLSSocket): Uint8Array | undefined {
  return socket.getPeerX509Certificate()?.raw;
}

/** How a certificate is written down, for a binding to remember it. */
export const pinOf = (certificate: Uint8Array): ServiceTrust & { readonly type: 'pinned' } => ({
  type: 'pinned',
  certificate: contentDigestOf(certificate),
});

/**
 * For system trust any certificate passes, so this holds only after a handshake with
 * rejectUnauthorized on. A missing or empty certificate fails under both kinds of trust.
 */
export function isTrusted(certificate: Uint8Array | undefined, trust: ServiceTrust): boolean {
  if (!certificate || certificate.length === 0) return false;
  return trust.type === 'system' || pinOf(certificate).certificate === trust.certificate;
}

/** Reads the certificate of a service that nobody trusts yet, and sends it nothing. */
export async function readCertificate(
  request: Omit<OpenSocket, 'transport' | 'trust'>,
): Promise<Uint8Array> {
  // Only the type matters: it makes startTls accept any certificate, and the pin itself is never
  // compared here.
  const anyPin = { type: 'pinned', certificate: '' } as const;
  const { promise, resolve, reject } = Promise.withResolvers<Uint8Array>();
  const { endpoint, connectTimeout, signal } = request;
  if (signal.aborted) throw new MachineError('MACHINE_CONNECT_ABORTED', signal.reason);
  const socket = startTls(endpoint, anyPin) as TLSSocket;
  socket.once('secureConnect', () => {
    const certificate = certificateOf(socket);
    if (certificate) resolve(certificate);
    else reject(new MachineError('MACHINE_TLS_PIN_MISMATCH'));
  });
  const fail = (error: unknown) => reject(new MachineError('MACHINE_CONNECT_FAILED', error));
  // Stays attached, unlike in openSocket, so an error that comes while the socket is destroyed
  // still has a listener.
  socket.on('error', fail);
  socket.once('close', fail);
  const callOff = [
    after(connectTimeout, () => reject(new MachineError('MACHINE_CONNECT_TIMEOUT'))),
    onAbort(signal, (reason) => reject(new MachineError('MACHINE_CONNECT_ABORTED', reason))),
  ];
  try {
    return await promise;
  } finally {
    for (const stop of callOff) stop();
    // Runs on success too: the caller gets the bytes and never the connection.
    socket.destroy();
  }
}
