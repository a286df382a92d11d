import { existsSync } from 'node:fs';
import { extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { MessageChannel, type MessagePort, receiveMessageOnPort } from 'node:worker_threads';
import { messageOf } from '@zorlen/core';
import { checkAbort, startHostThread } from '@zorlen/runtime/kernel-services';
import { kernelOptions } from '../kernel/module-options.ts';
import { _warn } from '../kernel/warnings.ts';
import {
  ANSWERS,
  BEATS,
  type GuardAnswer,
  type GuardMessage,
  type ProbeAnswer,
  type ProbeRequest,
  type SupervisorData,
} from './requests.ts';

const LOOK_MS = 100; // between two looks at whether the model was stopped
const SILENCE_MS = 60_000; // even a very busy computer lets a living supervisor count once in this time

/** The end of the guard that asks and waits. It blocks its thread, as all steps of the kernel do. */
class Supervisor {
  readonly #port: MessagePort;
  readonly #signal = new Int32Array(new SharedArrayBuffer(8));
  #requests = 0;
  #isLost = false;

  constructor(script: URL) {
    const { port1, port2 } = new MessageChannel();
    this.#port = port1;
    const workerData: SupervisorData = {
      port: port2,
      signal: this.#signal,
      wasmModule: kernelOptions.wasmModule,
    };
    const thread = startHostThread(script, {
      workerData,
      transferList: [port2],
      isBackground: true,
    });
    void thread.ended.then(() => (this.#isLost = true));
  }

  /** Whether it can't serve any more. */
  get isLost(): boolean {
    return this.#isLost;
  }

  /** Gives nothing where the supervisor never came to life. */
  run(request: ProbeRequest, seconds: number): ProbeAnswer | undefined {
    this.#requests += 1;
    const id = this.#requests;
    this.#tell({ type: 'run', id, seconds, request });
    let beats = -1;
    let heardAt = performance.now();
    for (;;) {
      const answers = Atomics.load(this.#signal, ANSWERS);
      const found = receiveMessageOnPort(this.#port) as { message: GuardAnswer } | undefined;
      if (found?.message.id === id) return found.message.answer;
      if (found) continue; // a late answer to a step that was stopped
      try {
        checkAbort();
      } catch (error) {
        this.#tell({ type: 'stop' });
        throw error;
      }
      const counted = Atomics.load(this.#signal, BEATS);
      if (counted !== beats) {
        beats = counted;
        heardAt = performance.now();
      } else if (performance.now() - heardAt > SILENCE_MS) {
        this.#isLost = true;
        if (counted === 0) return undefined;
        return { type: 'fault', reason: 'the guard of the kernel ended' };
      }
      Atomics.wait(this.#signal, ANSWERS, answers, LOOK_MS);
    }
  }

  #tell(message: GuardMessage): void {
    const files = message.type === 'run' ? message.request.bodies : [];
    this.#port.postMessage(
      message,
      files.map(({ buffer }) => buffer as ArrayBuffer),
    );
  }
}

let supervisor: Supervisor | undefined;
let reason: string | undefined;
let isMissingFiles = false;
let hasWarned = false;

/** Why no probe worker can run here, or null. */
export function whyNoWorker(): string | null {
  if (typeof SharedArrayBuffer !== 'function') return 'there is no shared memory here';
  try {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 0);
    return null;
  } catch (error) {
    return `this thread may not wait (${messageOf(error)})`;
  }
}

/** The supervisor, started for the first step that needs it; nothing where none can run. */
export function _probeSupervisor(folder = import.meta.dirname): Supervisor | undefined {
  if (supervisor && !supervisor.isLost) return supervisor;
  reason ??= whyNoWorker() ?? undefined;
  if (reason) return undefined;
  const extension = extname(import.meta.filename);
  const scripts = ['_defeature_supervisor-thread', '_defeature_worker'].map(
    (name) => name + extension,
  );
  const missing = scripts.find((script) => !existsSync(join(folder, script)));
  if (missing) {
    isMissingFiles = true;
    reason = `no probe worker (${missing} is missing next to ${folder})`;
    return undefined;
  }
  try {
    supervisor = new Supervisor(pathToFileURL(join(folder, scripts[0]!)));
  } catch (error) {
    reason = `no probe worker (${messageOf(error)})`;
    return undefined;
  }
  return supervisor;
}

/** Has all later steps run in this kernel. */
export function _giveUpWorker(why: string): void {
  reason = `no probe worker (${why})`;
  supervisor = undefined;
}

/** The supervisor for a step, if any. Tells the person once when the program lacks the worker's files. */
export function _supervisor(operation: string): Supervisor | undefined {
  const found = _probeSupervisor();
  if (!found && isMissingFiles && !hasWarned) {
    hasWarned = true;
    _warn(
      `${operation}: ${reason}; the kernel steps that can crash (of removeFillets, removeFaces, surfaceFillet, shell, offset, thicken and cells) run in this kernel, without a time limit`,
    );
  }
  return found;
}
