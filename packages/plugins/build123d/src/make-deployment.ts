/*
 * Fills a folder with a packed Python, the locked wheels, the worker's sources and a manifest that
 * lists them. `make` builds it from nothing; `renew` keeps the library files and refreshes only
 * the worker and the target, provided the lock is unchanged. Both end in `writeManifest`, whose
 * manifest goes to disk after the files it names. A folder without a manifest can't be renewed.
 */
import { copyFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isNotFoundError } from '@zorlen/core';
import type {
  DependencyFile,
  DeploymentMaker,
  PluginDeploymentManifest,
} from '@zorlen/native-kernels';
import {
  detectHostIndicators,
  downloadWheels,
  findPython,
  packPython,
  pinFile,
  type PythonNeeds,
} from '@zorlen/native-kernels/packaging';
import { kernelId, modelExtensions } from './identity.ts';
import { build123dWorker } from './worker-record.ts';

/** Names, versions and digests of the library and all that it needs. */
const lock = fileURLToPath(new URL('../library.lock', import.meta.url));

const needs: PythonNeeds = {
  models: 'Models in Python',
  oldest: 11,
  newest: 14,
  libraries: { 'libGL.so.1': 'libgl1', 'libX11.so.6': 'libx11-6' },
};

const names = { lock: 'library.lock', manifest: 'qiv-plugin.json', python: 'python.tar.gz' };
const workerFolder = 'qiv-worker';

/**
 * Answers the same refusal for which `make` would throw, without touching a folder.
 */
export async function findObstacle() {
  const found = await findPython(needs);
  return 'refusal' in found ? found.refusal : undefined;
}

/** Writes a folder from which the kernel can be prepared on this computer, and on those like it. */
export const make: DeploymentMaker['make'] = async (folder, { signal, onBytes }) => {
  const found = await findPython(needs);
  if ('refusal' in found) throw new Error(found.refusal.message);
  const { python } = found;
  // Clears leftovers of an earlier attempt, its manifest included, so a run that stops halfway
  // leaves nothing that `renew` would accept.
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const archive = join(folder, names.python);
  // Packing comes before the downloads because `downloadWheels` needs the `sitePackages` found
  // here.
  const { sitePackages, unpackedByteLength } = await packPython(archive, python);
  const place = { folder, format: 'tar.gz', destination: 'python', unpackedByteLength } as const;
  const files = [
    { ...(await pinFile(archive, place)), stripComponents: 1 },
    ...(await downloadWheels({ python, lock, folder, sitePackages, signal, onBytes })),
  ];
  await copyFile(lock, join(folder, names.lock));
  await writeManifest(folder, files); // last, since the folder counts from then on
};

/**
 * Answers false when the manifest is gone or the lock differs, as after a change of the library's
 * version; the folder then has to be made again.
 */
export const renew: DeploymentMaker['renew'] = async (folder) => {
  const [made, present] = await Promise.all([readText(join(folder, names.lock)), readText(lock)]);
  const manifest = await readText(join(folder, names.manifest));
  if (manifest === undefined || made !== present) return false;
  const { dependencies } = JSON.parse(manifest) as PluginDeploymentManifest;
  const files = dependencies['python']![0]!.files;
  // `writeManifest` appends the worker's files anew, so the old entries go first. Otherwise each
  // renewal would list them once more.
  await writeManifest(
    folder,
    files.filter(({ destination }) => destination !== workerFolder),
  );
  return true;
};

/**
 * The lock, the manifest and the worker's copies stay, so `renew` still works on the folder
 * afterwards.
 */
export const removeDownloads: DeploymentMaker['removeDownloads'] = async (folder) => {
  for (const name of ['wheels', names.python]) {
    await rm(join(folder, name), { recursive: true, force: true });
  }
};

/** The modules that all Python kernels share have names of their own. */
export function sourceOf(name: string): string {
  return fileURLToPath(
    name.startsWith('qiv_')
      ? import.meta.resolve(`@zorlen/native-kernels/python-worker/${name}`)
      : new URL(`../worker/${name}`, import.meta.url),
  );
}

async function writeManifest(folder: string, library: readonly DependencyFile[]): Promise<void> {
  const worker: DependencyFile[] = [];
  // Copies lie side by side under their base names, so no two worker files may share one.
  for (const path of [build123dWorker.entry, ...build123dWorker.support]) {
    const copy = join(folder, basename(path));
    // The copy has to be up to date before it is pinned, since the manifest describes this file
    // and not its source.
    await update(copy, await readFile(sourceOf(basename(path)), 'utf8'));
    worker.push(await pinFile(copy, { folder, format: 'raw', destination: workerFolder }));
  }
  // Without a known libc version, the target simply carries no minimum.
  const { libcVersion } = (await detectHostIndicators()) ?? {};
  const manifest: PluginDeploymentManifest = {
    schemaVersion: 1,
    dependencies: {
      python: [
        {
          target: {
            runtime: 'native',
            os: 'linux',
            arch: process.arch === 'arm64' ? 'arm64' : 'x64',
            libc: 'glibc',
            ...(libcVersion && { minimumLibcVersion: libcVersion }),
          },
          files: [...library, ...worker],
        },
      ],
    },
    kernels: { [kernelId]: { requires: ['python'], extensions: modelExtensions } },
  };
  await update(join(folder, names.manifest), `${JSON.stringify(manifest, undefined, 2)}\n`);
}

/** Writes only what has changed, since a preparation may be reading it. */
async function update(path: string, text: string): Promise<void> {
  // A missing file reads as undefined, which equals no text, so it is written too.
  if ((await readText(path)) !== text) await writeFile(path, text);
}

/**
 * Only absence becomes undefined; other failures, such as a denied permission, still reach the
 * caller.
 */
function readText(path: string): Promise<string | undefined> {
  return readFile(path, 'utf8').catch((error: unknown) => {
    if (isNotFoundError(error)) return undefined;
    throw error;
  });
}
