// Instructions for agents that a command has made in a project, such as "AGENTS.md". Agents would follow them with the
// person's rights, so the person reads them first.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectDecisions } from '@zorlen/types';
import type { SettingsFile } from './find.ts';

const kind = 'instructions-of-commands';

/** Notes that nobody has read these files at the top of the project. */
export async function noteMadeInstructions(
  decisions: ProjectDecisions,
  names: readonly string[],
): Promise<void> {
  for (const name of names) await decisions.record(kind, name);
}

/** Those that nobody has read yet, as far as they lie in a folder. */
export async function madeInstructionsIn(
  folder: string,
  decisions: ProjectDecisions,
): Promise<readonly SettingsFile[]> {
  const names = Array.from((await decisions.list(kind)).keys());
  const found = names.map(async (path): Promise<SettingsFile | []> => {
    const bytes = await readFile(join(folder, path)).catch(() => undefined);
    return bytes ? { path, folder, bytes } : [];
  });
  return (await Promise.all(found)).flat();
}

/** To be called once the person has read these very texts. */
export async function forgetMadeInstructions(
  decisions: ProjectDecisions,
  read: readonly SettingsFile[],
): Promise<void> {
  for (const { folder, path, bytes } of read) {
    const now = await readFile(join(folder, path)).catch(() => undefined);
    if (now?.equals(bytes)) await decisions.take(kind, path);
  }
}
