import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { liesWithin } from '@zorlen/filesystem/location';
import { openDialect } from '../dialects/open-dialect.ts';
import type { Agreement, WorkingAgent } from './agreements.ts';
import { findSettings } from './find.ts';

const MAX_CHARACTERS = 40_000; // the makers advise against longer ones

/** The project's own words for an agent that doesn't read them itself, the nearest ones last. */
export async function readInstructions(
  { adapter, cwd }: Pick<WorkingAgent, 'adapter' | 'cwd'>,
  { unread }: Pick<Agreement, 'unread'>,
): Promise<string> {
  const names = openDialect(adapter).projectSettings?.instructions ?? [];
  const texts: string[] = [];
  for (const { path, folder, bytes } of await findSettings(cwd, names)) {
    if (unread.includes(path)) continue;
    // A link could lead to something of the person's that the agent's maker must not see.
    if (!liesWithin(await realpath(resolve(cwd, path)), await realpath(folder))) continue;
    texts.unshift(`From ${path}:\n\n${new TextDecoder().decode(bytes)}`);
  }
  return texts.join('\n\n').slice(-MAX_CHARACTERS);
}
