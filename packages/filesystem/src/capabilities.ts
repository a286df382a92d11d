import type { FileSystemCapabilities } from '@zorlen/types';

/** What every folder on a disk offers, also to those who reach it over a port. */
export function capabilitiesOfFolder(largeObjectSources: boolean): FileSystemCapabilities {
  return {
    persistent: true,
    writable: true,
    quotaBased: false,
    durability: 'transactional-rewrite',
    trustworthyMtime: true,
    externallyEdited: true,
    movesInPlace: true,
    ...(largeObjectSources && { largeObjectSources }),
  };
}
