/*
 * Replaces text in a file through `editFile` and turns the result into an answer with a diff and a
 * revision. An edit that comes with `expectedDigest` counts as reviewed: the digest is handed on,
 * and its errors are not marked retryable by force as those of other edits are.
 */
import { assertRootedPath, contentDigestOf } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { RpcAnswer } from '../../contract/index.ts';
import type { editFileInputSchema } from '../../contract/schemas/edit-file.ts';
import { toRpcError } from '../errors.ts';

export async function handleEditFile(
  input: z.infer<typeof editFileInputSchema>,
  files: ToolFileSystem,
): Promise<RpcAnswer> {
  const { targetFile, oldString, newString, replaceAll = false, expectedDigest } = input;
  const isReviewed = expectedDigest !== undefined;
  try {
    const path = assertRootedPath(targetFile);
    const edit = { targetFile: path, oldString, newString, replaceAll };
    const result = await files.editFile({ ...edit, ...(isReviewed && { expectedDigest }) });
    const { occurrences, staleRecovered, diffStats, digest } = result;
    if (!diffStats) {
      throw new Error('Deterministic editFile implementations must return diffStats.');
    }
    // A reviewed edit must get its digest from the file system itself. Without a review, a missing
    // digest is worked out from the modified text instead.
    if (isReviewed && digest === undefined) {
      const message = 'Reviewed editFile implementations must prove the committed byte digest.';
      throw new Error(message);
    }
    const written = () => contentDigestOf(new TextEncoder().encode(diffStats.modifiedContent));
    return {
      success: true,
      message: `Replaced ${occurrences} occurrence${occurrences === 1 ? '' : 's'} in ${path}`,
      occurrences,
      ...(staleRecovered && { staleRecovered }),
      diffStats: { ...diffStats },
      revision: { path, digest: digest ?? written() },
    };
  } catch (error) {
    // Only a new review can give a new digest.
    return isReviewed ? toRpcError(error) : { ...toRpcError(error), retryable: true };
  }
}
