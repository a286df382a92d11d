import { join } from 'node:path';
import { existsAt, stateAt } from './files.ts';
import {
  isRepositorysOwn,
  namesFurtherFiles,
  parseSettings,
  settingVariables,
  withoutHooks,
} from './settings.ts';
import type { StoreResult } from './store.ts';

/** Variables that switch off the hooks which a repository's settings name. */
export interface HookSwitch {
  readonly variables: NodeJS.ProcessEnv;
  /** What Git says when it can't read the settings. */
  readonly failure?: StoreResult;
}

/** Lists the settings only when they may have changed, since that takes as long as most other commands. */
export function createHookSwitch(
  gitFolder: string,
): (list: () => Promise<StoreResult>) => Promise<HookSwitch> {
  let known: (HookSwitch & { readonly state: string }) | undefined;

  return async (list) => {
    const state = await stateOfSettings(gitFolder);
    if (known && known.state === state) return known;
    const listed = await list();
    if (listed.exitCode !== 0) return { variables: {}, failure: listed };
    const settings = parseSettings(listed.stdout);
    const variables = settingVariables(withoutHooks(settings));
    const hasOthers = settings.some((one) => isRepositorysOwn(one) && namesFurtherFiles(one));
    known = state === undefined || hasOthers ? undefined : { state, variables };
    return { variables };
  };
}

/** Returns nothing where the settings lie elsewhere. Without a Git folder, there are only the person's. */
async function stateOfSettings(gitFolder: string): Promise<string | undefined> {
  const state = await stateAt(join(gitFolder, 'config'));
  return state ?? ((await existsAt(gitFolder)) ? undefined : 'none');
}
