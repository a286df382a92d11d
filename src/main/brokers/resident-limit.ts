import type { LiveHost } from './kernel-hosts.ts';

export interface ResidentLimit {
  /** The memory that processes hold, by their ids, as far as the system tells. */
  sample(pids: readonly number[]): Promise<ReadonlyMap<number, number>>;
  readonly maxBytes: number;
}

const SAMPLE_MILLISECONDS = 2000; // a runaway model takes some gigabytes in that time

/**
 * Ends kernel hosts that take more memory than they may, before the system ends something else. The
 * returned function is called whenever a host came or went: without hosts there is nothing to watch.
 */
export function createResidentWatch(
  { sample, maxBytes }: ResidentLimit,
  hosts: ReadonlyMap<string, LiveHost>,
  reportError: (error: unknown) => void,
): () => void {
  let timer: NodeJS.Timeout | undefined;

  return () => {
    if (hosts.size === 0) {
      clearInterval(timer);
      timer = undefined;
    } else {
      timer ??= setInterval(() => {
        sampleResidentUtilities().catch(reportError);
      }, SAMPLE_MILLISECONDS).unref();
    }
  };

  async function sampleResidentUtilities(): Promise<void> {
    const sampled = [...hosts.values()];
    const bytes = await sample(sampled.map(({ process }) => process.utility.pid));
    for (const host of sampled) check(host, bytes.get(host.process.utility.pid));
  }

  function check(host: LiveHost, bytes: number | undefined): void {
    if (bytes === undefined) return;
    const { hostId, process } = host;
    host.peakResidentBytes = Math.max(bytes, host.peakResidentBytes ?? 0);
    if (bytes <= maxBytes) return;
    reportError(
      new Error(
        `registerRuntimeMain: utility ${hostId} resident memory ${bytes} bytes exceeds ${maxBytes}; killing it`,
      ),
    );
    if (!process.utility.kill()) return;
    host.exceeded = {
      limit: 'host.utility.resident',
      unit: 'By',
      maximum: maxBytes,
      demand: { kind: 'measured', value: bytes },
      origin: 'host-option',
    };
  }
}
