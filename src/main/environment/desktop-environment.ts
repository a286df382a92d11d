/** Where releases come from. */
export type DesktopChannel = 'production' | 'staging';

export interface DesktopEnvironmentOptions {
  /** Whether this is a packaged copy, which takes no overrides meant for development. */
  readonly locked?: boolean;
  readonly channel?: DesktopChannel;
  /** The key where the environment has none. An empty one means none, in place of the build's own. */
  readonly analyticsKey?: string;
}

/** What the clients of the maker's services work with where the person has set nothing. */
const channelClientEnvironment: Readonly<Record<DesktopChannel, NodeJS.ProcessEnv>> = {
  production: { QIV_DESKTOP_CHANNEL: 'production' },
  staging: { QIV_DESKTOP_CHANNEL: 'staging' },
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
    analyticsKey = defaultAnalyticsKey,
  }: DesktopEnvironmentOptions = {},
): NodeJS.ProcessEnv {
  const environment = { ...source };
  if (locked) for (const name of developmentOverrides) delete environment[name];
  complete(environment, channelClientEnvironment[channel]);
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
