/*
 * Runs geometry jobs in a process of their own, driven by frames from the main process. A project
 * frame brings the ports to files and bundler, a job frame starts a task, and a cancel frame
 * aborts the latest job. Each job reports its events and then its result or failure under its
 * requestId, while a regular sign of life goes out beside it. For a run, a runner and its kernel
 * client are made anew and closed at the end; the project's files are shared by the jobs.
 */
import { every, messageOf } from '@zorlen/core';
import {
  measureNamedDistance,
  readMetrovaConfig,
  type MetrovaRunner,
  type NamedDistanceRequest,
} from '@zorlen/metrova';
import { createBundlerModuleVm, type VmFileSystem } from '@zorlen/module-vm';
import { createRemoteBundler } from '@zorlen/module-vm/remote';
import { wrapMessagePortMain, type MainMessagePort, type ParentPortMessage } from '@zorlen/rpc';
import { createRuntimeClient, utilityMainTransport } from '@zorlen/runtime/client';
import { createWorkerFileSystemProxy } from '@zorlen/runtime/host';
import type { GeometryTask, GeometryToMainFrame, MainToGeometryFrame } from '@zorlen/types';
import { createHostMetrovaRunner } from '../runners/host-runner.ts';

/** This process's port to the main process. */
export interface GeometryParentPort {
  on(event: 'message', handler: (message: ParentPortMessage) => void): unknown;
  on(event: 'close', handler: () => void): unknown;
  start(): void;
  postMessage(frame: GeometryToMainFrame, ports: []): void;
}

interface Project {
  readonly root: string;
  /**
   * A promise, so that the project is there at once for jobs that arrive before its files are
   * open; these wait for it.
   */
  readonly files: Promise<VmFileSystem>;
}

const HEARTBEAT_MILLISECONDS = 1000;

/** Makes this process the geometry host: it does one job at a time, as the main process gives them. */
export function serveGeometryHost(parentPort: GeometryParentPort): void {
  const post = (frame: GeometryToMainFrame) => parentPort.postMessage(frame, []);
  let project: Project | undefined;
  // Holds the latest job only. A cancel frame with another requestId is late or meant for an
  // earlier job, and does nothing.
  let stop: { readonly requestId: number; readonly now: (reason: string) => void } | undefined;

  parentPort.on('message', ({ data, ports }) => {
    const frame = data as MainToGeometryFrame;
    if (frame.type === 'project') project = openProject(frame.root, ports);
    if (frame.type === 'cancel' && stop?.requestId === frame.requestId) stop.now(frame.reason);
    if (frame.type !== 'job') return;
    const { requestId, task } = frame;
    const controller = new AbortController();
    // Set before the job begins, so a cancel frame that follows at once finds it.
    stop = { requestId, now: (reason) => controller.abort(new Error(reason)) };
    const onEvent = (event: { readonly type: string }) => post({ type: 'event', requestId, event });
    // The first port of a job frame leads to the kernel host, unlike that of a project frame,
    // which leads to the files. Errors cross to the main process as text only.
    perform(task, { project, runtime: ports[0], signal: controller.signal, onEvent }).then(
      (result) => post({ type: 'answer', requestId, result }),
      (error: unknown) => post({ type: 'failed', requestId, message: messageOf(error) }),
    );
  });
  parentPort.on('close', () => process.exit());
  // The handlers are in place by now, so no frame arrives unheard.
  parentPort.start();
  post({ type: 'alive' });
  every(HEARTBEAT_MILLISECONDS, () => post({ type: 'alive' }));
}

function openProject(root: string, [files, bundler]: readonly MainMessagePort[]): Project {
  // The ports have no names: the sender must put the files first and the bundler second.
  const port = wrapMessagePortMain(files!);
  port.onClose(() => process.exit()); // no job can run without the files, and the next process gets them again
  const opened = createWorkerFileSystemProxy({ port });
  const bundleSources = createRemoteBundler(wrapMessagePortMain(bundler!));
  // The bundler's port takes the place of any bundleSources that the proxy may have.
  const project = { root, files: opened.then((proxy) => ({ ...proxy, bundleSources })) };
  project.files.catch(() => undefined); // the first job tells
  return project;
}

interface JobSurroundings {
  readonly project: Project | undefined;
  readonly runtime: MainMessagePort | undefined;
  readonly signal: AbortSignal;
  readonly onEvent: (event: { readonly type: string }) => void;
}

async function perform(task: GeometryTask, { project, runtime, signal, onEvent }: JobSurroundings) {
  // Measuring needs neither project nor ports, so it comes before the check for them.
  if (task.type === 'measure') {
    return measureNamedDistance(task.request as NamedDistanceRequest);
  }
  if (!project) throw new Error('The geometry host has no project.');
  const files = await project.files;
  if (task.type === 'read-config') {
    const vm = createBundlerModuleVm({ filesystem: files });
    return readMetrovaConfig(vm, task.path, signal).finally(() => vm.dispose());
  }
  const runner = await createRunner({ root: project.root, files, runtimePort: runtime! });
  const stopRelay = relayEvents(runner, onEvent);
  const abort = () => runner.abort((signal.reason as Error).message);
  signal.addEventListener('abort', abort);
  try {
    // A cancel may have come while the runner was being created, before the listener was there. An
    // aborted signal doesn't fire again, so it is checked here once.
    signal.throwIfAborted();
    return await runner.run(task.options);
  } finally {
    // The listener goes first, so that a late cancel doesn't reach a runner that is closing.
    signal.removeEventListener('abort', abort);
    stopRelay();
    await runner.close();
  }
}

export interface GeometryRunnerOptions {
  readonly root: string;
  readonly files: VmFileSystem;
  /** The port of the kernel host that builds the models. */
  readonly runtimePort: MainMessagePort;
}

/** A runner whose kernel host ends with it. */
export async function createRunner({
  root,
  files,
  runtimePort,
}: GeometryRunnerOptions): Promise<MetrovaRunner> {
  const transport = utilityMainTransport({ port: runtimePort, release: () => undefined });
  const client = createRuntimeClient({ transport });
  try {
    const runner = await createHostMetrovaRunner({ root, files, client });
    // The client ends even if closing the runner fails.
    return { ...runner, close: () => runner.close().finally(() => client.terminate()) };
  } catch (error) {
    // Without a runner nobody else would end the client.
    await client.terminate();
    throw error;
  }
}

/** The results of whole files come with the result of the run; until then they matter if it never comes. */
function relayEvents(
  runner: MetrovaRunner,
  tell: (event: { readonly type: string }) => void,
): () => void {
  // A finished file is sent on as 'file-progress', so the receiver can tell it from a final
  // result.
  const stops = [
    runner.on('run-start', tell),
    runner.on('file-start', tell),
    runner.on('test-start', tell),
    runner.on('test-complete', tell),
    runner.on('file-complete', (event) => tell({ ...event, type: 'file-progress' })),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
