import { lstatSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { readSmallFile } from './small-file.ts';

/** Finds, for a folder in a linked worktree of a Git repository, the same folder in the main one. */
export function mainWorktreeCounterpart(root: string): string | undefined {
  for (let folder = resolve(root); ; folder = dirname(folder)) {
    const dotGit = join(folder, '.git');
    const kind = kindOf(dotGit);
    if (kind) {
      const main = kind === 'file' ? linkedMainWorktree(dotGit) : undefined;
      return main && join(main, relative(folder, root));
    }
    if (dirname(folder) === folder) return undefined;
  }
}

/** The main worktree that the ".git" file of a linked one leads to, if that one knows of it. */
export function linkedMainWorktree(dotGit: string): string | undefined {
  const link = /^gitdir:(.*)$/m.exec(readText(dotGit) ?? '')?.[1]?.trim();
  if (!link) return undefined;
  const administration = resolve(dirname(dotGit), link);
  const [common, back] = ['commondir', 'gitdir'].map((name) => {
    const text = readText(join(administration, name));
    return text && resolve(administration, text.trimEnd());
  });
  const isKnown =
    common !== undefined &&
    dirname(administration) === join(common, 'worktrees') &&
    back === resolve(dotGit) &&
    basename(common) === '.git';
  return isKnown ? dirname(common) : undefined;
}

function kindOf(path: string): 'file' | 'other' | undefined {
  try {
    return lstatSync(path).isFile() ? 'file' : 'other';
  } catch {
    return undefined;
  }
}

function readText(path: string): string | undefined {
  const bytes = readSmallFile(path);
  return bytes && new TextDecoder().decode(bytes);
}
