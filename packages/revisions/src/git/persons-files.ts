import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { isRepositorysOwn, settingIn } from './settings.ts';
import type { GitStore } from './store.ts';

const settings = { ignore: 'core.excludesfile', attributes: 'core.attributesfile' } as const;

/** Where the person's Git finds rules for all their projects. A repository may not name another file. */
export async function personsFile(
  store: GitStore,
  kind: keyof typeof settings,
): Promise<string | undefined> {
  const all = (await store.settings()).filter((one) => !isRepositorysOwn(one));
  const named = settingIn(all, settings[kind]);
  if (named === '') return undefined;
  if (named !== undefined) {
    return resolve(store.repositoryPath, named.replace(/^~(?=[/\\])/, homedir()));
  }
  const { XDG_CONFIG_HOME: folder } = process.env;
  return join(folder || join(homedir(), '.config'), 'git', kind);
}
