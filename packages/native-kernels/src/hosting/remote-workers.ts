import { PassThrough, Writable } from 'node:stream';
import { CodedError, onAbort, randomUuid } from '@zorlen/core';
import { createChannelClient, type ChannelClient, type ChannelPort } from '@zorlen/rpc';
import type { ContainedNativeProcess, NativeLaunch, NativeProcessEnd } from '../contract.ts';
import type { NativeWorkerHosting } from '../session/hosting.ts';
import { workerProtocol, type WorkerEvent } from './protocol.ts';

type Channel = ChannelClient<typeof workerProtocol>;

/** Has the process at the port's other end start the workers of this one, which may start none. */
export function createRemoteWorkers(port: ChannelPort): Required<NativeWorkerHosting> {
  const channel = createChannelClient({ port, protocolSchemas: workerProtocol });
  return {
    launch: (launch, signal) => startRemotely(channel, launch, signal),
    verify: (runtimePath, signal) => channel.call('verify', { runtimePath }, { signal }),
  };
}

async function startRemotely(
  channel: Channel,
  launch: NativeLaunch,
  signal: AbortSignal,
): Promise<ContainedNativeProcess> {
  const worker = randomUuid();
  const listening = new AbortController();
  const events = channel.listen(
    'run',
    {
      worker,
      launch: { ...launch, arguments: [...launch.arguments], resources: [...launch.resources] },
    },
    { signal: listening.signal },
  );
  // Nobody else would end a worker that is given up while it starts, or was given up before.
  const forgetSignal = onAbort(signal, () => listening.abort());
  let first: WorkerEvent | undefined;
  try {
    ({ value: first } = await events.next());
  } finally {
    forgetSignal();
  }
  signal.throwIfAborted();
  if (first?.type !== 'started') {
    throw new CodedError('NATIVE_WORKER_LOST', 'The process that starts workers has ended.');
  }
  const stdout = new PassThrough();
  const stderr = new PassThrough();
  return {
    stdin: new Writable({
      write(chunk: Uint8Array<ArrayBuffer>, _encoding, written) {
        channel.notify('input', { worker, bytes: new Uint8Array(chunk) });
        written();
      },
    }),
    stdout,
    stderr,
    ended: passOn(events, { stdout, stderr }),
    async terminate() {
      // Without an answer the other process is gone, and its workers with it.
      await channel.call('terminate', { worker }).catch(() => undefined);
      listening.abort();
    },
    ...(first.canSample && {
      sampleResident: () => channel.call('sampleResident', { worker }),
    }),
  };
}

/** Reads on only when what came was taken, so that a worker that writes without end is slowed down. */
async function passOn(
  events: AsyncIterableIterator<WorkerEvent>,
  outputs: { readonly stdout: PassThrough; readonly stderr: PassThrough },
): Promise<NativeProcessEnd> {
  try {
    for await (const event of events) {
      if (event.type === 'ended') {
        const { message, exitCode, signal } = event;
        if (message !== undefined) return { error: new Error(message) };
        return {
          ...(exitCode !== undefined && { exitCode }),
          ...(signal !== undefined && { signal }),
        };
      }
      if (event.type === 'started') continue;
      const output = outputs[event.type];
      if (!output.write(event.bytes)) {
        await new Promise((resolve) => output.once('drain', resolve));
      }
    }
    return {};
  } catch (error) {
    return { error: error as Error };
  } finally {
    outputs.stdout.end();
    outputs.stderr.end();
  }
}
