import { isPlainRecord, messageOf } from '@zorlen/core';
import type { SettingsFile } from './find.ts';

/** What people are told of the settings that have an agent do something, by their names. */
const told: readonly (readonly [name: RegExp, tell: (words: readonly string[]) => string])[] = [
  [/command|helper|refresh|export|notify/i, (words) => words.join(' ')],
  [/^url$|_url$/i, ([address = '']) => `Connects to ${URL.parse(address)?.host ?? address}`],
  [/^allow$/, (rules) => `Does without asking: ${rules.join(', ')}`],
];

/** Tells what a file of settings has an agent do, one line for each command. */
export async function toldCommands({ path, bytes }: SettingsFile): Promise<readonly string[]> {
  const text = new TextDecoder().decode(bytes);
  try {
    if (path.endsWith('.json')) return [...linesIn(JSON.parse(text))];
    if (path.endsWith('.toml')) return [...linesIn((await import('smol-toml')).parse(text))];
    return [];
  } catch (error) {
    return [`Qiv can’t read this file: ${messageOf(error).split('\n')[0]}`];
  }
}

function* linesIn(value: unknown): Generator<string> {
  if (Array.isArray(value)) for (const item of value) yield* linesIn(item);
  if (!isPlainRecord(value)) return;
  for (const [name, member] of Object.entries(value)) {
    const words = [member].flat();
    const isText = words.length > 0 && words.every((word) => typeof word === 'string');
    const tell = isText && told.find(([pattern]) => pattern.test(name))?.[1];
    // Values may be secret.
    if (name === 'env' && isPlainRecord(member)) yield `Sets ${Object.keys(member).join(', ')}`;
    if (!tell) yield* linesIn(member);
    else yield tell(name === 'command' ? [...words, ...argumentsIn(value.args)] : words);
  }
}

function argumentsIn(args: unknown): readonly string[] {
  return Array.isArray(args) ? args.map(String) : [];
}
