/*
 * Speaks to the geometry host over one port, with one request under way at a time. `run` and
 * `readConfig` post a frame through `ask` and share the single `pending` promise, which a result,
 * an error, the loss of the port or `close` settles, whichever comes first. Events that arrive
 * meanwhile go to the subscribers, except for file progress, which goes to the callback. Once
 * closed, the client takes no more requests.
 */
import { CodedError, isPlainRecord, Topic } from '@zorlen/core';
import { toNodeFsPort } from '@zorlen/filesystem/client';
import type { MainMessagePort } from '@zorlen/rpc';
import type { SuiteAnswerFrame, SuiteRequestFrame, SuiteRunOptions } from '@zorlen/types';

export interface GeometryEvent {
  readonly type: string;
  readonly [key: string]: unknown;
}

/** One run of tests in the geometry host. */
export interface GeometryRunnerClient {
  /**
   * Throws at once, without a promise, while another request is pending or after the client is
   * closed.
   */
  run(options: SuiteRunOptions): Promise<unknown>;
  /** Reads the project's configuration of its tests there, since it is a program too. */
  readConfig(path: string): Promise<unknown>;
  on(type: string, handler: (event: GeometryEvent) => void): () => void;
  /** The run still ends with an answer of its own. */
  abort(reason: string): void;
  close(): Promise<void>;
}

export interface GeometryRunnerClientOptions {
  /** Hears of each file whose tests are done. Others learn of it with the result. */
  readonly onFileProgress?: (event: GeometryEvent) => void;
}

export function createGeometryRunnerClient(
  port: MainMessagePort | MessagePort,
  { onFileProgress }: GeometryRunnerClientOptions = {},
): GeometryRunnerClient {
  const events = new Topic<GeometryEvent>({ name: 'GeometryRunnerClient.events' });
  const channel = toNodeFsPort(port);
  let pending: PromiseWithResolvers<unknown> | undefined;
  let isClosed = false;

  channel.addEventListener('message', ({ data }) => {
    // Answers are not matched to a request by an id: a frame counts for whatever is pending, and
    // is dropped when nothing is.
    if (!isPlainRecord(data) || isClosed || !pending) return;
    const frame = data as unknown as SuiteAnswerFrame;
    if (frame.type === 'event') {
      if (frame.event.type === 'file-progress') onFileProgress?.(frame.event);
      else events.emit(frame.event);
    } else if (frame.type === 'result') {
      // Resolving only schedules the caller's continuation, so the completion events are emitted
      // before code that awaits the run goes on.
      takePending()?.resolve(frame.result);
      tellResult(frame.result);
    } else if (frame.type === 'error') {
      const { message, transport } = frame;
      // The error takes the code of the transport failure, by which callers tell a hang from a
      // lost process.
      const error = transport
        ? Object.assign(new CodedError(transport.code, message), { transport })
        : new Error(message);
      takePending()?.reject(error);
    }
  });
  channel.addEventListener('close', () => {
    isClosed = true;
    takePending()?.reject(
      new Error('The geometry process connection closed before the Metrova suite completed.'),
    );
  });
  channel.start();

  return {
    run: (options) => ask({ type: 'run', options }),
    readConfig: (path) => ask({ type: 'read-config', path }),
    on: (type, handler) =>
      events.subscribe((event) => {
        if (event.type === type) handler(event);
      }),
    abort(reason) {
      if (!isClosed)
        channel.postMessage({ type: 'cancel', reason } satisfies SuiteRequestFrame, []);
    },
    async close() {
      // Set first, so that messages still on their way are ignored and no new request gets in.
      isClosed = true;
      takePending()?.reject(new Error('The Metrova runner was closed.'));
      channel.close();
      events.dispose();
    },
  };

  function ask(frame: SuiteRequestFrame): Promise<unknown> {
    if (isClosed || pending) throw new Error('The Metrova runner is closed or already running.');
    const asked = Promise.withResolvers<unknown>();
    pending = asked;
    try {
      channel.postMessage(frame, []);
    } catch (error) {
      // Posting can throw, for instance on options that can't be cloned. The slot is freed and the
      // caller gets a rejection.
      takePending()?.reject(error);
    }
    return asked.promise;
  }

  function takePending() {
    // Taking and clearing in one step lets only one of the possible endings settle the request.
    const taken = pending;
    pending = undefined;
    return taken;
  }

  function tellResult(result: unknown): void {
    const files: unknown = isPlainRecord(result) ? result['files'] : undefined;
    if (!Array.isArray(files)) return; // a configuration
    // `type` comes after the spread, so a field of that name in the file's entry can't replace it.
    for (const file of files as readonly object[]) events.emit({ ...file, type: 'file-complete' });
    events.emit({ type: 'run-complete', result });
  }
}
