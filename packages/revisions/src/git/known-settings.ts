import { homedir } from 'node:os';
import { join } from 'node:path';
import { stateAt } from './files.ts';
import { namesFurtherFiles, type GitSetting } from './settings.ts';

/** Lists the settings of a Git folder only when they may have changed, since each save asks for them several times. */
export function createKnownSettings(): (
  gitFolder: string,
  list: () => Promise<GitSetting[]>,
) => Promise<GitSetting[]> {
  const known = new Map<string, { readonly state: string; readonly settings: GitSetting[] }>();

  return async (gitFolder, list) => {
    const own = ['config', 'commondir'].map((name) => join(gitFolder, name));
    const states = await Promise.all([...own, ...personsFiles()].map(stateAt));
    const state = JSON.stringify(states);
    const last = known.get(gitFolder);
    if (last?.state === state) return last.settings;
    const settings = await list();
    // Whatever else has a say can change without a trace here.
    const hasOwn = states[0] !== undefined && states[1] === undefined;
    const isWhole = hasOwn && !settings.some(namesFurtherFiles);
    if (isWhole) known.set(gitFolder, { state, settings });
    else known.delete(gitFolder);
    return settings;
  };
}

/** Where Git looks for the person's own settings and for those of the computer. */
function personsFiles(): string[] {
  const home = process.env['HOME'] ?? homedir();
  const folder = process.env['XDG_CONFIG_HOME'] || join(home, '.config');
  return [join(home, '.gitconfig'), join(folder, 'git', 'config'), '/etc/gitconfig'];
}
