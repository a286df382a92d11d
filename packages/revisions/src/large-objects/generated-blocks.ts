// The lines that the application keeps in a project's ".gitignore" and ".gitattributes", among those of the person.

import { reservedQivDirectory, versionedQivFolders } from '@zorlen/filesystem';
import { temporarySiblingIgnores } from '../records/temporary-siblings.ts';

interface Markers {
  readonly begin: string;
  readonly end: string;
}

const generated: Markers = {
  begin: '# Qiv keeps these lines up to date.',
  end: '# End of the lines of Qiv.',
};

/** Beside the project's own ignore files, for what these don't leave out any more. */
const staying: Markers = {
  begin:
    '# Ignored before, so Qiv saves and sends none of it. Remove a line to have its files saved.',
  end: '# End of what was ignored before.',
};

const ignoreLines = [
  `/${reservedQivDirectory}/*`,
  ...versionedQivFolders.map((folder) => `!/${folder}/`),
  // What systems leave in folders that somebody looks at
  '.DS_Store',
  '._*',
  '.Spotlight-V100',
  '.Trashes',
  '.fseventsd',
  'Thumbs.db',
  'ehthumbs.db',
  '[Dd]esktop.ini',
  '$RECYCLE.BIN/',
  // What editors put beside an open file. Of a key that is ignored under its own name, they would be saved and sent.
  '*~',
  '.*.sw[a-p]',
  '.*.kate-swp',
  '[#]*[#]',
  '.[#]*',
  '*___jb_tmp___',
  '*___jb_old___',
  '.goutputstream-*',
  // What office programs put beside an open table. Brought back by a return, it would make the table one that others edit.
  '.~lock.*#',
  '~$*',
  // Files that are being written or replaced
  '.*.????????-????-????-????-????????????.tmp',
  ...temporarySiblingIgnores,
];

/**
 * What programs make anew by themselves, often thousands of files. Only projects without any of it leave it out: where a history
 * has such files, a return to an earlier point would meet those that were made since, and be refused.
 */
const ignoredFromTheStart = ['/node_modules/', '.venv/', '__pycache__/', '.ipynb_checkpoints/'];

/** The large ones among them, as folders of the project. Whether a history has these is soon known. */
export const installedFolders = ['node_modules', '.venv'] as const;

export function hasGeneratedBlock(text: string | undefined): boolean {
  return linesOfBlock(text, generated) !== undefined;
}

/** The lines that go on leaving out what ignore files have left out before. */
export function stayingLines(text: string | undefined): string[] {
  return linesOfBlock(text, staying) ?? [];
}

/** The ignore rules with these lines in place of such earlier ones. */
export function withStayingLines(text: string | undefined, lines: readonly string[]): string {
  return withBlock(text, lines, staying);
}

/** The ignore rules with those of the application in place. */
export function generatedIgnoreContent(
  existing: string | undefined,
  additionalIgnores: readonly string[] = [],
): string {
  return withBlock(existing, [...ignoreLines, ...additionalIgnores], generated);
}

/** The ignore file of a project that begins here. */
export function firstIgnoreContent(
  existing: string | undefined,
  additionalIgnores: readonly string[] = [],
): string {
  return generatedIgnoreContent(existing, [...ignoredFromTheStart, ...additionalIgnores]);
}

/** The attributes with a line for each of these files that sends it through Git LFS. */
export function generatedGitattributesContent(
  existing: string | undefined,
  largeFiles: readonly string[] = [],
  known: ReadonlySet<string> = generatedTrackedPatterns(existing),
): string {
  const patterns = known.union(new Set(largeFiles.map(patternFor)));
  return withBlock(
    existing,
    Array.from(patterns, (pattern) => `${pattern} filter=lfs diff=lfs merge=lfs -text`).toSorted(),
    generated,
  );
}

/** The text without the lines between the marks of the application. */
export function withEmptyBlock(text: string): string {
  const { begin, end } = generated;
  const start = text.indexOf(begin);
  const stop = text.indexOf(end, start);
  return hasGeneratedBlock(text) ? `${text.slice(0, start)}${begin}\n${text.slice(stop)}` : text;
}

/** The patterns that the application's own lines send through Git LFS. */
export function generatedTrackedPatterns(text: string | undefined): Set<string> {
  const lines = linesOfBlock(text, generated) ?? [];
  return new Set(
    lines.filter((line) => line.startsWith('/')).map((line) => line.split(/\s/, 1)[0]!),
  );
}

/** Matches this one file. A pattern ends at the first space, so any character stands for one. */
function patternFor(path: string): string {
  return `/${path.replaceAll(/[*?[\\]/g, String.raw`\$&`).replaceAll(/\s/g, '?')}`;
}

function linesOfBlock(text = '', { begin, end }: Markers): string[] | undefined {
  const lines = text.split(/\r?\n/);
  const first = lines.indexOf(begin);
  const last = lines.indexOf(end, first);
  return first < 0 || last < 0 ? undefined : lines.slice(first + 1, last);
}

/**
 * Puts the lines where the block stands, or behind everything else. Without lines, no block is left. The person's own lines
 * stay as they are.
 */
function withBlock(existing = '', lines: readonly string[], markers: Markers): string {
  const { begin, end } = markers;
  const newline = existing.includes('\r\n') ? '\r\n' : '\n';
  const isThere = linesOfBlock(existing, markers) !== undefined;
  if (lines.length === 0 && !isThere) return existing;
  const block = lines.length > 0 ? [begin, ...lines, end].join(newline) : '';
  if (isThere) {
    const start = existing.indexOf(begin);
    const stop = existing.indexOf(end, start) + end.length;
    const rest = existing.slice(stop);
    return existing.slice(0, start) + block + (block === '' ? rest.replace(/^\r?\n/, '') : rest);
  }
  const separator = existing === '' || existing.endsWith('\n') ? '' : newline;
  return `${existing}${separator}${block}${newline}`;
}
