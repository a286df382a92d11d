import { once } from 'node:events';
import { connect } from 'node:net';
import type { Socket } from 'node:net';
import { encodeFrame } from '../wire/frames.ts';
import { writeFrame } from '../wire/socket-link.ts';
import type { Hello } from './process-sockets.ts';
import type { RelayedEnd } from './registry.ts';

/** Dials both ends and passes on what they say, as it comes. Returns false when one of them can't be reached. */
export async function relaySockets(...ends: readonly [RelayedEnd, RelayedEnd]): Promise<boolean> {
  const [one, other] = ends.map(({ address }) => connect(address).on('error', () => {})) as [
    Socket,
    Socket,
  ];
  try {
    await Promise.all([once(one, 'connect'), once(other, 'connect')]);
  } catch {
    one.destroy();
    other.destroy();
    return false;
  }
  writeFrame(one, encodeFrame({ end: ends[0].end } satisfies Hello));
  writeFrame(other, encodeFrame({ end: ends[1].end } satisfies Hello));
  passOn(one, other);
  passOn(other, one);
  return true;
}

function passOn(from: Socket, to: Socket): void {
  from.pipe(to);
  from.once('close', () => to.end()); // a process that dies says no goodbye
}
