/*
 * Takes a kernel from its declaration to an outcome, making its manifest on the way if need be.
 * The store is opened with the plugins that can be read at that moment, so a new manifest counts
 * only after it is opened again. Each result carries the host that is open at its end, and the
 * caller has to dispose it.
 */
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { NativeDeployment, PreparationPlugin } from '@zorlen/native-kernels';
import { UnknownNativeKernelError, type PreparationHost } from '@zorlen/native-kernels/preparation';
import type { NativeKernelPreparation } from '@zorlen/services-frames';
import {
  madeDeploymentOf,
  makeManifest,
  readPlugins,
  removeDownloads,
} from './declared-kernels.ts';
import type { NativeKernelPlaces } from './places.ts';
import { failed, prepareKernel, type KernelRequest } from './prepare-kernel.ts';
import { openNativeStore } from './start-native-store.ts';

export interface OpenedKernels {
  readonly plugins: readonly PreparationPlugin[];
  readonly host: PreparationHost;
  readonly store: string;
}

type Places = NativeKernelPlaces & {
  readonly environment: NodeJS.ProcessEnv;
  readonly log: DiagnosticsLog['log'];
};

/** Opens the store for all kernels whose manifest there is. */
export async function openKernels(
  declared: readonly NativeDeployment[],
  places: Places,
): Promise<OpenedKernels> {
  const plugins = await readPlugins(declared, places);
  return { plugins, ...(await openNativeStore({ ...places, plugins })) };
}

/**
 * Makes a kernel ready. Its manifest is made before, where its package ships none, and again when the files that it pins
 * can't be had any more.
 */
export async function prepareDeclaredKernel(
  declared: readonly NativeDeployment[],
  places: Places,
  request: KernelRequest,
): Promise<OpenedKernels & { readonly outcome: NativeKernelPreparation }> {
  const made = madeDeploymentOf(request.kernel, declared);
  const opened = await openKernels(declared, places);
  const { host, plugins } = opened;
  const known = kernelNames(declared, plugins);
  if (!known.includes(request.kernel)) {
    const error = new UnknownNativeKernelError(request.kernel, known);
    return { ...opened, outcome: failed(request.kernel, error) };
  }
  // A package that makes its manifest here, but has none yet, skips this first attempt.
  if (!made || plugins.some(({ package: owner }) => owner === made.package)) {
    const outcome = await prepareKernel(host, plugins, request);
    const isFileLost = outcome.status === 'failed' && outcome.code === 'DOWNLOAD_FAILED';
    if (made && outcome.status === 'ready') await removeDownloads(made, places);
    // Only lost files of a package that can make its manifest again lead further down.
    if (!made || !isFileLost) return { ...opened, outcome };
  }
  // A failure becomes an outcome, so the caller still gets the open host.
  const refusal = await makeManifest(made, places, request).catch((error: unknown) =>
    failed(request.kernel, error),
  );
  if (refusal) return { ...opened, outcome: refusal };
  host.dispose();
  const anew = await openKernels(declared, places);
  // There is no third attempt: if files are missing again, that is the answer. The downloads are
  // then kept.
  const outcome = await prepareKernel(anew.host, anew.plugins, request);
  if (outcome.status === 'ready') await removeDownloads(made, places);
  return { ...anew, outcome };
}

/** All that can be prepared, also what has no manifest yet. */
function kernelNames(
  declared: readonly NativeDeployment[],
  plugins: readonly PreparationPlugin[],
): string[] {
  const ready = plugins.flatMap(({ deployment }) => Object.keys(deployment.kernels));
  const local = declared.flatMap(({ local: made }) => Object.keys(made?.kernels ?? {}));
  // A kernel whose manifest has been made here is in both lists, hence the set.
  return [...new Set([...ready, ...local])];
}
