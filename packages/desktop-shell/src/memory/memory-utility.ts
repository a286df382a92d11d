/*
 * Gives a played utility the outward side of a process: a pid, output streams, a shared word and
 * an exit event. The shell holds the object while the played code gets its `controls`, and both
 * ways to end it, `kill` and `exit`, meet in `#end`.
 */
import { PassThrough } from 'node:stream';
import type { Channel, ForkOptions, ShellPort, Utility } from '../contract.ts';
import { TypedEmitter } from '../emitter.ts';
import type { MemoryProcess } from './memory-processes.ts';

/** What a played utility has in place of its process. */
export interface UtilityStage {
  parentPort: ShellPort;
  createChannel(): Channel;
  readonly sharedWord: SharedArrayBuffer;
  options: ForkOptions;
  writeError(text: string): void;
  exit(code: number): void;
}

export class MemoryUtility
  extends TypedEmitter<{ exit: [code: number | null] }>
  implements Utility
{
  /**
   * Counts for all shells in this process, so no two utilities share a pid.
   */
  static #lastPid = 0;

  readonly pid = ++MemoryUtility.#lastPid;
  readonly port: ShellPort;
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly #sharedWord = new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT);
  readonly #process: MemoryProcess;
  #hasEnded = false;

  constructor(process: MemoryProcess, port: ShellPort) {
    super();
    this.#process = process;
    this.port = port;
  }

  exchangeWord(current: number, next: number): void {
    // Writes only where the word still holds `current`. From 0, a call with 0 and 1 leaves 1, and
    // a further one with 0 and 2 changes nothing.
    Atomics.compareExchange(new Int32Array(this.#sharedWord), 0, current, next);
  }

  kill(): boolean {
    return this.#end(null);
  }

  get controls(): Pick<UtilityStage, 'sharedWord' | 'writeError' | 'exit'> {
    return {
      sharedWord: this.#sharedWord,
      writeError: (text) => this.stderr.write(text),
      exit: (code) => this.#end(code),
    };
  }

  /**
   * The first end wins and decides the code; later ones return false. The ports close at once, but
   * the event waits a turn, so a listener added right after `kill` still hears it.
   */
  #end(code: number | null): boolean {
    if (this.#hasEnded) return false;
    this.#hasEnded = true;
    this.#process.end();
    setImmediate(() => {
      this.emit('exit', code);
      this.stdout.end();
      this.stderr.end();
    });
    return true;
  }
}
