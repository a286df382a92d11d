import { openAndList, qivPathPolicy } from '@zorlen/filesystem';

/**
 * Remembers which instructions for agents lie at the top of a folder, such as "AGENTS.md". What it returns is called after
 * a command and answers which are new. Nothing can stand in for them meanwhile: people see these names among their files.
 */
export async function rememberInstructions(folder: string): Promise<() => Promise<string[]>> {
  const known = new Set(await instructionsIn(folder));
  return async () => (await instructionsIn(folder)).filter((name) => !known.has(name));
}

async function instructionsIn(folder: string): Promise<string[]> {
  const entries = (await openAndList(folder)) ?? []; // a command could have closed it
  const names = entries.map(({ name }) => name);
  return names.filter(
    (name) => !name.startsWith('.') && qivPathPolicy.classify(name).consequence !== undefined,
  );
}
