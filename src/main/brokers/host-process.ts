import { finished } from 'node:stream/promises';
import { after } from '@zorlen/core';
import type { Confinement, Shell, Utility } from '@zorlen/desktop-shell';

const STDERR_TAIL_CHARACTERS = 4096;

/** What a host is started with. A kernel host that waits serves whoever would start it equally. */
export interface HostStart {
  readonly entry: string;
  readonly env: Readonly<Record<string, string>>;
}

export interface HostForkOptions {
  readonly shell: Pick<Shell, 'forkUtility'>;
  readonly serviceName: string;
  readonly execArgv?: readonly string[] | undefined;
  readonly confinement?: Confinement | undefined;
}

/** The process of a host, in use or not yet. */
export class HostProcess {
  readonly utility: Utility;
  readonly start: HostStart;
  /** Settles after the exit, when everything that the process wrote is in the tail. */
  readonly stderrEnded: Promise<void>;
  #released = false;
  #stderrTail = '';

  constructor(start: HostStart, { shell, serviceName, execArgv, confinement }: HostForkOptions) {
    this.start = start;
    this.utility = shell.forkUtility(start.entry, {
      serviceName,
      env: { ...start.env },
      ...(execArgv && { execArgv }),
      ...(confinement && { confinement }),
    });
    this.utility.stdout.resume();
    this.utility.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      this.#stderrTail = (this.#stderrTail + chunk).slice(-STDERR_TAIL_CHARACTERS);
    });
    this.stderrEnded = finished(this.utility.stderr).catch(() => undefined);
  }

  get stderrTail(): string {
    return this.#stderrTail;
  }

  /** Whether the process ended because nobody wanted it any more. */
  get released(): boolean {
    return this.#released;
  }

  /**
   * Ends the process because nobody wants it any more. With a grace it learns that by the end of its parent port,
   * and can finish what it does.
   */
  release(graceMilliseconds = 0): void {
    this.#released = true;
    if (graceMilliseconds === 0) {
      this.utility.kill();
    } else {
      this.utility.port.close();
      after(graceMilliseconds, () => this.utility.kill());
    }
  }
}
