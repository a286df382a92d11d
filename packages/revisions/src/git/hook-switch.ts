import { stateAt } from './files.ts';
import { parseSettings, isRepositorysOwn, settingVariables, withoutHooks } from './settings.ts';
import type { StoreResult } from './store.ts';

/** Variables that switch off the hooks which a repository's settings name. */
export interface HookSwitch {
  readonly variables: NodeJS.ProcessEnv;
  /** What Git says when it can't read the settings. */
  readonly failure?: StoreResult;
}

/** Lists the settings only when they may have changed, since that takes as long as most other commands. */
export function createHookSwitch(
  settingsFile: string,
): (list: () => Promise<StoreResult>) => Promise<HookSwitch> {
  let known: (HookSwitch & { readonly state: string }) | undefined;

  return async (list) => {
    const state = await stateAt(settingsFile);
    if (known && known.state === state) return known;
    const listed = await list();
    if (listed.exitCode !== 0) return { variables: {}, failure: listed };
    const settings = parseSettings(listed.stdout);
    const variables = settingVariables(withoutHooks(settings));
    // Files that the repository's settings include can change without a trace here.
    const hasOthers = settings.some((one) => isRepositorysOwn(one) && furtherFiles.test(one.name));
    known = state === undefined || hasOthers ? undefined : { state, variables };
    return { variables };
  };
}

const furtherFiles = /^include(?:if)?\.|^extensions\.worktreeconfig$/;
