// Starts the threads of a kernel host. Whoever asks may be the code of a model, which runs in the host's own thread. Each
// host has this thread, so it loads nothing but what it needs.
import { realpathSync } from 'node:fs';
import { dirname, isAbsolute, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { parentPort, Worker, workerData, type MessagePort } from 'node:worker_threads';
import type { StartedThreadData } from './started.ts';

export interface StarterSettings {
  /**
   * A file at the top of the program's folder, of which only its own modules are started. Node.js refuses the folder itself
   * where it allows another whose name begins alike, such as "qiv-data" beside "qiv".
   */
  readonly programFile: string;
  readonly compileCache?: string | undefined;
}

export type StarterRequest =
  | {
      readonly type: 'start';
      readonly id: number;
      readonly entry: string;
      /** The thread's end of its connection, on which what it is started with waits. */
      readonly port: MessagePort;
      readonly heapMegabytes?: number | undefined;
    }
  | { readonly type: 'terminate'; readonly id: number };

export interface ThreadEnd {
  readonly id: number;
  readonly failure: ThreadFailure | undefined;
}

/** An error in parts: one that came from a thread loses them when it is passed on. */
type ThreadFailure = Readonly<Record<'name' | 'message' | 'stack' | 'code', string | undefined>>;

const program = dirname(realpathSync.native((workerData as StarterSettings).programFile));
const threads = new Map<number, Worker>();

parentPort!.on('message', (request: StarterRequest) => {
  if (request.type === 'terminate') void threads.get(request.id)?.terminate();
  else start(request);
});

function start({ id, entry, port, heapMegabytes }: StarterRequest & { type: 'start' }): void {
  const end = (failure?: ThreadFailure) => {
    threads.delete(id);
    port.close(); // in case that no thread took it
    parentPort!.postMessage({ id, failure } satisfies ThreadEnd, []);
  };
  try {
    const data: StartedThreadData = { entry: ownModule(entry), port };
    const thread = new Worker(new URL('started.ts', import.meta.url), {
      workerData: data,
      transferList: [port],
      ...(heapMegabytes && { resourceLimits: { maxOldGenerationSizeMb: heapMegabytes } }),
    });
    let failure: ThreadFailure | undefined;
    thread.once('error', (error) => (failure = failureOf(error)));
    thread.once('exit', () => end(failure));
    threads.set(id, thread);
  } catch (error) {
    end(failureOf(error));
  }
}

function failureOf(error: unknown): ThreadFailure {
  const { name, message = String(error), stack, code } = error as Partial<NodeJS.ErrnoException>;
  return { name, message, stack, code };
}

/**
 * A thread may start others without any limits, so none may run a module of a model's choice, nor one that a model could
 * have run such a module. By their names it is plain which ones this is about.
 */
function ownModule(entry: string): string {
  const path = realpathSync.native(fileURLToPath(entry));
  const way = relative(program, path);
  const isForeign = isAbsolute(way) || /(?:^|[/\\])(?:\.\.|node_modules|fixtures)[/\\]/.test(way);
  if (!isForeign && /-thread\.[jt]s$/.test(way)) return pathToFileURL(path).href;
  throw new Error(
    `Threads of a kernel host run the program's own "-thread.ts" modules, not ${entry}.`,
  );
}
