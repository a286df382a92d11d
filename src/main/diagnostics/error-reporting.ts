import type { DiagnosticsLog } from '@zorlen/diagnostics-log';

/** A failure that the maker is told of. Names, paths and texts of the person's own don't belong in it. */
export interface DesktopSignal {
  readonly message: string;
  readonly level: 'error';
  /** The fingerprint groups like failures; its first part names the event. */
  readonly fingerprint: readonly [event: string, ...parts: string[]];
  readonly tags: Readonly<Record<string, string>>;
  readonly contexts?: Readonly<Record<string, Readonly<Record<string, unknown>>>>;
}

/** What sends reports to the maker. The application works the same without one. */
export interface ErrorReportingClient {
  captureEvent(event: {
    message: string;
    level: 'error';
    fingerprint: string[];
    tags: Record<string, string>;
    contexts?: DesktopSignal['contexts'];
  }): void;
  /** Settles when everything was sent, or after this time. */
  flush(milliseconds: number): Promise<unknown>;
}

/** Keeps the failures in the log, from where a person can copy them, as long as nothing sends them. */
export function reportToLog(log: Pick<DiagnosticsLog, 'flush' | 'log'>): ErrorReportingClient {
  return {
    captureEvent({ message, tags: { qiv_event: event, ...tags }, contexts }) {
      log.log('error', `main.${event}`, { message, ...tags, ...contexts });
    },
    flush: () => log.flush(),
  };
}

const FLUSH_MILLISECONDS = 2000; // a person waits for the dialog that follows

export function reportDesktopSignal(
  signal: DesktopSignal | undefined,
  client: ErrorReportingClient | undefined,
): void {
  if (!signal) return;
  const { fingerprint, tags } = signal;
  client?.captureEvent({
    ...signal,
    fingerprint: [...fingerprint],
    tags: { ...tags, qiv_event: fingerprint[0] },
  });
}

export async function flushDesktopErrorReporting(
  client: ErrorReportingClient | undefined,
): Promise<void> {
  await client?.flush(FLUSH_MILLISECONDS).catch(() => undefined); // the person is told all the same
}
