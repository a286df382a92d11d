import type { PreparationPlugin } from '../contract.ts';

/** Some dependencies of a package; all of them when none are named. */
export interface Selection {
  readonly package: string;
  readonly dependencies?: readonly string[];
}

export interface NormalizedSelection {
  readonly plugin: PreparationPlugin;
  /** Sorted, each once. */
  readonly dependencies: readonly string[];
  /** A text that is equal for equal selections. */
  readonly key: string;
}

export function normalize(
  plugins: readonly PreparationPlugin[],
  { package: owner, dependencies }: Selection,
): NormalizedSelection {
  const plugin = plugins.find((one) => one.package === owner);
  if (!plugin) throw new Error(`No native kernel comes from the package '${owner}'.`);
  const declared = Object.keys(plugin.deployment.dependencies);
  const names = [...new Set(dependencies ?? declared)].toSorted();
  const unknown = names.find((name) => !declared.includes(name));
  if (unknown !== undefined) {
    const message = `${owner} declares no dependency '${unknown}'. Declared: ${declared.join(', ')}.`;
    throw new Error(message);
  }
  return { plugin, dependencies: names, key: [owner, ...names].join('\0') };
}
