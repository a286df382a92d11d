/*
 * Configures the common workspace mirror for Python: the kernel ID begins its temporary names, and
 * folders of installed or compiled modules count as foreign.
 */
import { createWorkspaceMirror, type WorkspaceMirror } from '../session/workspace-mirror.ts';

export function createPythonWorkspaceMirror({
  kernelId,
}: {
  readonly kernelId: string;
}): WorkspaceMirror {
  return createWorkspaceMirror({
    temporaryPrefix: `${kernelId}-`,
    scriptExtension: '.py',
    foreignFolders: ['node_modules', '__pycache__', 'venv', 'dist-packages'],
    asksForFiles: true,
  });
}
