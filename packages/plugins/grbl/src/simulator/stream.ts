import { after } from '@zorlen/core';
import { createPushQueue } from '@zorlen/rpc';
import type { ByteStream } from '@zorlen/runtime/machines';
import type { VirtualGrbl } from './virtual-grbl.ts';

const POWER_ON_MILLISECONDS = 20; // a reader is listening by then

/** The byte stream to a simulated controller, in place of a serial port. */
export function createVirtualGrblStream(grbl: VirtualGrbl): ByteStream {
  const encoder = new TextEncoder();
  const said = createPushQueue<Uint8Array>();
  const stopListening = grbl.onLine((line) => said.push(encoder.encode(`${line}\r\n`)));
  const callOff = after(POWER_ON_MILLISECONDS, () => grbl.powerOn());
  let isClosed = false;
  return {
    readable: said.iterable,
    async write(bytes) {
      if (!isClosed) grbl.receive(bytes);
    },
    async close() {
      isClosed = true;
      callOff();
      stopListening();
      grbl.powerOff();
      said.close();
    },
  };
}
