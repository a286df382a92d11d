import { realpath } from 'node:fs/promises';
import { totalmem } from 'node:os';
import { onAbort } from '@zorlen/core';
import { createPushQueue, createChannelServer, type ChannelPort } from '@zorlen/rpc';
import { liesWithin } from '@zorlen/filesystem/location';
import type { ContainedNativeProcess, NativeLaunch } from '../contract.ts';
import { spawnContained } from '../sandbox/contained.ts';
import { acquireNativeSandbox, releaseNativeSandbox } from '../sandbox/runtime.ts';
import { verifyResources } from '../sandbox/verify-resources.ts';
import { limitMemory } from './memory-limit.ts';
import { findRuntimeDamage } from './runtime-damage.ts';
import { workerProtocol, type WorkerEvent, type WorkerRun } from './protocol.ts';

export interface WorkerServiceOptions {
  /** The folder of all prepared runtimes. Nothing else is started. */
  readonly store: string;
  /** The one folder of the asker, where its workers find the project and write their files. */
  readonly temporaryFolder: string;
  /** Settles when the sandbox's programs can be found. */
  readonly programsReady: Promise<void>;
  /** What a worker may take of the memory, as other models: half of it. */
  readonly maxResidentBytes?: number;
}

/**
 * Starts workers for a process that may start none. It runs other people's models, so it gets no more than they have
 * anyway: a sandbox with prepared programs and its own folder.
 */
export function serveNativeWorkers(port: ChannelPort, options: WorkerServiceOptions): void {
  const workers = new Map<string, ContainedNativeProcess>();
  const workerOf = (args: unknown) => workers.get((args as { worker: string }).worker);
  createChannelServer({
    port,
    sessionKey: 'native-workers',
    keepaliveInterval: 24 * 60 * 60 * 1000, // most kernel hosts never read from the port
    hello: {},
    protocolSchemas: workerProtocol,
    impl: {
      async call(_context, name, args, signal) {
        if (name === 'terminate') return workerOf(args)?.terminate();
        if (name === 'sampleResident') return workerOf(args)?.sampleResident?.();
        const { runtimePath } = args as { runtimePath: string };
        await assertWithin(runtimePath, options.store);
        return findRuntimeDamage(options.store, runtimePath, signal);
      },
      async listen(_context, _name, args, signal) {
        const { worker, launch } = args as WorkerRun;
        await options.programsReady;
        await assertAdmitted(launch, options);
        await verifyResources(launch);
        const { maxResidentBytes = totalmem() / 2 } = options;
        const process = limitMemory(await startWithLease(launch), maxResidentBytes);
        workers.set(worker, process);
        void process.ended.finally(() => workers.delete(worker));
        onAbort(signal, () => void process.terminate());
        return outputOf(process);
      },
      notify(_context, _name, args) {
        const { bytes } = args as { bytes: Uint8Array };
        workerOf(args)?.stdin.write(bytes);
      },
    },
  });
}

async function assertAdmitted(
  { runtimePath, workspacePath, artifactPath }: NativeLaunch,
  { store, temporaryFolder }: WorkerServiceOptions,
): Promise<void> {
  await assertWithin(runtimePath, store);
  await assertWithin(workspacePath, temporaryFolder);
  await assertWithin(artifactPath, temporaryFolder);
}

/** What lies there now must really lie there: the paths are given to the sandbox as they are. */
async function assertWithin(path: string, folder: string): Promise<void> {
  const realFolder = await realpath(folder);
  if ((await realpath(path)) === path && path !== realFolder && liesWithin(path, realFolder))
    return;
  throw new Error(`A native worker may not use the folder ${path}.`);
}

async function startWithLease(launch: NativeLaunch): Promise<ContainedNativeProcess> {
  acquireNativeSandbox();
  try {
    const process = await spawnContained(launch);
    void process.ended.finally(releaseNativeSandbox);
    return process;
  } catch (error) {
    await releaseNativeSandbox();
    throw error;
  }
}

/** What a worker writes, and how it ends. It is read no faster than the other side takes it. */
function outputOf({
  stdout,
  stderr,
  ended,
  sampleResident,
}: ContainedNativeProcess): AsyncIterable<WorkerEvent> {
  const queue = createPushQueue<WorkerEvent>();
  queue.push({ type: 'started', canSample: sampleResident !== undefined });
  const closed = Object.entries({ stdout, stderr }).map(([name, stream]) => {
    const type = name as 'stdout' | 'stderr';
    stream.on('data', (chunk: Uint8Array) => {
      stream.pause();
      queue.push({ type, bytes: new Uint8Array(chunk) }, () => stream.resume());
    });
    return new Promise((resolve) => stream.on('close', resolve));
  });
  void (async () => {
    const [end] = await Promise.all([ended, ...closed]);
    queue.push({ type: 'ended', ...('error' in end ? { message: end.error.message } : end) });
    queue.close();
  })();
  return queue.iterable;
}
