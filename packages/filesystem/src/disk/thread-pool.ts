import { parentPort, type Worker } from 'node:worker_threads';
import { startThread } from './start-thread.ts';

/** What threads of one kind can do, by the names of the calls. */
type Calls<Names> = { readonly [Name in keyof Names]: (...input: never[]) => unknown };

interface Request {
  readonly id: number;
  readonly call: string;
  readonly input: readonly unknown[];
}

interface Answer {
  readonly id: number;
  readonly answer: unknown;
}

/** Threads that may wait for the disk. They are started when there is work, and keep no process alive without it. */
export class ThreadPool<Names extends Calls<Names>> {
  readonly #program: URL;
  readonly #size: number;
  readonly #threads: PooledThread[] = [];

  constructor(program: URL, size: number) {
    this.#program = program;
    this.#size = size;
  }

  /** Asks the thread that has the least to do. Nothing is answered when it breaks. */
  async ask<Name extends keyof Names & string>(
    call: Name,
    ...input: Parameters<Names[Name]>
  ): Promise<ReturnType<Names[Name]> | undefined> {
    const answer = await this.#choose().ask(call, input);
    return answer as ReturnType<Names[Name]> | undefined;
  }

  /** Starts all threads. Until they have loaded their program, other work can go on. */
  start(): void {
    while (this.#threads.length < this.#size) this.#startThread();
  }

  #choose(): PooledThread {
    const idlest = this.#threads.toSorted((one, other) => one.waiting - other.waiting)[0];
    if (idlest && (idlest.waiting === 0 || this.#threads.length === this.#size)) return idlest;
    return this.#startThread();
  }

  #startThread(): PooledThread {
    const started = new PooledThread(this.#program, () => {
      this.#threads.splice(this.#threads.indexOf(started), 1);
    });
    this.#threads.push(started);
    return started;
  }
}

class PooledThread {
  readonly #worker: Worker;
  readonly #waiting = new Map<number, (answer: unknown) => void>();
  #lastId = 0;

  constructor(program: URL, onEnd: () => void) {
    this.#worker = startThread(program);
    this.#worker.on('message', ({ id, answer }: Answer) => {
      this.#waiting.get(id)?.(answer);
      this.#waiting.delete(id);
      if (this.#waiting.size === 0) this.#worker.unref();
    });
    this.#worker.unref(); // a listener that is added later would keep the process alive
    this.#worker.on('error', () => {
      onEnd();
      for (const answer of this.#waiting.values()) answer(undefined);
      this.#waiting.clear();
    });
  }

  get waiting(): number {
    return this.#waiting.size;
  }

  ask(call: string, input: readonly unknown[]): Promise<unknown> {
    const { promise, resolve } = Promise.withResolvers<unknown>();
    this.#lastId += 1;
    this.#waiting.set(this.#lastId, resolve);
    this.#worker.ref();
    this.#worker.postMessage({ id: this.#lastId, call, input } satisfies Request, []);
    return promise;
  }
}

/** Answers the calls of a pool. For the program of its threads. */
export function serveCalls<Names extends Calls<Names>>(calls: Names): void {
  parentPort!.on('message', ({ id, call, input }: Request) => {
    const answer = calls[call as keyof Names](...(input as never[]));
    parentPort!.postMessage({ id, answer } satisfies Answer, []);
  });
}
