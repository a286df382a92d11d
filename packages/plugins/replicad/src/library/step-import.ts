import { remakeSeams } from '@zorlen/opencascade';
import type { ReplicadLibrary } from './replicad-library.ts';

/** Reads STEP files so that each of their faces can be shown. */
export function createStepImport({
  cast,
  getOC,
  importSTEP: read,
}: ReplicadLibrary): ReplicadLibrary['importSTEP'] {
  return async function importSTEP(file) {
    const { wrapped } = await read(file);
    return cast(remakeSeams(getOC(), wrapped));
  };
}
