import { createPushQueue } from '@zorlen/rpc';
import type { ByteStream, ConnectStreamRequest, OpenSerialRequest } from '../services.ts';

/** The machine's end of a byte stream that a driver opened. */
export interface TestStream {
  readonly request: ConnectStreamRequest | OpenSerialRequest;
  /** Text is sent as UTF-8. */
  send(data: string | Uint8Array): void;
  /** Ends what the driver reads, as a machine that hangs up. */
  end(failure?: { readonly error: unknown }): void;
  /** The next chunk that the driver wrote; nothing once it closed the stream. */
  read(): Promise<Uint8Array | undefined>;
  /** The next line that the driver wrote, without its end. */
  readLine(): Promise<string | undefined>;
  readonly closed: Promise<void>;
}

/** Joins a driver and a test by bytes in memory. */
export function createTestStream(request: TestStream['request']): {
  readonly driver: ByteStream;
  readonly machine: TestStream;
} {
  const toDriver = createPushQueue<Uint8Array>();
  const toMachine = createPushQueue<Uint8Array>();
  const closed = Promise.withResolvers<void>();
  let isClosed = false;
  let rest = '';

  const close = (): void => {
    if (isClosed) return;
    isClosed = true;
    toDriver.close();
    toMachine.close();
    closed.resolve();
  };
  const fail = (): void => {
    toDriver.close({ error: new Error('MACHINE_STREAM_ABORTED') });
    close();
  };
  if (request.signal.aborted) fail();
  else request.signal.addEventListener('abort', fail, { once: true });

  const read = async (): Promise<Uint8Array | undefined> => (await toMachine.iterable.next()).value;
  return {
    driver: {
      readable: toDriver.iterable,
      async write(bytes) {
        if (isClosed) throw new Error('MACHINE_STREAM_WRITE_FAILED');
        toMachine.push(bytes.slice());
      },
      async close() {
        close();
      },
    },
    machine: {
      request,
      send: (data) =>
        toDriver.push(typeof data === 'string' ? new TextEncoder().encode(data) : data.slice()),
      end: (failure) => toDriver.close(failure),
      read,
      async readLine() {
        for (;;) {
          const end = rest.indexOf('\n');
          if (end >= 0) {
            const line = rest.slice(0, end);
            rest = rest.slice(end + 1);
            return line.replace(/\r$/, '');
          }
          const chunk = await read();
          if (!chunk) return undefined;
          rest += new TextDecoder().decode(chunk);
        }
      },
      closed: closed.promise,
    },
  };
}
