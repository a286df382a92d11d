import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { DependencyFile, PluginDeploymentManifest } from '@zorlen/native-kernels';
import { packPython, pinFile } from '@zorlen/native-kernels/packaging';
import { kernelId } from './identity.ts';
import { build123dWorker } from './worker-record.ts';

/** Gives the files of the library, to be unpacked where Python finds its packages. */
type PinLibrary = (sitePackages: string) => Promise<readonly DependencyFile[]>;

/** The modules that all Python kernels share have names of their own. */
function sourceOf(name: string): URL {
  return name.startsWith('qiv_')
    ? new URL(import.meta.resolve(`@zorlen/native-kernels/python-worker/${name}`))
    : new URL(`../worker/${name}`, import.meta.url);
}

/** Writes a folder from which the kernel can be prepared on computers like this one, or newer. */
export async function makeDeployment(folder: string, pinLibrary: PinLibrary): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const archive = join(folder, 'python.tar.gz');
  const { sitePackages, unpackedByteLength } = await packPython(archive);
  const python = await pinFile(archive, {
    folder,
    format: 'tar.gz',
    destination: 'python',
    unpackedByteLength,
  });
  const worker = [];
  for (const path of [build123dWorker.entry, ...build123dWorker.support]) {
    const name = basename(path);
    await copyFile(sourceOf(name), join(folder, name));
    worker.push(
      await pinFile(join(folder, name), { folder, format: 'raw', destination: 'qiv-worker' }),
    );
  }
  const { glibcVersionRuntime } = (process.report.getReport() as unknown as ReportWithLibc).header;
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
            minimumLibcVersion: glibcVersionRuntime,
          },
          files: [
            { ...python, stripComponents: 1 },
            ...(await pinLibrary(sitePackages)),
            ...worker,
          ],
        },
      ],
    },
    kernels: { [kernelId]: { requires: ['python'], extensions: ['build123d.py', 'py'] } },
  };
  await writeFile(join(folder, 'qiv-plugin.json'), `${JSON.stringify(manifest, undefined, 2)}\n`);
}

interface ReportWithLibc {
  readonly header: { readonly glibcVersionRuntime: string };
}
