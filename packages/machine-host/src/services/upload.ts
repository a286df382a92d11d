import { X509Certificate } from 'node:crypto';
import { Readable } from 'node:stream';
import type { ConnectionOptions } from 'node:tls';
import { onAbort } from '@zorlen/core';
import type { ServiceTrust, UploadRequest } from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import { isTrusted, readCertificate } from './sockets.ts';

const MAX_UPLOAD_BYTES = 512 * 1024 * 1024;
const CHUNK_BYTES = 64 * 1024;

/** Sends a program over FTP with implicit TLS, the way printers take it. */
export async function uploadFile(
  request: UploadRequest,
  passwordOf: (reference: string) => Promise<string>,
): Promise<{ readonly bytesWritten: number }> {
  const { endpoint, trust, connectTimeout, username, secretRef, remoteName, bytes, signal } =
    request;
  // A line break in the name would be a command of its own.
  const isSound =
    bytes.length > 0 && bytes.length <= MAX_UPLOAD_BYTES && !/\p{Cc}/u.test(remoteName);
  if (!isSound) throw new MachineError('MACHINE_UPLOAD_REQUEST_INVALID');
  signal.throwIfAborted();
  const secureOptions = await secureOptionsFor(request, trust);

  const { Client, FTPError } = await import('basic-ftp');
  const client = new Client(connectTimeout);
  const forgetSignal = onAbort(signal, () => client.close());
  try {
    await client.access({
      host: endpoint.address,
      port: endpoint.port,
      user: username,
      password: await passwordOf(secretRef),
      secure: 'implicit',
      secureOptions,
    });
    signal.throwIfAborted();
    try {
      await client.uploadFrom(Readable.from(chunksOf(bytes), { objectMode: false }), remoteName);
    } catch (error) {
      if (error instanceof FTPError && error.code >= 500) {
        throw new MachineError('MACHINE_UPLOAD_REFUSED', error);
      }
      // The client closes when the connection ended, was reset or fell silent, but not for a blocked port.
      if (client.closed) throw new MachineError('MACHINE_UPLOAD_INTERRUPTED', error);
      throw error;
    }
    signal.throwIfAborted();
    if ((await client.size(remoteName)) !== bytes.length) {
      throw new MachineError('MACHINE_UPLOAD_TRANSFER_MISMATCH');
    }
    return { bytesWritten: bytes.length };
  } catch (error) {
    signal.throwIfAborted(); // else the client says that somebody closed it
    throw error;
  } finally {
    forgetSignal();
    client.close();
  }
}

/** Both connections of the session, for commands and for data, have to show the same certificate. */
async function secureOptionsFor(
  { endpoint, connectTimeout, signal }: UploadRequest,
  trust: ServiceTrust,
): Promise<ConnectionOptions> {
  const options: ConnectionOptions = {
    minVersion: 'TLSv1.2',
    rejectUnauthorized: true,
  };
  if (trust.type === 'system') return options;
  const certificate = await readCertificate({ endpoint, connectTimeout, signal });
  if (!isTrusted(certificate, trust)) throw new MachineError('MACHINE_TLS_PIN_MISMATCH');
  return {
    ...options,
    ca: new X509Certificate(certificate).toString(),
    allowPartialTrustChain: true,
    checkServerIdentity: (_host, { raw }) =>
      isTrusted(raw, trust) ? undefined : new MachineError('MACHINE_TLS_PIN_MISMATCH'),
  };
}

function* chunksOf(bytes: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
    yield bytes.subarray(start, start + CHUNK_BYTES);
  }
}
