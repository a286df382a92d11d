import type { AnyMessage } from '@agentclientprotocol/sdk';
import { after, codeOf, messageOf, waitAtMost } from '@zorlen/core';
import type { AdapterProcess, SpawnOptions } from './adapter-process.ts';

/** Speaks with one agent. */
export interface AgentConnection {
  /** Rejects with what the agent refuses, or when it is gone. */
  request<Answer>(method: string, params: object): Promise<Answer>;
  /** Requests in the same way, and gives up after so many milliseconds. */
  call<Answer>(method: string, params: object, within: number): Promise<Answer>;
  notify(method: string, params: object): void;
  readonly process: Pick<AdapterProcess, 'stderr' | 'exited' | 'end'>;
  readonly closed: AbortSignal;
}

export interface ConnectOptions extends SpawnOptions {
  /** Called in the order in which the agent tells, and before the answer that follows. */
  readonly onNotification: (method: string, params: unknown) => void;
  /** The signal aborts when the agent doesn't wait any more. */
  readonly onRequest: (method: string, params: unknown, signal: AbortSignal) => Promise<unknown>;
}

const EXIT_MILLISECONDS = 1000;

/** Starts the agent's program. */
export async function connectToAgent(options: ConnectOptions): Promise<AgentConnection> {
  const [{ client, RequestError }, { spawnAcpAdapter }] = await Promise.all([
    import('@agentclientprotocol/sdk'),
    import('./adapter-process.ts'),
  ]);
  const { onNotification, onRequest } = options;
  const process = spawnAcpAdapter(options);
  const { readable, writable } = process.stream;
  // The library hands notifications on in its own time, so that an answer may overtake them.
  const others = new TransformStream<AnyMessage, AnyMessage>({
    transform(message, controller) {
      const isNotification = 'method' in message && !('id' in message);
      if (!isNotification || message.method.startsWith('$/')) return controller.enqueue(message);
      try {
        onNotification(message.method, message.params);
      } catch (error) {
        // An error here would end the connection, and with it the turn.
        console.warn(
          `${options.adapter.id}: "${message.method}" was left out: ${messageOf(error)}`,
        );
      }
    },
  });
  const connection = client({ name: 'qiv-host' })
    .onRequest('*', async ({ method, params, signal }) => {
      try {
        return await onRequest(method, params, signal);
      } catch (error) {
        const code = codeOf(error);
        throw new RequestError(-32603, messageOf(error), code === undefined ? undefined : { code });
      }
    })
    .connect({ readable: readable.pipeThrough(others), writable });
  void process.exited.then(() => connection.close(hasEnded(process.stderr())));
  const request = async <Answer>(method: string, params: object): Promise<Answer> => {
    try {
      return await connection.agent.request(method, params);
    } catch (error) {
      if (!connection.signal.aborted) throw error;
      // Its output ends a moment before the program does, which may have told why.
      let hasExited = false;
      await waitAtMost(
        EXIT_MILLISECONDS,
        process.exited.then(() => (hasExited = true)),
      );
      throw hasExited ? hasEnded(process.stderr()) : error;
    }
  };
  return {
    request,
    async call(method, params, within) {
      const late = Promise.withResolvers<never>();
      const callOff = after(within, () =>
        late.reject(new Error(`it did not answer "${method}" within ${within / 1000} s`)),
      );
      try {
        return await Promise.race([request<never>(method, params), late.promise]);
      } finally {
        callOff();
      }
    },
    notify: (method, params) => {
      void connection.agent.notify(method, params).catch(() => undefined); // its end is told elsewhere
    },
    process,
    closed: connection.signal,
  };
}

function hasEnded(stderr: string): Error {
  const lines = stderr.trimEnd().split('\n');
  const last = lines.at(-1)!;
  // Node.js ends with its version, below the error that nobody has caught.
  const error = last.startsWith('Node.js v') && lines.findLast((one) => /^\w*Error\b/.test(one));
  const line = (error || last).trim().slice(0, 200);
  return new Error(line ? `its program has ended (${line})` : 'its program has ended');
}
