// The MQTT session with a printer.

import { after, codeOf, onAbort, randomUuid, Topic, untilAborted } from '@zorlen/core';
import type {
  ByteStream,
  MachineConnectInput,
  MachineConnectionServices,
  MachineManifest,
} from '@zorlen/runtime/machines';
import { MqttClient } from 'mqtt';
import { BambuProtocolError } from '../messages/error.ts';
import { bambuUser } from '../models/device-values.ts';
import type { BambuLink } from '../session/link.ts';
import { resolveAccessCode } from './access-code.ts';
import { toDuplex } from './duplex.ts';
import { bambuCandidateAddress, bambuServicePort } from './endpoint.ts';
import { maximumReadBytes, maximumWriteBytes, openMqttStream } from './mqtt-stream.ts';

/**
 * Well below the stream's idle timeout of 90 seconds, so a quiet connection is kept up by its
 * pings.
 */
const KEEP_ALIVE_SECONDS = 30;
const RENEW_AT = 0.75; // of what a connection may carry: the rest lasts for minutes
const OVERLAP_MILLISECONDS = 2000; // what is on its way over the old connection still arrives
/**
 * The least time from the start of one renewal to the start of the next, so that failures don't
 * lead to an attempt with each message.
 */
const RETRY_MILLISECONDS = 10_000;

export interface PrinterLinkOptions {
  readonly input: MachineConnectInput;
  readonly runtime: MachineConnectionServices;
  readonly manifest: MachineManifest;
}

interface Connection {
  readonly client: MqttClient;
  /** Fails when the connection is lost: the client itself would wait for an answer for ever. */
  readonly lost: Promise<never>;
  /** Whether it has carried most of what it may. */
  readonly isWorn: () => boolean;
}

/**
 * Resolves once the first connection has subscribed to reports; if that fails, the error goes to
 * the caller.
 */
export async function openPrinterLink(options: PrinterLinkOptions): Promise<BambuLink> {
  const link = new PrinterLink(options);
  await link.open();
  return link;
}

/**
 * A connection may carry only so much in its life, and printers talk all the time. So the next connection is opened
 * while the last one still works: both hear every report and reply, whichever of them the question went over.
 */
class PrinterLink implements BambuLink {
  readonly #options: PrinterLinkOptions;
  readonly #messages = new Topic<Uint8Array>({ name: 'bambu messages' });
  /**
   * Clients that are connecting or connected, with the old one during an overlap. When the last is
   * gone and no renewal is under way, the link has ended.
   */
  readonly #open = new Set<MqttClient>();
  /** What the printer hasn't confirmed to have got. */
  readonly #sending = new Set<Promise<unknown>>();
  readonly #ended = Promise.withResolvers<void>();
  /**
   * The connection that new messages go out on. Others in the set above only listen.
   */
  #current: Connection | undefined;
  /**
   * Unknown until the candidate or the first report tells it; after that it stays the same.
   */
  #serial: string | undefined;
  #serialKnown = Promise.withResolvers<string>();
  #isRenewing = false;
  #triedAt = -Infinity;
  #isClosed = false;
  #forgetSignal = (): void => undefined;

  constructor(options: PrinterLinkOptions) {
    this.#options = options;
    const { serial } = options.input.candidate.claimedIdentity;
    if (serial !== undefined) this.#learnSerial(serial);
  }

  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  async open(): Promise<void> {
    this.#current = await this.#connect();
    this.#forgetSignal = onAbort(this.#options.input.signal, () => void this.close());
  }

  subscribe(handler: (message: Uint8Array) => void) {
    return this.#messages.subscribe(handler);
  }

  async publish(message: Parameters<BambuLink['publish']>[0]): Promise<void> {
    // A printer that was found by its address alone tells its number with its first report.
    const serial = await untilAborted(this.#serialKnown.promise, this.#options.input.signal);
    // Read only after the wait, as a renewal may have replaced the connection meanwhile. There
    // must have been a successful open().
    const { client, lost } = this.#current!;
    const topic = `device/${serial}/request`;
    // With QoS 1 this settles when the printer has confirmed the message, or fails as soon as the
    // connection is lost.
    const sending = Promise.race([
      client.publishAsync(topic, JSON.stringify(message), { qos: 1 }),
      lost,
    ]);
    // Stays in the set until it settles, since #renew changes connections only when the set is
    // empty.
    this.#sending.add(sending);
    try {
      await sending;
    } finally {
      this.#sending.delete(sending);
    }
  }

  /**
   * Goes over a connection of its own and doesn't count towards the limits of the MQTT one. The
   * runtime gets the reference to the secret, not the code.
   */
  async upload({ remoteName, bytes, signal }: Parameters<BambuLink['upload']>[0]): Promise<void> {
    const { input, runtime, manifest } = this.#options;
    const { secretRef, serviceTrust } = input.connection;
    await runtime.uploadFile({
      endpoint: {
        address: bambuCandidateAddress(input.candidate),
        port: bambuServicePort(manifest, 'upload'),
      },
      trust: serviceTrust['upload'] ?? { type: 'system' },
      connectTimeout: 30_000,
      username: bambuUser,
      secretRef,
      remoteName,
      bytes,
      signal,
    });
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    // Set before anything is awaited: a second call returns at once, and a #connect under way sees
    // it after subscribing and gives up.
    this.#isClosed = true;
    this.#forgetSignal();
    await Promise.all([...this.#open].map((client) => client.endAsync(true)));
    // Resolved here in any case, because #endIfLost does nothing during a renewal.
    this.#ended.resolve();
  }

  #learnSerial(serial: string): void {
    this.#serial = serial;
    this.#serialKnown.resolve(serial);
  }

  /**
   * Makes one connection from start to end: access code, counted stream, client, login,
   * subscription. The code is resolved anew each time.
   */
  async #connect(): Promise<Connection> {
    const { input, runtime, manifest } = this.#options;
    const password = await resolveAccessCode(input, runtime);
    const stream = countBytes(
      await openMqttStream(input, runtime, {
        trust: input.connection.serviceTrust['mqtt'] ?? { type: 'system' },
        port: bambuServicePort(manifest, 'mqtt'),
      }),
    );
    // Version 4 is MQTT 3.1.1. The client's own reconnecting is off because its stream can be used
    // only once; #renew makes the next connection with a new one.
    const client = new MqttClient(() => toDuplex(stream), {
      protocolVersion: 4,
      clientId: `qiv-${randomUuid()}`,
      username: bambuUser,
      password,
      keepalive: KEEP_ALIVE_SECONDS,
      connectTimeout: 10_000,
      reconnectPeriod: 0,
    });
    // Added before the login, so that close() also ends a client that is still connecting.
    this.#open.add(client);
    client.on('message', (topic, payload) => this.#take(topic, payload));
    const { promise: lost, reject: lose } = Promise.withResolvers<never>();
    lost.catch(() => undefined); // nobody may be waiting
    // Fails waiting messages first, then checks whether the whole link has ended.
    client.on('close', () => {
      lose(connectionLost());
      this.#lose(client);
    });
    try {
      await untilConnected(client);
      // Without a serial, "+" matches one level of the topic, so the reports of any serial come in
      // until #take has learnt one.
      await Promise.race([client.subscribeAsync(`device/${this.#serial ?? '+'}/report`), lost]);
      if (this.#isClosed) throw connectionLost();
    } catch (error) {
      this.#open.delete(client);
      await client.endAsync(true);
      throw error;
    }
    return { client, lost, isWorn: stream.isWorn };
  }

  /**
   * For "device/abc/report" the serial is "abc". If none is known yet, the first to report sets
   * it, and messages with another serial are dropped.
   */
  #take(topic: string, payload: Uint8Array): void {
    const serial = topic.split('/')[1]!;
    if (this.#serial === undefined) this.#learnSerial(serial);
    if (serial !== this.#serial) return;
    this.#messages.emit(payload);
    // Wear is checked with each message that arrives; there is no timer for it.
    const isDue = this.#current?.isWorn() && !this.#isRenewing && !this.#isClosed;
    if (isDue && performance.now() - this.#triedAt > RETRY_MILLISECONDS) void this.#renew();
  }

  /**
   * Replaces a worn connection while the old one goes on listening. If it fails, the old one stays
   * in use and a later message starts the next attempt.
   */
  async #renew(): Promise<void> {
    this.#isRenewing = true;
    this.#triedAt = performance.now();
    const { runtime } = this.#options;
    try {
      const last = this.#current!;
      const next = await this.#connect();
      // Over another connection, a stop could overtake the start before it.
      while (this.#sending.size > 0) await Promise.allSettled(this.#sending);
      // Nothing is awaited between finding the set empty and this line, so no message can still
      // start on the old connection.
      this.#current = next;
      after(OVERLAP_MILLISECONDS, () => void last.client.endAsync().catch(() => undefined));
    } catch (error) {
      const message = `The next connection to the printer failed: ${codeOf(error) ?? 'unknown'}`;
      // A failure to log is swallowed, as nobody awaits this method.
      await runtime.log({ level: 'warning', message }).catch(() => undefined);
    } finally {
      // Cleared before the check, since #endIfLost does nothing while it is set. A loss during the
      // renewal was passed over there and is caught up on here.
      this.#isRenewing = false;
      if (this.#isClosed || !this.#current?.client.connected) this.#endIfLost();
    }
  }

  #lose(client: MqttClient): void {
    this.#open.delete(client);
    this.#endIfLost();
  }

  #endIfLost(): void {
    if (this.#open.size === 0 && !this.#isRenewing) this.#ended.resolve();
  }
}

const connectionLost = (cause?: unknown) =>
  new BambuProtocolError(
    'BAMBU_MQTT_TRANSPORT_FAILED',
    'The connection to the printer was lost.',
    cause === undefined ? undefined : { cause },
  );

/**
 * 4 stands for a bad user name or password, 5 for a client that isn't authorized.
 */
const refusedLogin: ReadonlySet<unknown> = new Set([4, 5]); // return codes of MQTT 3.1.1

/**
 * The first event decides; later ones find the promise settled. The error listener stays for the
 * client's whole life, because Node.js throws an error event that nobody listens to.
 */
function untilConnected(client: MqttClient): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  client.once('connect', () => resolve());
  client.on('error', (error) => {
    const isRefused = refusedLogin.has((error as { code?: unknown }).code);
    reject(
      isRefused
        ? new BambuProtocolError(
            'BAMBU_ACCESS_CODE_REFUSED',
            'The printer refuses this access code. Its screen shows the right one.',
            { cause: error },
          )
        : connectionLost(error),
    );
  });
  client.once('close', () => reject(connectionLost()));
  return promise;
}

/**
 * Passes bytes through unchanged and counts both directions, so that #take can tell when a new
 * connection is due.
 */
function countBytes(stream: ByteStream): ByteStream & { readonly isWorn: () => boolean } {
  let read = 0;
  let written = 0;
  return {
    readable: (async function* () {
      for await (const chunk of stream.readable) {
        read += chunk.length;
        yield chunk;
      }
    })(),
    async write(bytes) {
      // Counted before the write, so bytes of a failed write count too.
      written += bytes.length;
      await stream.write(bytes);
    },
    close: () => stream.close(),
    // Either direction is enough: more than 3,145,728 bytes read or 196,608 written. That leaves a
    // quarter of each limit for the change of connections.
    isWorn: () => read > maximumReadBytes * RENEW_AT || written > maximumWriteBytes * RENEW_AT,
  };
}
