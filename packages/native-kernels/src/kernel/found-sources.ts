import type { KernelRuntime } from '@zorlen/runtime';
import { FilesWantedError } from '@zorlen/runtime/kernel-services';
import type { WorkspaceMirror } from '../session/workspace-mirror.ts';

/** A kernel host counts twice as many. */
const mostFoundSources = 100;

/**
 * Has a model built once more when it has read files that nobody knew of: otherwise it would neither follow them, nor
 * would what is kept of this build be told from one of other files. Answers false where there are too many of them.
 */
export async function knowSources(
  { entryPath, found }: { readonly entryPath: string; readonly found: readonly string[] },
  runtime: Pick<KernelRuntime, 'readModelFiles'>,
  mirror: Pick<WorkspaceMirror, 'expire'>,
): Promise<boolean> {
  if (found.length === 0) return true;
  const known = await runtime.readModelFiles(entryPath);
  const news = found.filter((path) => !known.has(path));
  if (news.length === 0) return true;
  if (known.size + news.length > mostFoundSources) return false;
  mirror.expire(); // they may have changed meanwhile
  throw new FilesWantedError(news);
}
