// Folders whose files decide what other programs run. Whoever writes there gets out of the sandbox.

export const controlDirectoryNames = ['.git'] as const;

/** What a granted folder may hold of another project: its repository, and the person's approvals. */
export const projectControlPaths = ['.git', '.qiv/chats'] as const;

/** Other spellings that some disks take for the same letters. */
const foldings: readonly (readonly [ascii: string, other: string])[] = [
  ['ss', 'ß'],
  ['ff', 'ﬀ'],
  ['fi', 'ﬁ'],
  ['fl', 'ﬂ'],
  ['st', 'ﬆ'],
  ['k', '\u212A'], // the sign of the unit kelvin
  ['s', 'ſ'],
];

/** Patterns that together match a file name in all spellings that a disk may take for it. */
export function caselessGlobs(name: string): string[] {
  let patterns = [''];
  for (let at = 0; at < name.length;) {
    const rest = name.slice(at);
    const folding = foldings.find(([ascii]) => rest.toLowerCase().startsWith(ascii));
    const run = rest.slice(0, folding ? folding[0].length : 1);
    const options = [Array.from(run, anyCase).join(''), ...(folding ? [folding[1]] : [])];
    patterns = patterns.flatMap((pattern) => options.map((option) => pattern + option));
    at += run.length;
  }
  return patterns;
}

function anyCase(character: string): string {
  const [upper, lower] = [character.toUpperCase(), character.toLowerCase()];
  return upper === lower ? character : `[${upper}${lower}]`;
}
