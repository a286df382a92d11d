import { versionMessage, type VersionMismatch } from './wire/wire-frames.ts';

export interface Warnings {
  once(text: string): void;
  ofVersion(mismatch: VersionMismatch): void;
}

/** Tells each thing once: a peer of another build may repeat it with every frame. */
export function createWarnings(): Warnings {
  const told = new Set<string>();
  const once = (text: string): void => {
    if (told.has(text)) return;
    told.add(text);
    console.warn(`[rpc] ${text}`);
  };
  return {
    once,
    ofVersion: ({ received, kind }) =>
      once(`${versionMessage(received)} The frame is of kind "${kind}".`),
  };
}
