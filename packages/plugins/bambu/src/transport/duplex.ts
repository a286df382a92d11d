/*
 * Wraps a byte stream as a Node.js duplex. A loop pushes what arrives and pauses when the duplex
 * has enough, until Node.js asks for more. Writes are passed on directly and answer through their
 * callbacks. Ending and destroying both close the stream and wait for the loop before they report.
 */
import { Duplex } from 'node:stream';
import { concatBytes } from '@zorlen/core';
import type { ByteStream } from '@zorlen/runtime/machines';
import { BambuProtocolError } from '../messages/error.ts';

type Done = (error?: Error | null) => void;

/** A lent byte stream in the form that the MQTT client works over. */
export function toDuplex(stream: ByteStream): Duplex {
  let closing: Promise<void> | undefined;
  let resumed = Promise.withResolvers<void>();
  // Both final and destroy can get here; they share one promise, so the stream is closed only
  // once.
  const close = () => (closing ??= stream.close());

  const write = async (chunks: readonly unknown[], done: Done): Promise<void> => {
    const bytes = chunks.map(bytesOf);
    // One unusable chunk fails the whole batch before any of it is written.
    if (!bytes.every((one) => one !== undefined)) {
      done(new BambuProtocolError('BAMBU_MQTT_WRITE_INVALID'));
      return;
    }
    try {
      await stream.write(concatBytes(bytes));
    } catch (error) {
      done(new BambuProtocolError('BAMBU_MQTT_WRITE_FAILED', undefined, { cause: error }));
      return;
    }
    done();
  };
  const end = async (done: Done, reason?: Error | null): Promise<void> => {
    // The error that destroy was given comes before a failure to close.
    let failure = reason;
    try {
      await close();
    } catch (error) {
      failure ??= new BambuProtocolError('BAMBU_MQTT_CLOSE_FAILED', undefined, { cause: error });
    }
    resumed.resolve(); // nobody reads on
    await pumping;
    done(failure);
  };

  const duplex = new Duplex({
    allowHalfOpen: false,
    writableObjectMode: true, // else Node.js would refuse other chunks in its own words
    write: (chunk, _encoding, done) => void write([chunk], done),
    writev: (chunks, done) =>
      void write(
        chunks.map(({ chunk }) => chunk as unknown),
        done,
      ),
    read: () => resumed.resolve(),
    final: (done) => void end(done),
    destroy: (error, done) => void end(done, error),
  });
  const pump = async (): Promise<void> => {
    try {
      for await (const chunk of stream.readable) {
        if (duplex.destroyed) return;
        // Renewed before the push: a read that comes during it resolves the new promise, and the
        // loop doesn't wait for a call that has already come.
        resumed = Promise.withResolvers();
        if (!duplex.push(chunk)) await resumed.promise;
      }
      // Ends the reading side; as half-open is off, the writing side then ends too.
      if (!duplex.destroyed) duplex.push(null);
    } catch (error) {
      duplex.destroy(new BambuProtocolError('BAMBU_MQTT_READ_FAILED', undefined, { cause: error }));
    }
  };
  const pumping = pump();
  return duplex;
}

function bytesOf(chunk: unknown): Uint8Array | undefined {
  if (typeof chunk === 'string') return new TextEncoder().encode(chunk);
  return chunk instanceof Uint8Array ? chunk : undefined;
}
