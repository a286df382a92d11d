/*
 * Compares the exact `==` pins of a project text with the versions that a kernel runs, and returns
 * a warning for each difference. Regular expressions narrow the text to the `[project]` table,
 * then to its `dependencies` list, then to the strings in it. Each string keeps its offset in the
 * whole text, from which the line number is counted. Other requirements, such as `numpy>=4`, give
 * nothing.
 */
import type { KernelIssue } from '@zorlen/types';

/** Where a project says which libraries it needs. */
export const pyprojectPath = 'pyproject.toml';

/** Warns of each library that a project wants in another version than the kernel runs. */
export function pythonLibraryVersionMismatches(
  text: string,
  {
    kernelId,
    libraries,
  }: { readonly kernelId: string; readonly libraries: Readonly<Record<string, string>> },
): KernelIssue[] {
  const running = new Map(
    Object.entries(libraries).map(([name, version]) => [normalizedName(name), { name, version }]),
  );
  return requirementsIn(text).flatMap(({ requirement, index }): KernelIssue[] => {
    const { name = '', declared = '' } = versionPin.exec(requirement)?.groups ?? {};
    const runs = running.get(normalizedName(name));
    // Versions are compared as text, so a pin of `3.0` differs from a running `3`.
    if (!runs || runs.version === declared) return [];
    const { name: library, version } = runs;
    const startLineNumber = text.slice(0, index).split('\n').length;
    return [
      {
        message: `${pyprojectPath} pins ${library}==${declared}, but the ${kernelId} kernel runs ${library} ${version}. Pin "${library}==${version}" in [project] dependencies so the project runs the same library inside and outside Qiv.`,
        code: 'LIBRARY_VERSION_MISMATCH',
        type: 'kernel',
        severity: 'warning',
        location: { fileName: pyprojectPath, startLineNumber, startColumn: 1 },
        details: {
          producer: { kernelId },
          manifest: pyprojectPath,
          library,
          declared,
          runs: version,
        },
      },
    ];
  });
}

/** Such as "build123d==0.9.1" or "build123d[extra] == 0.9.1 ; python_version > '3.9'". */
const versionPin =
  /^\s*(?<name>[A-Za-z0-9][\w.-]*)\s*(?:\[[^\]]*\])?\s*==\s*(?<declared>[\w.!+]+)\s*(?:;.*)?$/;

/**
 * Comments are matched so that quotes inside them are used up: `# "numpy==9"` fills neither group
 * and becomes a requirement that `versionPin` does not match.
 */
const textsAndComments = /"([^"\n]*)"|'([^'\n]*)'|#[^\n]*/g;

/** What the project itself needs, each with its place in the text. */
function requirementsIn(text: string): { readonly requirement: string; readonly index: number }[] {
  const heading = /^\[project\][^\S\n]*$/m.exec(text);
  if (!heading) return [];
  const start = heading.index + heading[0].length;
  // The table ends before the next line that starts with `[`, or with the text when there is none.
  const length = text.slice(start).search(/^\[/m);
  const table = length < 0 ? text.slice(start) : text.slice(start, start + length);
  // Strings and comments are taken whole, so the `]` in `"odd]name==1"` does not end the list.
  const list = /^dependencies\s*=\s*\[(?:"[^"\n]*"|'[^'\n]*'|#[^\n]*|[^\]"'#])*\]/m.exec(table);
  if (!list) return [];
  return Array.from(list[0].matchAll(textsAndComments), ({ 1: quoted, 2: single, index }) => ({
    requirement: quoted ?? single ?? '',
    index: start + list.index + index,
  }));
}

/** Python takes "Build123D", "build-123d" and "build_123d" for one library. */
function normalizedName(name: string): string {
  return name.toLowerCase().replaceAll(/[-_.]+/g, '-');
}
