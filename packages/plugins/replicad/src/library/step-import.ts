import { messageOf } from '@zorlen/core';
import { remakeSeams } from '@zorlen/opencascade';
import type { ReplicadLibrary } from './replicad-library.ts';

/** Reads STEP files so that each of their faces can be shown. */
export function createStepImport({
  cast,
  getOC,
  importSTEP: read,
}: ReplicadLibrary): ReplicadLibrary['importSTEP'] {
  return async function importSTEP(file) {
    const { wrapped } = await read(file).catch((error: unknown) => {
      if (!messageOf(error).endsWith('it is null')) throw error;
      throw new Error('This is no STEP file with a shape.', { cause: error });
    });
    return cast(remakeSeams(getOC(), wrapped));
  };
}
