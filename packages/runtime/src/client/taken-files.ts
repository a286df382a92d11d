import type { z } from 'zod';
import type { deliveredFile } from '../contracts/document-protocol/values.ts';
import type { ExportFile } from '../contracts/results.ts';
import type { TakeBytes } from './transports/runtime-transport.ts';

/** The files with their bytes. All are taken even if one fails, so that the host can release them. */
export async function takeFiles(
  files: readonly z.infer<typeof deliveredFile>[],
  takeBytes: TakeBytes,
): Promise<ExportFile[]> {
  const taken = await Promise.allSettled(files.map(({ bytes }) => takeBytes(bytes)));
  return files.map((file, index) => {
    const result = taken[index]!;
    if (result.status === 'rejected') throw result.reason;
    return { ...file, bytes: result.value };
  });
}
