// Ignore rules as texts.

import { parentPathOf } from '@zorlen/core';

/** The rules of an ignore file by their lines, each as it would stand in the project's top folder. */
export function rulesFromTop(path: string, text: string): (string | undefined)[] {
  const folder = parentPathOf(path);
  return text.split('\n').map((line) => {
    const rule = line.replace(/\r$/, '').replace(/(?<!\\) +$/, '');
    return rule === '' || rule.startsWith('#') ? undefined : fromTop(folder, rule);
  });
}

function fromTop(folder: string, rule: string): string {
  if (folder === '') return rule;
  const [, not = '', pattern = ''] = /^(!?)(.*)$/s.exec(rule)!;
  const isPlaced = /\/./.test(pattern); // a slash at the end only asks for a folder
  const below = isPlaced ? pattern.replace(/^\//, '') : `**/${pattern}`;
  return `${not}${ruleForPath(folder)}/${below}`;
}

/** Leaves out this one path. */
export function ruleForPath(path: string): string {
  return `/${path.replaceAll(/[*?[\\]/g, String.raw`\$&`).replace(/ $/, String.raw`\ `)}`;
}

/** The rule in this line, and what the lines below it except from all above. */
export function ruleWithExceptions(
  rules: readonly (string | undefined)[],
  line: number,
): readonly string[] {
  const rule = rules[line - 1];
  if (rule === undefined) return [];
  const exceptions = rules.slice(line).filter((one) => one?.startsWith('!') === true);
  return [rule, ...(exceptions as string[])];
}
