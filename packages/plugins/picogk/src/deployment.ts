/*
 * Tells which files the kernel's worker consists of and, where a packaged manifest exists,
 * prepares them for adoption. The layout is plain data that is spread into the adopter's
 * definition. The manifest is read on import, so picogkNative is settled before any plugin uses
 * it.
 */
import {
  defineDotnetKernelAdopter,
  readPackagedManifest,
  type DotnetClosureLayout,
} from '@zorlen/native-kernels/deployments';
import { kernelId } from './identity.ts';
import { packagedFiles } from './packaged-files.ts';

/**
 * The patterns are anchored at both ends and [^/]* crosses no directory, so a native library
 * counts only directly inside qiv-worker.
 */
export const picogkClosureLayout: DotnetClosureLayout = {
  kernel: kernelId,
  displayName: 'PicoGK',
  workerAssembly: 'qiv-worker/Qiv.PicoGK.Worker.dll',
  resources: [
    { pattern: /^qiv-worker\/PicoGK\.dll$/, required: 'qiv-worker/PicoGK.dll' },
    {
      pattern: /^qiv-worker\/picogk[^/]*\.(?:dylib|so)$/,
      required: 'qiv-worker/picogk.<version>.dylib',
    },
  ],
};

/** What is prepared for the kernel. Nothing where no manifest pins its files. */
export const picogkNative =
  packagedFiles === undefined
    ? undefined
    : defineDotnetKernelAdopter({
        package: '@zorlen/picogk',
        directory: packagedFiles,
        manifest: readPackagedManifest(packagedFiles),
        moduleUrl: import.meta.url,
        ...picogkClosureLayout,
      });
