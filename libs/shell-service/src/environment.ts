import type { ShellGitView } from './git-view/git-view.ts';
import type { SessionRoots } from './session-roots.ts';
import { powerShellEnvironment } from './windows/environment.ts';

const defaultSearchPath = '/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin';

/** Programs are found as in the person's own terminal. */
export function searchPath(): string {
  return process.env['PATH'] || defaultSearchPath;
}

/** What every contained program knows. Nothing else is inherited: it may hold secrets. */
export function baseEnvironment({ home, temporary }: SessionRoots): Record<string, string> {
  if (process.platform === 'win32') {
    return powerShellEnvironment({ home, temporary }, process.env, searchPath());
  }
  const { LANG = 'C.UTF-8', USER, LOGNAME = USER, TZ } = process.env;
  return {
    PATH: searchPath(),
    HOME: home,
    TMPDIR: temporary,
    TMP: temporary,
    TEMP: temporary,
    LANG,
    ...(LOGNAME !== undefined && { USER: LOGNAME, LOGNAME }),
    ...(TZ !== undefined && { TZ }),
  };
}

export function commandEnvironment(
  roots: SessionRoots,
  checkout: string,
  git: ShellGitView | undefined,
): Record<string, string> {
  return {
    ...baseEnvironment(roots),
    ...(process.platform !== 'win32' && { SHELL: '/bin/bash' }),
    TERM: 'dumb', // nobody sees colours
    PAGER: 'cat',
    GIT_PAGER: 'cat',
    GIT_TERMINAL_PROMPT: '0',
    GIT_OPTIONAL_LOCKS: '0', // what it reads can't be written
    ...(git && { GIT_DIR: git.directory, GIT_WORK_TREE: checkout }),
  };
}
