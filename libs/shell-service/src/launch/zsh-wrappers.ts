// A terminal's Zsh reads these files in place of the person's. Each reads the person's own, and sees to it that the
// next one is read through its wrapper too.

import { join } from 'node:path';
import { quoteForShell } from './quote.ts';

/** Holds the folder of the person's own start-up files. */
const person = 'QIV_PERSON_ZDOTDIR';

export interface ZshWrapperOptions {
  /** Where the wrappers lie. */
  readonly folder: string;
  readonly home: string;
  /** Folders that come first on the search path. */
  readonly toolchainBins?: readonly string[];
}

type HandBack = 'always' | 'never' | { readonly test: string };

/** The text of each wrapper by its name. */
export function zshStartupWrappers(options: ZshWrapperOptions): Record<string, string> {
  const { folder, home, toolchainBins = [] } = options;
  const quotedFolder = quoteForShell(folder);
  const handBack = (when: HandBack): string[] => {
    const wrapped = `ZDOTDIR=${quotedFolder}`;
    if (when === 'always') return [wrapped];
    if (when === 'never') return [`unset ${person}`];
    return [`if ${when.test}; then`, `  ${wrapped}`, 'else', `  unset ${person}`, 'fi'];
  };
  const toolchain = toolchainLines(toolchainBins);
  const history = quoteForShell(join(folder, '.zsh_history'));
  const wrapper = (name: string, before: readonly string[], after: readonly string[]) =>
    [
      `# Written by Qiv for one Terminal session: reads the person's own ${name}.`,
      ...before,
      `ZDOTDIR="$${person}"`,
      `[[ ! -r "$ZDOTDIR/${name}" ]] || builtin source "$ZDOTDIR/${name}"`,
      `${person}="$ZDOTDIR"`,
      ...after,
      '',
    ].join('\n');
  return {
    '.zshenv': wrapper(
      '.zshenv',
      [`${person}=${quoteForShell(home)}`],
      handBack({ test: '[[ -o login || -o interactive ]]' }),
    ),
    '.zprofile': wrapper('.zprofile', [], handBack('always')),
    '.zshrc': wrapper(
      '.zshrc',
      [`[[ "$HISTFILE" != ${history} ]] || HISTFILE="$${person}/.zsh_history"`],
      [...toolchain, ...handBack({ test: '[[ -o login ]]' })],
    ),
    '.zlogin': wrapper('.zlogin', [], [...toolchain, ...handBack('never')]),
  };
}

function toolchainLines(bins: readonly string[]): string[] {
  const folders = [...new Set(bins)].filter((path) => /^\/[^\0\n:]*$/.test(path));
  if (folders.length === 0) return [];
  return [
    '() {',
    '  builtin emulate -L zsh',
    `  local -a bins=(${folders.map(quoteForShell).join(' ')})`,
    '  path=($bins ${path:|bins})',
    '}',
  ];
}
