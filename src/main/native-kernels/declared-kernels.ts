// From what packages declare of their kernels to what can be prepared. Some make their manifest on this computer.

import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { LocalDeployment, NativeDeployment, PreparationPlugin } from '@zorlen/native-kernels';
import type { NativeKernelPreparation } from '@zorlen/services-frames';
import type { NativeKernelPlaces } from './places.ts';
import type { KernelRequest } from './prepare-kernel.ts';

export function loadDeployments(
  address: string,
): Promise<{ readonly desktopNativeDeployments: readonly NativeDeployment[] }> {
  return import(address);
}

type MadePlace = Pick<NativeKernelPlaces, 'made'>;

/** A broken package keeps no other from being used, and one whose manifest isn't made yet is left out. */
export async function readPlugins(
  deployments: readonly NativeDeployment[],
  { made, log }: MadePlace & { readonly log: DiagnosticsLog['log'] },
): Promise<PreparationPlugin[]> {
  const plugins: PreparationPlugin[] = [];
  for (const deployment of deployments) {
    try {
      const whole = deployment.local ? await readMade(deployment, made) : deployment;
      if (!whole) continue;
      const { preparationPluginOf } = await import('@zorlen/native-kernels/preparation'); // few starts need it
      plugins.push(preparationPluginOf(whole));
    } catch (error) {
      log('error', 'native.package', error);
    }
  }
  return plugins;
}

async function readMade(
  deployment: NativeDeployment,
  made: string,
): Promise<NativeDeployment | undefined> {
  const directory = folderOf(deployment, made);
  if (!existsSync(directory)) return undefined;
  const maker = await deployment.local!.load();
  if (!(await maker.renew(directory))) return undefined;
  const { readPackagedManifest } = await import('@zorlen/native-kernels/deployments');
  return { ...deployment, directory, manifest: readPackagedManifest(directory) };
}

function folderOf({ package: owner }: NativeDeployment, made: string): string {
  return join(made, basename(owner));
}

type MadeDeployment = NativeDeployment & { readonly local: LocalDeployment };

/** The package of a kernel, if it makes its manifest on this computer. */
export function madeDeploymentOf(
  kernel: string,
  deployments: readonly NativeDeployment[],
): MadeDeployment | undefined {
  return deployments.find(
    (one): one is MadeDeployment =>
      one.local !== undefined && Object.hasOwn(one.local.kernels, kernel),
  );
}

/** Makes the manifest of a kernel, with all files that it pins. Answers what stands against it, if something does. */
export async function makeManifest(
  deployment: MadeDeployment,
  { made, environment }: MadePlace & { readonly environment: NodeJS.ProcessEnv },
  { kernel, signal, onProgress }: KernelRequest,
): Promise<NativeKernelPreparation | undefined> {
  const { readManagedPreparation } = await import('@zorlen/native-kernels/preparation');
  const { local } = deployment;
  if (readManagedPreparation(environment).profile === 'locked') {
    const message = `${kernel} isn’t on this computer, and QIV_ACQUISITION=locked lets nobody ask Python’s index for it. Whoever looks after this computer can name a folder that has it in QIV_NATIVE_PACKAGES.`;
    return { status: 'blocked', kernel, reason: 'unsupported-target', message };
  }
  const maker = await local.load();
  const obstacle = await maker.findObstacle();
  if (obstacle) {
    const { reason, message } = obstacle;
    return { status: 'blocked', kernel, reason, message };
  }
  const attemptId = randomUuid();
  const tell = (count: number) =>
    onProgress({
      status: 'preparing',
      attemptId,
      phase: 'downloading',
      completedDependencyFiles: 0,
      totalDependencyFiles: 1,
      completedBytes: Math.min(count, local.byteLength),
      totalBytes: local.byteLength,
    });
  tell(0);
  await maker.make(folderOf(deployment, made), { signal, onBytes: tell });
  return undefined;
}

/** The store has the files by now. */
export async function removeDownloads(deployment: MadeDeployment, { made }: MadePlace) {
  const maker = await deployment.local.load();
  await maker.removeDownloads(folderOf(deployment, made));
}
