import manifest from '../package.json' with { type: 'json' };

export const serverName = manifest.name;

export function serverVersion(): string {
  return manifest.version;
}

/** How the command-line program was found and started that runs this server. */
export interface LaunchFacts {
  readonly version: string;
  readonly launch?: {
    /** "package-runner" fetched the program for this start. */
    readonly source: 'explicit' | 'workspace' | 'installed' | 'package-runner';
    /** The name of the package runner. */
    readonly runner?: string;
    readonly path?: string;
    /** Programs that were passed over. */
    readonly skipped: readonly { readonly version?: string; readonly path?: string }[];
    readonly plugin: string;
    /** The name and version of what runs the program. */
    readonly runtime: string;
  };
}

const MAX_CHARACTERS = 500; // clients cut long instructions off

/** Tells agents which of several installed programs they talk to. */
export function identityInstruction({ version, launch }: LaunchFacts): string {
  const server = `server ${serverName} ${serverVersion()}.`;
  if (!launch) return `Qiv CLI ${version} started directly; ${server}`;
  const { source, runner = 'npx', path, skipped, plugin, runtime } = launch;
  const names = {
    explicit: 'QIV_CLI',
    workspace: 'workspace build',
    installed: 'installed qiv',
    'package-runner': runner,
  };
  const at = (place: string | undefined) => (place === undefined ? '' : ` at ${place}`);
  const sentence = (shown: { chosen: boolean; skipped: boolean; skippedPath: boolean }) => {
    const isPlaced = source === 'explicit' || source === 'installed';
    const chosen = names[source] + (shown.chosen && isPlaced ? at(path) : '');
    const [first] = skipped;
    const others = skipped.length > 1 ? ` and ${skipped.length - 1} more` : '';
    const passedOver =
      shown.skipped && first
        ? `; installed qiv ${versionText(first.version)}${shown.skippedPath ? at(first.path) : ''}${others} skipped`
        : '';
    return `Qiv CLI ${version} (${chosen}${passedOver}) started by plugin ${plugin} on ${runtime}; ${server}`;
  };
  const variants = [
    sentence({ chosen: true, skipped: true, skippedPath: true }),
    sentence({ chosen: true, skipped: true, skippedPath: false }),
    sentence({ chosen: false, skipped: true, skippedPath: false }),
    sentence({ chosen: false, skipped: false, skippedPath: false }),
  ];
  const fitting = variants.find(({ length }) => length <= MAX_CHARACTERS);
  const short = `Qiv CLI ${version} started by the agent plugin; ${server}`;
  return fitting ?? short.slice(0, MAX_CHARACTERS);
}

function versionText(version: string | undefined): string {
  return version !== undefined && /^\d+\.\d+\.\d+[\w.+-]*$/.test(version)
    ? version
    : 'of unknown version';
}
