import { readPlateProgram } from '@zorlen/bambu-studio-plugin/container';
import { onAbort } from '@zorlen/core';
import { readEstimates } from '../job-facts.ts';
import type { BambuLink } from '../session/link.ts';
import type { BambuSimulator, SimulatedRun } from './simulator.ts';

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
      simulator.programs.set(remoteName, plateOf(bytes));
    },
    ended: ended.promise,
    close,
  };
}

/** Prints take as long as their slicer has promised. */
function plateOf(bytes: Uint8Array): SimulatedRun['plate'] {
  const { seconds = 600, layers = 50 } =
    bytes.length === 0 ? {} : readEstimates(readPlateProgram(bytes));
  return { duration: Math.max(1, seconds) * 1000, layers };
}
