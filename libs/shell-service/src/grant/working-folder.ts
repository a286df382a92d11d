/*
 * Turns the folder asked for into a real path inside the project, or into a refusal with its
 * reason. The text is checked before the disk is touched, and where it leads is judged only after
 * links are resolved.
 */
import { realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { qivPathPolicy } from '@zorlen/filesystem';
import { pathWithin } from '@zorlen/filesystem/location';

export type ShellCwd =
  | { readonly status: 'found'; readonly path: string; readonly relative: string }
  | { readonly status: 'refused'; readonly message: string };

/** Where a command runs: a folder of the project, told from the project's own. */
export async function resolveShellCwd(checkout: string, requested = ''): Promise<ShellCwd> {
  const refuse = (message: string): ShellCwd => ({ status: 'refused', message });
  const parts = requested.split('/');
  // An empty request means the project itself. Otherwise each part must be a plain name: "models/"
  // splits into "models" and "", and the empty part refuses it.
  const isRelative =
    requested === '' ||
    (!/[\0\\]|^\/|^[a-z]:/i.test(requested) &&
      parts.every((part) => part !== '' && part !== '.' && part !== '..'));
  if (!isRelative) {
    return refuse(
      `${requested} is not a project-relative folder. Use a path such as models/bracket, or omit cwd.`,
    );
  }
  const path = await realpath(join(checkout, ...parts)).catch(() => undefined);
  if (path === undefined) return refuse(`${requested} does not exist in the project.`);
  if (!(await stat(path)).isDirectory()) return refuse(`${requested} is not a folder.`);
  // A link may pass the check of the text and still lead away, so the resolved path decides. The
  // same holds for Qiv's own data below: a link to it is judged by its target.
  const relative = pathWithin(checkout, path);
  if (relative === undefined) return refuse(`${requested} leads outside the project.`);
  if (relative !== '' && qivPathPolicy.classify(relative).agentAccess === 'hidden') {
    return refuse(`${requested} is Qiv's own data, which the shell cannot use as its folder.`);
  }
  return { status: 'found', path, relative };
}
