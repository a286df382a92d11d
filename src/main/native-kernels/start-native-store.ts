/*
 * Tells the kernel hosts at start which native kernels can run, then brings the store up to date.
 * The store is opened, each plugin's kernels are inspected through one preparation host, and the
 * resulting frame is posted before the slower work begins. Kernels that can be renewed are
 * prepared after that, and garbage is collected last. If opening or inspecting fails, a frame of
 * refusals is posted instead, so the waiting hosts still get an answer.
 */
import { mkdir, realpath } from 'node:fs/promises';
import { messageOf } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { PreparationPlugin } from '@zorlen/native-kernels';
import {
  createPreparationHost,
  readManagedPreparation,
  type GarbageSummary,
  type PreparationHost,
} from '@zorlen/native-kernels/preparation';
import type { NativeKernelPreparation } from '@zorlen/services-frames';
import type { NativeKernelEntry, NativeKernelsFrame } from '@zorlen/types';
import { version } from '../../version.ts';

export interface NativeStoreOptions {
  /** The store's folder, which is made if it isn't there. */
  readonly store: string;
  /** Where this copy of the application is installed. */
  readonly hostPath: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly plugins: readonly PreparationPlugin[];
}

interface StartOptions extends NativeStoreOptions {
  /** Gives the frame to the kernel hosts, which wait for one. */
  readonly post: (frame: NativeKernelsFrame) => void;
  readonly log: DiagnosticsLog['log'];
  readonly signal: AbortSignal;
  readonly prepare: (kernel: string) => Promise<NativeKernelPreparation>;
}

interface StartedStore {
  readonly store: string;
  readonly kernels: readonly string[];
  readonly garbage: GarbageSummary;
}

/** Tells the kernel hosts what is prepared, and tidies up the store. Answers nothing when that failed. */
export async function startNativeStore(options: StartOptions): Promise<StartedStore | undefined> {
  const { plugins, post, log, signal, prepare } = options;
  // Stays undefined when opening fails, which is why the disposal at the end is optional.
  let host: PreparationHost | undefined;
  // Keeps a late failure, such as one in the garbage collection, from replacing a good frame with
  // refusals.
  let isPosted = false;
  try {
    const opened = await openNativeStore(options);
    ({ host } = opened);
    const { store } = opened;
    const frame = await composeDesktopNativeKernels({ host, store, plugins });
    const outdated = await outdatedKernels({ host, plugins, frame });
    // Ready kernels carry a closure and outdated ones a refusal. No kernel is in both lists, since
    // outdatedKernels skips those that the frame already has.
    post({ ...frame, kernels: [...frame.kernels, ...outdated] });
    isPosted = true;
    // Taken before the renewals, so the log and the result leave out kernels that are prepared
    // further below.
    const kernels = frame.kernels.map(({ kernel }) => kernel);
    log('info', 'native.store', { store, kernels });
    for (const { kernel } of outdated) {
      const { status } = await prepare(kernel);
      // The first frame said that this kernel is being made ready, which no longer holds. The new
      // frame lists what can run now and carries no refusals.
      if (status !== 'ready') post(await composeDesktopNativeKernels({ host, store, plugins }));
    }
    // Waits until the preparations above have settled, so they don't overlap with the tidying.
    const garbage = await host.collectGarbage({ signal });
    log('info', 'native.gc', garbage);
    return { store, kernels, garbage };
  } catch (error) {
    log('error', 'native.store', error);
    if (!isPosted) post(refusalFrame(options, error));
    return undefined;
  } finally {
    host?.dispose();
  }
}

/** Opens the store as the person has set it up. */
export async function openNativeStore({
  store: folder,
  hostPath,
  environment,
  plugins,
}: NativeStoreOptions): Promise<{ readonly host: PreparationHost; readonly store: string }> {
  await mkdir(folder, { recursive: true });
  // A path can be resolved only once it exists, so the folder is made first. The host and the
  // frame get the resolved path, while a refusal names the folder as it was given.
  const store = await realpath(folder);
  const managed = readManagedPreparation(environment);
  // The managed settings are spread first, so the values named after them win.
  const host = createPreparationHost({ ...managed, store, hostPath, plugins, qivVersion: version });
  return { host, store };
}

/** The kernels that can run now. Those that aren't prepared are left out. */
export async function composeDesktopNativeKernels({
  host,
  store,
  plugins,
}: {
  readonly host: Pick<PreparationHost, 'inspectLaunch'>;
  readonly store: string;
  readonly plugins: readonly PreparationPlugin[];
}): Promise<NativeKernelsFrame> {
  const kernels: NativeKernelEntry[] = [];
  for (const { package: owner, deployment } of plugins) {
    for (const [kernel, { requires, extensions }] of Object.entries(deployment.kernels)) {
      const state = await host.inspectLaunch({ package: owner, dependencies: requires });
      // All required packages must be ready, but the kernel gets the closure of the first one, so
      // their order matters.
      const closure = state.status === 'ready' ? state.closures[requires[0]!] : undefined;
      if (closure) kernels.push({ kernel, package: owner, extensions, closure });
    }
  }
  return { type: 'native-kernels', store, kernels };
}

/** The kernels that an update of Qiv has changed, and that can be prepared again without any download. */
async function outdatedKernels({
  host,
  plugins,
  frame,
}: {
  readonly host: Pick<PreparationHost, 'canRenew'>;
  readonly plugins: readonly PreparationPlugin[];
  readonly frame: NativeKernelsFrame;
}): Promise<NativeKernelEntry[]> {
  const outdated: NativeKernelEntry[] = [];
  for (const { package: owner, deployment } of plugins) {
    for (const [kernel, { requires, extensions }] of Object.entries(deployment.kernels)) {
      if (frame.kernels.some((ready) => ready.kernel === kernel)) continue;
      // A kernel that is neither ready nor renewable gets no entry in the frame, not even a
      // refusal.
      if (!(await host.canRenew({ package: owner, dependencies: requires }))) continue;
      const refusal = `${kernel} is made ready for this version of Qiv. That takes about a minute, and no download.`;
      outdated.push({ kernel, package: owner, extensions, refusal });
    }
  }
  return outdated;
}

/**
 * Needs no host, as opening one may be what failed. Each kernel of each plugin gets the same
 * refusal.
 */
function refusalFrame({ store, plugins }: NativeStoreOptions, error: unknown): NativeKernelsFrame {
  const refusal = `Qiv could not open its dependency store at ${store}: ${messageOf(error)}`;
  const kernels = plugins.flatMap(({ package: owner, deployment }) =>
    Object.entries(deployment.kernels).map(([kernel, { extensions }]) => ({
      kernel,
      package: owner,
      extensions,
      refusal,
    })),
  );
  return { type: 'native-kernels', store, kernels };
}
