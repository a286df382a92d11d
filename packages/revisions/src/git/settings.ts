// Git's settings, as it reads them from all files that hold in a repository.

export interface GitSetting {
  /** Whose it is: "local" and "worktree" are the repository's own, "global" are the person's. */
  readonly scope: string;
  /** The section and the last part are in lower case. */
  readonly name: string;
  readonly value: string;
}

/** Settings for one command alone. */
export type SettingPairs = readonly (readonly [name: string, value: string])[];

export const listingOfSettings = ['config', '--list', '--show-scope', '-z'] as const;

/** Reads what that command prints. */
export function parseSettings(listed: Buffer): GitSetting[] {
  const fields = listed.toString().split('\0');
  const settings: GitSetting[] = [];
  for (let index = 0; index + 1 < fields.length; index += 2) {
    const [scope, entry] = [fields[index]!, fields[index + 1]!];
    const end = entry.indexOf('\n');
    const [name, value] = end < 0 ? [entry, 'true'] : [entry.slice(0, end), entry.slice(end + 1)];
    settings.push({ scope, name, value });
  }
  return settings;
}

/** The setting that counts where there are several. Names are in lower case, but for the part in the middle. */
export function settingIn(settings: readonly GitSetting[], name: string): string | undefined {
  return settings.findLast((one) => one.name === name)?.value;
}

/** Returns nothing where there is no such setting. */
export function isSwitchedOn(settings: readonly GitSetting[], name: string): boolean | undefined {
  const value = settingIn(settings, name);
  return value === undefined ? undefined : /^(?:true|yes|on|0*[1-9]\d*)$/i.test(value);
}

/** Returns nothing where there is no repository yet. */
export function objectFormatIn(settings: readonly GitSetting[]): string | undefined {
  const own = settings.filter(isRepositorysOwn);
  if (settingIn(own, 'core.repositoryformatversion') === undefined) return undefined;
  return settingIn(own, 'extensions.objectformat') ?? 'sha1';
}

/** Further files, which can change without a trace where these settings come from. */
export function namesFurtherFiles({ name }: GitSetting): boolean {
  return /^include(?:if)?\.|^extensions\.worktreeconfig$/.test(name);
}

export function isRepositorysOwn({ scope }: GitSetting): boolean {
  return scope === 'local' || scope === 'worktree';
}

/**
 * Since version 2.54, settings can name programs as hooks, and `core.hooksPath` doesn't stop those. Each can only be
 * switched off by its name.
 */
export function withoutHooks(settings: readonly GitSetting[]): SettingPairs {
  const names = settings.flatMap(({ name }) => /^hook\.(.+)\.[^.]+$/s.exec(name)?.[1] ?? []);
  return Array.from(new Set(names), (name) => [`hook.${name}.enabled`, 'false']);
}

/** Names may hold "=", so they stand in the environment and not behind "-c". */
export function settingVariables(settings: SettingPairs): NodeJS.ProcessEnv {
  const variables = settings.flatMap(([name, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, name],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(settings.length), ...Object.fromEntries(variables) };
}
