import type { PackageFiles } from './package-files.ts';

export interface OtherManifest {
  readonly language: string;
  readonly manifest: string;
}

const script = /\.[cm]?[jt]sx?$/;

/**
 * Returns nothing for a project that may have packages; otherwise its language, and where that keeps its dependencies. Many
 * projects have scripts beside models in other languages.
 */
export async function nonNpmManifest(
  files: Pick<PackageFiles, 'readdirEntries'>,
): Promise<OtherManifest | undefined> {
  const entries = await files.readdirEntries('');
  const names = entries.filter(({ kind }) => kind !== 'dir').map(({ name }) => name);
  if (names.some((name) => name === 'package.json' || script.test(name))) return undefined;
  if (names.some((name) => name === 'pyproject.toml' || name.endsWith('.py'))) {
    return { language: 'Python', manifest: 'pyproject.toml' };
  }
  const csharpProject = names.find((name) => name.endsWith('.csproj'));
  if (csharpProject !== undefined || names.some((name) => name.endsWith('.cs'))) {
    return { language: 'C#', manifest: csharpProject ?? "the project's .csproj" };
  }
  return undefined;
}
