// The lines that the application keeps in a project's ".gitignore" and ".gitattributes", among those of the person.

import { reservedQivDirectory, versionedQivFolders } from '@zorlen/filesystem';
import { temporarySiblingIgnores } from '../records/temporary-siblings.ts';

const begin = '# Qiv keeps these lines up to date.';
const end = '# End of the lines of Qiv.';

const ignoreLines = [
  `/${reservedQivDirectory}/*`,
  ...versionedQivFolders.map((folder) => `!/${folder}/`),
  '!/.qiv/views/',
  // Files that are being written or replaced
  '.*.????????-????-????-????-????????????.tmp',
  ...temporarySiblingIgnores,
];

export function hasGeneratedBlock(text: string | undefined): boolean {
  return linesOfBlock(text) !== undefined;
}

/** The ignore rules with those of the application in place. */
export function generatedIgnoreContent(
  existing: string | undefined,
  additionalIgnores: readonly string[] = [],
): string {
  return withBlock(existing, [...ignoreLines, ...additionalIgnores]);
}

/** The attributes with a line for each of these files that sends it through Git LFS. */
export function generatedGitattributesContent(
  existing: string | undefined,
  largeFiles: readonly string[] = [],
): string {
  const patterns = generatedTrackedPatterns(existing).union(new Set(largeFiles.map(patternFor)));
  return withBlock(
    existing,
    Array.from(patterns, (pattern) => `${pattern} filter=lfs diff=lfs merge=lfs -text`).toSorted(),
  );
}

/** The patterns that the application's own lines send through Git LFS. */
export function generatedTrackedPatterns(text: string | undefined): Set<string> {
  const lines = linesOfBlock(text) ?? [];
  return new Set(
    lines.filter((line) => line.startsWith('/')).map((line) => line.split(/\s/, 1)[0]!),
  );
}

/** Matches this one file. A pattern ends at the first space, so any character stands for one. */
function patternFor(path: string): string {
  return `/${path.replaceAll(/[*?[\\]/g, String.raw`\$&`).replaceAll(/\s/g, '?')}`;
}

function linesOfBlock(text = ''): string[] | undefined {
  const lines = text.split(/\r?\n/);
  const first = lines.indexOf(begin);
  const last = lines.indexOf(end, first);
  return first < 0 || last < 0 ? undefined : lines.slice(first + 1, last);
}

/** Puts the lines where the block stands, or behind everything else. The person's own lines stay as they are. */
function withBlock(existing = '', lines: readonly string[]): string {
  const newline = existing.includes('\r\n') ? '\r\n' : '\n';
  const block = [begin, ...lines, end].join(newline);
  if (hasGeneratedBlock(existing)) {
    const start = existing.indexOf(begin);
    const stop = existing.indexOf(end, start) + end.length;
    return existing.slice(0, start) + block + existing.slice(stop);
  }
  const separator = existing === '' || existing.endsWith('\n') ? '' : newline;
  return `${existing}${separator}${block}${newline}`;
}
