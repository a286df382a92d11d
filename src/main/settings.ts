import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';

/** What a person or a test may decide before the application starts, from its environment. */
export interface Settings {
  /** Everything that the application remembers; one running copy at a time works with it. */
  readonly userData: string;
  /** The browser that shows the windows; without it, one that is installed. */
  readonly browserProgram?: string;
  readonly headless: boolean;
  /** Lets a debugger into kernel hosts, where models could then do whatever the person may. */
  readonly debug?: true;
  /** The maker's services. Without an address the application works for itself. */
  readonly apiOrigin?: string;
  readonly downloadPage?: string;
  /** The server with releases, an https:// address. Without one, copies aren't updated. */
  readonly updateOrigin?: string;
  /** The page that lists all releases. */
  readonly releasesPage?: string;
  /** The remote modelling engine. Without an address, models are built on this computer. */
  readonly engineProxy?: string;
  /** Answers the agent's model calls: a provider, a proxy or a program on this computer. */
  readonly modelGateway?: string;
  readonly modelKey?: string;
  /** The folder that is chosen whenever a page has the person choose one. */
  readonly seededPick?: string;
}

const userDataSwitch = '--user-data='; // links are opened with it, for which nobody sets an environment

/** Takes the key out of the environment, which all programs get that the application starts. */
export function readSettings(
  env: NodeJS.ProcessEnv = process.env,
  args: readonly string[] = process.argv.slice(2),
): Settings {
  const given = args.find((argument) => argument.startsWith(userDataSwitch));
  if (given) env['QIV_USER_DATA'] = given.slice(userDataSwitch.length); // also for a restart
  const {
    QIV_USER_DATA: userData = defaultUserData(env),
    QIV_BROWSER: browserProgram,
    QIV_HEADLESS: headless,
    QIV_SHELL_DEBUG: debug,
    QIV_API_ORIGIN: apiOrigin,
    QIV_DOWNLOAD_PAGE: downloadPage,
    QIV_UPDATE_ORIGIN: updateOrigin,
    QIV_RELEASES_PAGE: releasesPage,
    QIV_ENGINE_PROXY: engineProxy,
    QIV_MODEL_GATEWAY: modelGateway,
    QIV_MODEL_KEY: modelKey,
    QIV_CHOSEN_FOLDER: seededPick,
  } = env;
  delete env['QIV_MODEL_KEY'];
  return {
    userData: followLinks(resolve(userData)),
    headless: headless === '1',
    ...(debug === '1' && { debug: true }),
    ...(browserProgram && { browserProgram }),
    ...(apiOrigin && { apiOrigin }),
    ...(downloadPage && { downloadPage }),
    ...(updateOrigin && { updateOrigin }),
    ...(releasesPage && { releasesPage }),
    ...(engineProxy && { engineProxy }),
    ...(modelGateway && { modelGateway }),
    ...(modelKey && { modelKey }),
    ...(seededPick && { seededPick }),
  };
}

/** What the application remembers goes here unless a person decides otherwise. */
export function defaultUserData(env: NodeJS.ProcessEnv = process.env): string {
  return followLinks(join(dataFolderOf(env), 'Qiv'));
}

/** Confined hosts may read the real folder only, so nothing may name it by a link. What isn't there yet has none. */
function followLinks(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    const folder = dirname(path);
    return folder === path ? path : join(followLinks(folder), basename(path));
  }
}

function dataFolderOf(env: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return env['APPDATA'] ?? join(homedir(), 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return env['XDG_CONFIG_HOME'] || join(homedir(), '.config');
}
