import { isAtOrBelow } from '@zorlen/core';

/** What Git allows in no branch: each run of it becomes a dash. */
const refused = /(?:[\s\0-\u0020\u007f~^:?*[\\]|\.{2,}|@\{|\/[/.]+)+/g;

/** Calls a branch by any words, such as "Taller-roof" by "Taller roof?". Nothing is left where all of them are signs. */
export function branchNamedBy(words: string): string {
  const [name = ''] = /[^-./](?:.*[^-./])?/.exec(words.replaceAll(refused, '-')) ?? [];
  return name.replaceAll(/\.lock(?=\/|$)/g, '-lock'); // Git locks branches by such files
}

const longestName = 250; // bytes, so that it is a file name on every disk

/** Why no branch can get that name beside those that there are, if so. */
export function problemOfName(name: string, taken: readonly string[]): string | undefined {
  if (name === '') return 'Use some letters or digits.';
  if (/^(?:@|HEAD|conflicts(?:\/.*)?)$/.test(name)) return `A branch can’t be called “${name}”.`;
  if (new TextEncoder().encode(name).length > longestName) return 'Use fewer words.';
  if (taken.includes(name)) return 'There is such a branch.';
  // Git keeps branches as files, so none can be named like the folder of another.
  const inWay = taken.find((other) => isAtOrBelow(name, other) || isAtOrBelow(other, name));
  return inWay && `There is a branch “${inWay}”, so none can be called “${name}”.`;
}
