/** Where releases come from. */
export type DesktopChannel = 'production' | 'staging';

export interface DesktopEnvironmentOptions {
  /** Whether this is a packaged copy, which takes no overrides meant for development. */
  readonly locked?: boolean;
  readonly channel?: DesktopChannel;
  /** The package's record, which may have the maker's addresses. */
  readonly build?: Readonly<Record<string, unknown>> | undefined;
  /** The key where the environment has none. An empty one means none, in place of the build's own. */
  readonly analyticsKey?: string;
}

/** What the clients of the maker's services work with where the person has set nothing. */
const channelClientEnvironment: Readonly<Record<DesktopChannel, NodeJS.ProcessEnv>> = {
  production: { QIV_DESKTOP_CHANNEL: 'production' },
  staging: { QIV_DESKTOP_CHANNEL: 'staging' },
};

/** The maker's addresses, by their names in the package's record. Who starts Qiv from a menu sets no variables. */
const addressVariables = {
  apiOrigin: 'QIV_API_ORIGIN',
  engineProxy: 'QIV_ENGINE_PROXY',
  updateOrigin: 'QIV_UPDATE_ORIGIN',
  releasesPage: 'QIV_RELEASES_PAGE',
  downloadPage: 'QIV_DOWNLOAD_PAGE',
};

/** Variables that let somebody look into the processes, or answer in the person's place. */
const developmentOverrides = [
  'QIV_CHOSEN_FOLDER',
  'QIV_E2E_KEEP_PATH',
  'QIV_RUNTIME_DEBUG',
  'QIV_SHELL_DEBUG',
];

const defaultAnalyticsKey = ''; // this build tells nobody how it is used
const desktopAnalyticsHosts = { QIV_ANALYTICS_HOST: 'https://analytics.invalid' }; // until there is one

/** Gives a copy of the environment with what this copy of the program sets by itself. */
export function desktopEnvironment(
  source: NodeJS.ProcessEnv = process.env,
  {
    locked = false,
    channel = 'production',
    build = {},
    analyticsKey = defaultAnalyticsKey,
  }: DesktopEnvironmentOptions = {},
): NodeJS.ProcessEnv {
  const environment = { ...source };
  if (locked) {
    for (const name of Object.keys(environment)) {
      // Windows takes "qiv_shell_debug" for the same name.
      if (developmentOverrides.includes(name.toUpperCase())) delete environment[name];
    }
  }
  complete(environment, channelClientEnvironment[channel]);
  for (const [name, variable] of Object.entries(addressVariables)) {
    const { [name]: address } = build;
    if (typeof address === 'string') complete(environment, { [variable]: address });
  }
  const key = environment['QIV_ANALYTICS_KEY']?.trim() || analyticsKey;
  if (!key) return environment;
  environment['QIV_ANALYTICS_KEY'] = key;
  return complete(environment, desktopAnalyticsHosts);
}

function complete(environment: NodeJS.ProcessEnv, defaults: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  for (const [name, value] of Object.entries(defaults)) {
    if (!environment[name]?.trim()) environment[name] = value;
  }
  return environment;
}
