import { isEqual } from '@zorlen/core';
import type { HostProcess, HostStart } from './host-process.ts';

export interface SpareOptions {
  fork(start: HostStart): HostProcess;
  /** A host that nobody wants for so long is ended; without it, it waits for ever. */
  readonly idleMilliseconds?: number | undefined;
  reportError(error: unknown): void;
}

/** Keeps one kernel host running for a request to come, which then waits for no start. */
export class Spares {
  readonly #options: SpareOptions;
  #spare: { readonly process: HostProcess; readonly idleTimer?: NodeJS.Timeout } | undefined;

  constructor(options: SpareOptions) {
    this.#options = options;
  }

  /** Hands over the waiting host when it was started in just this way. */
  adopt(start: HostStart): HostProcess | undefined {
    return isEqual(this.#spare?.process.start, start) ? this.#take() : undefined;
  }

  ensure(start: HostStart): void {
    if (this.#spare) return;
    const { fork, idleMilliseconds, reportError } = this.#options;
    try {
      const process = fork(start);
      process.utility.once('exit', (code) => {
        if (this.#spare?.process === process) void this.#ended(process, code);
      });
      const idleTimer =
        idleMilliseconds === undefined
          ? undefined
          : setTimeout(() => this.release(), idleMilliseconds).unref();
      this.#spare = { process, ...(idleTimer && { idleTimer }) };
    } catch (error) {
      reportError(error);
    }
  }

  release(): void {
    this.#take()?.release();
  }

  #take(): HostProcess | undefined {
    const { process, idleTimer } = this.#spare ?? {};
    clearTimeout(idleTimer);
    this.#spare = undefined;
    return process;
  }

  async #ended(process: HostProcess, code: number | null): Promise<void> {
    this.#take();
    await process.stderrEnded;
    const tail = process.stderrTail && `: ${process.stderrTail}`;
    const message = `registerRuntimeMain: pooled spare exited with code ${code} before any request adopted it${tail}`;
    this.#options.reportError(new Error(message));
  }
}
