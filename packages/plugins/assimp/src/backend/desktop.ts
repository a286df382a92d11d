import type { AssimpBackend } from './contract.ts';

/** Reads and writes models with what is installed, in threads of the host where it may take long. */
export const desktopAssimpBackend: AssimpBackend = {
  async convert(files, options) {
    const { isSmallExport } = await import('./small-exports.ts');
    options.signal?.throwIfAborted();
    if (isSmallExport(files, options)) {
      const { convertFiles } = await import('./convert.ts');
      return convertFiles(files, options);
    }
    const { convertInThread } = await import('./convert-in-thread.ts');
    return convertInThread(files, options);
  },
};
