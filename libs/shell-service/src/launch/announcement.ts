import { randomUUID } from 'node:crypto';
import { createMarkerFilter } from './marker-filter.ts';

export type LaunchAnswer = 'started' | 'not-started' | 'unknown';

/** How a contained shell tells that it runs. What comes before is the sandbox's own. */
export interface LaunchAnnouncement {
  /** What the contained shell runs ahead of its own command. */
  readonly command: string;
  pass(chunk: Uint8Array): Uint8Array | undefined;
  /** The output has ended, by its end of file or otherwise. */
  end(isEndOfFile: boolean): void;
  readonly answer: Promise<LaunchAnswer>;
  abandon(): void;
  /** The last of what the sandbox said. */
  preamble(): string;
}

const preambleBytes = 2048;

/**
 * A shell announces itself on standard output of a terminal, on standard error otherwise. Each launch has a marker that
 * nobody can guess.
 */
export function createLaunchAnnouncement(descriptor: 1 | 2): LaunchAnnouncement {
  const nonce = randomUUID().replaceAll('-', '');
  const { promise: answer, resolve } = Promise.withResolvers<LaunchAnswer>();
  let preamble = Buffer.alloc(0);
  const filter = createMarkerFilter(Buffer.from(`\x1b]7771;qiv-launch;${nonce}\x07`), (bytes) => {
    preamble = Buffer.concat([preamble, bytes]).subarray(-preambleBytes);
  });
  return {
    command: String.raw`printf '\033]7771;qiv-launch;${nonce}\007'${descriptor === 2 ? ' >&2' : ''}`,
    answer,
    pass(chunk) {
      const rest = filter.pass(chunk);
      if (filter.seen) resolve('started');
      return rest;
    },
    end(isEndOfFile) {
      if (filter.seen) resolve('started');
      else resolve(isEndOfFile ? 'not-started' : 'unknown');
    },
    abandon: () => resolve('unknown'),
    preamble: () =>
      Buffer.concat([preamble, filter.pending]).subarray(-preambleBytes).toString('utf8').trim(),
  };
}
