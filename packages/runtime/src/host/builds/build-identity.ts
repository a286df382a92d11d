import { canonicalJson, sha256Hex, type JsonObject } from '@zorlen/core';
import type { Dependency } from '../../contracts/dependencies.ts';
import type { SourceRevision } from '../../contracts/results.ts';

type FileDependency = Extract<Dependency, { type: 'file' }>;

/** Files whose content something else in the same list stands in for. */
const coveredFiles = new WeakMap<Dependency, 'bundle' | 'parameters'>();

export function coverFiles(files: readonly FileDependency[], by: 'bundle' | 'parameters'): void {
  for (const file of files) coveredFiles.set(file, by);
}

/** Whether the file counts only through the parameters that it gives, such as one of saved values. */
export function isParameterFile(dependency: Dependency): boolean {
  return coveredFiles.get(dependency) === 'parameters';
}

/**
 * Names a result by what it was made from. In the scope of a build, edits that leave a bundle as it was change
 * nothing; in that of the sources, each file counts as it is.
 */
export function computeDependencyHash(
  dependencies: readonly Dependency[],
  scope: 'build' | 'source' = 'build',
): string {
  const isCovered = (file: FileDependency) => {
    const by = coveredFiles.get(file);
    return by === 'parameters' || (by === 'bundle' && scope === 'build');
  };
  const counted = dependencies
    .filter(({ type }) => type !== 'bundle' || scope === 'build')
    .map((dependency) =>
      dependency.type === 'file' && isCovered(dependency)
        ? { type: dependency.type, path: dependency.path }
        : dependency,
    );
  return sha256Hex(new TextEncoder().encode(canonicalJson(counted)));
}

/** Names the geometry that a kernel builds from its sources with these parameters and build options. */
export function nativeHandleKeyOf(
  sources: readonly Dependency[],
  parameters: JsonObject,
  options: Readonly<Record<string, unknown>> | undefined,
): string {
  const build: Dependency[] = [...sources, { type: 'parameters', value: parameters }];
  if (options) {
    build.push({ type: 'option', key: 'native-build-options', value: options as JsonObject });
  }
  return computeDependencyHash(build);
}

export function sourceRevisionOf(
  entryPath: string,
  dependencies: readonly Dependency[],
): SourceRevision {
  const named = filesOf(dependencies).filter(({ path }) => path !== ''); // a model may have listed the project
  const files = named.map(({ path, contentHash }) => [
    path,
    contentHash === 'missing' ? contentHash : (`sha256:${contentHash}` as const),
  ]);
  return { entry: entryPath, files: Object.fromEntries(files) };
}

export function filesOf(dependencies: readonly Dependency[]): readonly FileDependency[] {
  return dependencies.filter((dependency) => dependency.type === 'file');
}
