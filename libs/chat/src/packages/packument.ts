import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { maxSatisfying, satisfies } from 'semver';
import type { DependencySpec } from './dependency-spec.ts';

/** What the registry tells of a package. */
export interface Packument {
  /** The manifests by version. What stands in them is checked where it is read. */
  readonly versions: PlainRecord;
  readonly 'dist-tags': PlainRecord;
}

/** The version to take for what is wanted; nothing when none fits. */
export function pickVersion(packument: Packument, spec: DependencySpec): string | undefined {
  const { versions, 'dist-tags': tags } = packument;
  const tagged = getOwn(tags, 'tag' in spec ? spec.tag : 'latest');
  if ('tag' in spec) return typeof tagged === 'string' ? tagged : undefined;

  const { range } = spec;
  const known = Object.keys(versions);
  const recommended = known.filter((version) => !isDeprecated(versions[version]));
  const isWanted = (version: string) => range === '*' || satisfies(version, range, { loose: true });
  if (typeof tagged === 'string' && recommended.includes(tagged) && isWanted(tagged)) return tagged;
  const highest = (candidates: readonly string[]) =>
    maxSatisfying(candidates, range, { loose: true });
  return highest(recommended) ?? highest(known) ?? undefined;
}

function isDeprecated(document: unknown): boolean {
  return isPlainRecord(document) && Boolean(document['deprecated']);
}
