/*
 * Builds the brokers for compute stores, geometry, services and kernels, joins them through
 * callbacks, and returns them as one object. The services broker is built before the runtime and
 * the native kernels that its callbacks reach, so those callbacks look the two up when they are
 * called. A watch on the program's folder runs alongside: its digest is posted to the runtime, and
 * a random one takes its place once the files change or can't be read. Callers finish with
 * `end()`, which stops the digest messages first, then the hosts, then the stores and the watch.
 */
import { totalmem } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { contentDigestOf, randomUuid, type ContentDigest } from '@zorlen/core';
import type { ServicesHostEnvironment } from '@zorlen/services-frames';
import { programFrameType } from '@zorlen/types';
import { programFolder } from '../../version.ts';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import { ComputeStores } from '../brokers/compute-hold.ts';
import { createForkResolution } from '../brokers/fork-resolution.ts';
import { GeometryBroker } from '../brokers/geometry/geometry-broker.ts';
import { hostEnvironment } from '../brokers/host-environment.ts';
import { createKernelNetwork } from '../brokers/kernel-network.ts';
import { kernelHostConfinement } from '../brokers/kernel-host-confinement.ts';
import { registerRuntimeMain } from '../brokers/runtime.ts';
import type { RuntimeBroker } from '../brokers/runtime.ts';
import { ServicesBroker } from '../brokers/services/services.ts';
import { createRevisionEngineFailureReport } from '../diagnostics/revision-engine-failures.ts';
import { NativeKernels } from '../native-kernels/native-kernels.ts';
import { nativeKernelPlaces } from '../native-kernels/places.ts';
import { watchProgram, type ProgramWatch } from '../updates/identity/program-watch.ts';
import type { Foundation } from './start.ts';

export interface Hosts {
  readonly services: ServicesBroker;
  readonly computeStores: ComputeStores;
  readonly runtime: RuntimeBroker;
  readonly geometry: GeometryBroker;
  readonly nativeKernels: NativeKernels;
  /**
   * Narrowed to what readers need; closing the watch stays with `end()`.
   */
  readonly program: Pick<ProgramWatch, 'changed' | 'isUnchanged'>;
  /** Settles once everything that was accepted is on the disk. */
  end(): Promise<void>;
}

export interface ProjectRoots {
  readonly registry: ProjectRootRegistry;
  readonly homeRoot: string;
}

/**
 * Resolved from this module's own place and not from the working directory: `geometry-host.ts`
 * becomes `src/utility/geometry-host.ts`.
 */
const sourceOf = (path: string) => new URL(`../../utility/${path}`, import.meta.url);

/** Connects what the processes need of each other. The processes themselves start when somebody needs them. */
export function startHosts(
  { settings, log, shell, report }: Pick<Foundation, 'settings' | 'log' | 'shell' | 'report'>,
  { registry, homeRoot }: ProjectRoots,
  firstPicture?: Promise<void>,
): Hosts {
  // One folder for the geometry, services and kernel hosts. It is named both in their environments
  // and in the confinement of the geometry and kernel hosts, so the two have to change together.
  const compileCache = join(settings.userData, 'compile-cache');
  const logs = dirname(log.filePath);
  const common = { QIV_COMPILE_CACHE_DIR: compileCache, QIV_DESKTOP_LOG_DIR: logs };
  // With this variable Node.js takes the utilities' own cache for enabled, and writes nothing there.
  const { NODE_COMPILE_CACHE: _, ...environment } = process.env as Record<string, string>;
  const program = watchProgram(programFolder);
  const computeStores = new ComputeStores({
    shell,
    workerEntry: sourceOf('compute-store.ts'),
    directory: join(settings.userData, 'compute'),
    watchProgram: program.connect,
    log,
  });
  // Half of the machine's memory in bytes, so 16 GiB gives a limit of 8 GiB. The geometry and
  // kernel hosts are handed the same object.
  const residentLimit = { sample: shell.system.residentBytes, maxBytes: totalmem() / 2 };
  const geometry = new GeometryBroker({
    shell,
    utilityEntry: fileURLToPath(sourceOf('geometry-host.ts')),
    env: hostEnvironment({ QIV_COMPILE_CACHE_DIR: compileCache }),
    confinement: kernelHostConfinement({ compileCache }),
    log,
    residentLimit,
  });
  const services = new ServicesBroker({
    shell,
    utilityEntry: fileURLToPath(sourceOf('services-host.ts')),
    // The services host runs no models, but the person's own tools.
    env: {
      ...environment,
      ...common,
      QIV_AUTHORITY_DIR: join(settings.userData, 'authority'),
      QIV_NATIVE_STORE: nativeKernelPlaces(settings).store,
      ...(settings.apiOrigin !== undefined && { QIV_API_ORIGIN: settings.apiOrigin }),
    } satisfies ServicesHostEnvironment,
    log,
    // `runtime` is a `const` declared further down, so it may only be read inside the arrow.
    // Passing `runtime.connect` itself would throw a ReferenceError here.
    connectRuntime: (context) => runtime.connect({ purpose: 'main-process-client', context }),
    connectGeometry: (project) => geometry.connectSuite(project),
    revokeGeometry: () => geometry.revokeUnauthorized(),
    onRevisionEngineFailure: createRevisionEngineFailureReport(report),
    // Deferred for the same reason: `nativeKernels` is assigned last of all.
    prepareKernel: (kernel, onProgress) => nativeKernels.prepare(kernel, onProgress),
  });
  // Unlike the services host, kernels aren't handed `process.env` here, just the two folders by
  // way of `hostEnvironment`. The kernel network is given the same object.
  const kernelEnvironment = hostEnvironment(common);
  const runtime = registerRuntimeMain({
    shell,
    pages: shell,
    utilityEntry: fileURLToPath(sourceOf('kernel-host.ts')),
    env: kernelEnvironment,
    confinement: kernelHostConfinement({ compileCache, logs }),
    serveNetwork: createKernelNetwork(settings.engineProxy, kernelEnvironment),
    ...(settings.debug && { execArgv: ['--allow-inspector', '--disable-warning=PERM0004'] }),
    residentLimit,
    spareIdleMilliseconds: 600_000,
    ...(firstPicture && { sparesMayStart: firstPicture, spareDelayMilliseconds: 10_000 }),
    resolveFork: createForkResolution({ registry, homeRoot, services, computeStores }),
    onUtilityExit: (exit) => log.log('info', 'runtime.host-exited', exit),
    reportError: (error) => log.log('error', 'runtime.broker', error),
  });
  const nativeKernels = new NativeKernels({
    ...nativeKernelPlaces(settings),
    // Frames of the native kernels travel over the runtime's channel, which is why the runtime is
    // created first.
    post: (frame) => runtime.post(frame),
    log,
  });
  // Not awaited, so the hosts are returned before this has finished.
  void nativeKernels.start();
  // The digest and the change notice may arrive at any time, also during `end()`. The flag keeps
  // them from posting to a runtime that is being disposed.
  let isEnding = false;
  const tellProgram = (digest: ContentDigest) => {
    if (!isEnding) runtime.post({ type: programFrameType, digest });
  };
  // Both outcomes lead to a message, so the runtime gets a digest even when the files couldn't be
  // read.
  program.digest.then(tellProgram, (error: unknown) => {
    log.log('error', 'main.program-unread', error); // as when a source is saved just then
    tellProgram(unknownProgram());
  });
  const noteChange = () => {
    log.log('warn', 'main.program-changed', {
      message: 'Qiv’s files have changed. Quit it and start it again.',
    });
    tellProgram(unknownProgram()); // kernels load much late, and then from the files that are there now
  };
  void program.changed.then(noteChange);
  runtime.prepare({}); // what a page asks for that opens a project

  return {
    services,
    computeStores,
    runtime,
    geometry,
    nativeKernels,
    program,
    async end() {
      // Set before the first `dispose()`, since messages could otherwise slip in while the hosts
      // stop.
      isEnding = true;
      // These four stop side by side. The stores wait for them because the runtime's fork
      // resolution holds `computeStores`, and the watch closes last because the stores were given
      // its `connect`.
      await Promise.all([services, runtime, geometry, nativeKernels].map((part) => part.dispose()));
      await computeStores.close();
      await program.close();
    },
  };
}

/** Has kernels find no stored results. */
function unknownProgram(): ContentDigest {
  // The hash of a fresh UUID has the form of a real digest but matches none computed before, not
  // even that of an earlier call.
  return contentDigestOf(Buffer.from(randomUuid()));
}
