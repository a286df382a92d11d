import type { AssimpBackend } from './contract.ts';

/** Reads and writes models with what is installed, in threads of the host. */
export const desktopAssimpBackend: AssimpBackend = {
  async convert(files, options) {
    const { convertInThread } = await import('./convert-in-thread.ts');
    return convertInThread(files, options);
  },
};
