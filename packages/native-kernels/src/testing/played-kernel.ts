import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { installNativeKernels } from '../binding/closure-resolver.ts';
import type { LaunchView } from '../contract.ts';
import { setNativeWorkerHosting } from '../session/hosting.ts';
import { startPlainWorker } from './plain-workers.ts';

/**
 * Offers a kernel whose programs are played. They and their manifest are made in a folder with the kernel's name. The
 * kernel's package must be loaded after that. Gives what ends it.
 */
export function offerPlayedKernel(makeClosure: (folder: string) => LaunchView): () => void {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-played-')));
  process.env['QIV_NATIVE_PACKAGES'] = folder;
  const closure = makeClosure(folder);
  const kernel = basename(closure.root);
  installNativeKernels({
    type: 'native-kernels',
    store: '',
    kernels: [{ kernel, package: closure.package, extensions: [], closure }],
  });
  setNativeWorkerHosting({ launch: startPlainWorker });
  return () => {
    setNativeWorkerHosting(undefined);
    delete process.env['QIV_NATIVE_PACKAGES'];
    rmSync(folder, { recursive: true, force: true });
  };
}
