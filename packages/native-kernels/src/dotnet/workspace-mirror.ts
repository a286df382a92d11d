/*
 * Sets up a workspace mirror for C# scripts; its extension and foreign folders are fixed here, and
 * callers choose only the temporary prefix and the excluded paths.
 */
import {
  createWorkspaceMirror,
  type WorkspaceMirror,
  type WorkspaceMirrorOptions,
} from '../session/workspace-mirror.ts';

export function createDotnetWorkspaceMirror(
  options: Pick<WorkspaceMirrorOptions, 'temporaryPrefix' | 'excludedPaths'>,
): WorkspaceMirror {
  return createWorkspaceMirror({
    ...options,
    scriptExtension: '.cs',
    foreignFolders: ['node_modules', 'bin', 'obj'], // the last two hold what .NET has built
  });
}
