/*
 * Stands in for a network connection by calling the simulator directly. Its messages reach
 * subscribers as encoded bytes, commands go in as JSON text, and uploads are stored as programs
 * for a later print to find. Closing, by hand or by the signal, ends all subscriptions before
 * `ended` resolves.
 */
import { readPlateProgram } from '@zorlen/bambu-studio-plugin/container';
import { onAbort } from '@zorlen/core';
import type { BambuLink } from '../session/link.ts';
import { readSimulatedProgram } from './program.ts';
import type { BambuSimulator } from './simulator.ts';

/** Joins a session and a simulated printer. */
export function createSimulatorLink(simulator: BambuSimulator, signal: AbortSignal): BambuLink {
  const ended = Promise.withResolvers<void>();
  const stops = new Set<() => void>();
  const close = async (): Promise<void> => {
    forgetSignal();
    for (const stop of stops) stop();
    simulator.schedule(); // nobody listens any more
    ended.resolve();
  };
  const forgetSignal = onAbort(signal, () => void close());
  const encoder = new TextEncoder();
  return {
    subscribe(handler) {
      const stop = simulator.messages.subscribe((message) => handler(encoder.encode(message)));
      stops.add(stop);
      return stop;
    },
    async publish(message) {
      simulator.handle(JSON.stringify(message));
    },
    async upload({ remoteName, bytes }) {
      // Empty bytes hold no container to open, so they are read as an empty program.
      const plate = bytes.length === 0 ? bytes : readPlateProgram(bytes);
      simulator.programs.set(remoteName, readSimulatedProgram(plate));
    },
    ended: ended.promise,
    close,
  };
}
