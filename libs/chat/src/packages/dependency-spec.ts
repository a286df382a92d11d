import { satisfies, validRange } from 'semver';
import { isPackageName } from './package-names.ts';

/** What a manifest wants of a package. */
export type DependencySpec = {
  /** The package's own name. An alias is declared under another one. */
  readonly name: string;
  readonly alias: boolean;
} & ({ readonly range: string } | { readonly tag: string });

/** Reads "^1.2.3", "latest" or "npm:other@^1.2.3"; nothing for what the registry doesn't have, such as a path. */
export function parseSpec(declared: string, spelled: string): DependencySpec | undefined {
  const text = spelled.trim();
  const alias = text.startsWith('npm:');
  const [name, version] = alias ? cutAtVersion(text.slice('npm:'.length)) : [declared, text];
  if (!isPackageName(name)) return undefined;
  if (validRange(version, { loose: true }) !== null) return { name, alias, range: version || '*' };
  const isTag = /^[a-z][\w.-]*$/i.test(version) && !/\.(?:tgz|tar|tar\.gz)$/.test(version);
  return isTag ? { name, alias, tag: version } : undefined;
}

/** Whether a version that is at hand will do. Nobody asks the registry what a tag stands for today. */
export function accepts(spec: DependencySpec, version: string): boolean {
  if ('tag' in spec || spec.range === '*') return true;
  return satisfies(version, spec.range, { loose: true });
}

function cutAtVersion(text: string): [name: string, version: string] {
  const at = text.indexOf('@', 1);
  return at === -1 ? [text, ''] : [text.slice(0, at), text.slice(at + 1)];
}
