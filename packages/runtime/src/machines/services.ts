// What the host lends to drivers. They open no socket, file or program themselves. Every failure is an
// error whose message is one upper-case code, such as "MACHINE_CONNECT_TIMEOUT".

import type { MachineArtifactReference } from './jobs.ts';
import type { MachineStill } from './still.ts';

export interface MachineClock {
  /** The current time as ISO 8601 text. Reports, candidates and receipts are stamped with it. */
  now(): string;
}

export interface MachineLogEntry {
  readonly level: 'debug' | 'info' | 'warning' | 'error';
  readonly message: string;
  readonly [detail: string]: unknown;
}

/** Which certificate a TLS service may present: one that the system trusts, or the one it was bound with. */
export type ServiceTrust =
  | { readonly type: 'system' }
  /** "sha256:" and the digest of the certificate in DER form. */
  | { readonly type: 'pinned'; readonly certificate: string };

export interface NetworkEndpoint {
  readonly address: string;
  readonly port: number;
}

export interface ByteStream {
  /** The received chunks in order; fails with the reason why the stream ended early. */
  readonly readable: AsyncIterable<Uint8Array>;
  /** Settles once the transport took the bytes. */
  write(bytes: Uint8Array): Promise<void>;
  /** Safe to repeat; settles once the connection has closed. */
  close(): Promise<void>;
}

/** Limits against which every byte counts for the whole life of the stream. */
interface StreamLimits {
  readonly maximumReadBytes: number;
  readonly maximumWriteBytes: number;
}

export interface ConnectStreamRequest extends StreamLimits {
  readonly endpoint: NetworkEndpoint;
  readonly transport: 'tls' | 'tcp';
  readonly trust: ServiceTrust;
  /** Milliseconds, as all times here. */
  readonly connectTimeout: number;
  /** Milliseconds without traffic after which the stream ends. */
  readonly idleTimeout: number;
  readonly signal: AbortSignal;
}

export interface OpenSerialRequest extends StreamLimits {
  readonly path: string;
  readonly baudRate: number;
  readonly signal: AbortSignal;
}

export interface SerialPortDescription {
  readonly path: string;
  /** Four hexadecimal digits each. */
  readonly vendorId?: string;
  readonly productId?: string;
  readonly manufacturer?: string;
  readonly serialNumber?: string;
}

export interface DatagramRequest {
  readonly port: number;
  readonly durationMs: number;
  /** The longest datagram that is taken. Longer ones and empty ones are skipped. */
  readonly maximumDatagramBytes: number;
  /** The number of datagrams after which the listening ends. */
  readonly maximumDatagrams: number;
  readonly signal: AbortSignal;
}

export interface Datagram {
  readonly bytes: Uint8Array;
  readonly peer: { readonly address: string; readonly interface: 'udp4'; readonly port: number };
}

export interface UploadRequest {
  readonly endpoint: NetworkEndpoint;
  readonly trust: ServiceTrust;
  readonly connectTimeout: number;
  readonly username: string;
  /** Names the password. */
  readonly secretRef: string;
  readonly remoteName: string;
  readonly bytes: Uint8Array;
  readonly signal: AbortSignal;
}

export interface NetworkStillRequest {
  readonly endpoint: NetworkEndpoint;
  readonly trust: ServiceTrust;
  readonly secretRef: string;
  readonly username: string;
  /** The path of the stream, such as "/streaming/live/1". */
  readonly path: string;
  /** The deadline of the whole capture, with its retries. */
  readonly connectTimeout: number;
  readonly maximumBytes: number;
  readonly signal: AbortSignal;
}

/** What a driver has while it looks for machines. */
export interface MachineDiscoveryServices {
  readonly clock: MachineClock;
  listenDatagrams(request: DatagramRequest): AsyncIterable<Datagram>;
  /** Absent where the host has no serial access. */
  readonly listSerialPorts?: (request: {
    readonly signal: AbortSignal;
  }) => Promise<readonly SerialPortDescription[]>;
}

/** What a connected session has. */
export interface MachineConnectionServices {
  readonly clock: MachineClock;
  log(entry: MachineLogEntry): Promise<void>;
  connectStream(request: ConnectStreamRequest): Promise<ByteStream>;
  /** Absent where the host has no serial access. */
  readonly openSerial?: (request: OpenSerialRequest) => Promise<ByteStream>;
  /** Gives the whole program in one chunk, after its length and digest were checked. */
  readArtifact(request: {
    readonly artifact: MachineArtifactReference;
    readonly maximumBytes: number;
    readonly signal: AbortSignal;
  }): AsyncIterable<Uint8Array>;
  /** The access code that a reference names. It is never logged. */
  resolveSecret(request: {
    readonly reference: string;
    readonly signal: AbortSignal;
  }): Promise<string>;
  /** Sends a file over FTP with implicit TLS, and checks that all of it arrived. */
  uploadFile(request: UploadRequest): Promise<{ readonly bytesWritten: number }>;
  /** Takes a picture of an RTSPS camera. Absent where the host can't. */
  readonly captureNetworkStill?: (request: NetworkStillRequest) => Promise<MachineStill>;
}
