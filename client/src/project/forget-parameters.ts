import type { NodeFsProviderClient } from '@zorlen/filesystem/client';
import { parameterEntryPath, parameterRecordsFolder } from '@zorlen/parameters';

/** Values at the path of a new file or folder are of one that somebody has deleted. */
export async function forgetParameters(files: NodeFsProviderClient, path: string): Promise<void> {
  for (const record of [parameterEntryPath(path), `${parameterRecordsFolder}/${path}`]) {
    if (!(await files.exists(record))) continue;
    const [receipt] = await files.applyBatch([{ op: 'delete', path: record, recursive: true }]);
    if (receipt?.outcome !== 'applied') throw receipt?.error;
  }
}
