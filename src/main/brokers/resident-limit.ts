import type { Utility } from '@zorlen/desktop-shell';
import type { LiveHost } from './kernel-hosts.ts';

export interface ResidentLimit {
  /** The memory that a process holds, or nothing where the system doesn't tell. */
  sample(utility: Utility): Promise<number | undefined>;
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
      timer ??= setInterval(sampleResidentUtilities, SAMPLE_MILLISECONDS).unref();
    }
  };

  function sampleResidentUtilities(): void {
    for (const host of hosts.values()) check(host).catch(reportError);
  }

  async function check(host: LiveHost): Promise<void> {
    const { hostId, process } = host;
    const bytes = await sample(process.utility);
    if (bytes === undefined) return;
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
