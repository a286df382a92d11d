import { isPlainRecord, messageOf } from '@zorlen/core';
import type { SettingsFile } from './find.ts';

/** Characters of all files together: the chat keeps the question, and nobody reads more. */
const mostCharacters = 200_000;

/** Tells all that files of settings say, without what may be a key. */
export function toldFiles(files: readonly SettingsFile[]) {
  const room = Math.max(200, Math.floor(mostCharacters / files.length));
  return Promise.all(
    files.map(async (file) => ({ path: file.path, lines: await toldLines(file, room) })),
  );
}

async function toldLines({ path, bytes }: SettingsFile, room: number): Promise<readonly string[]> {
  const lines = await linesOf(path, new TextDecoder().decode(bytes));
  const text = lines.join('\n').trim();
  if (text === '') return [];
  // A key at the very end must not be cut before it is known.
  const told = withoutKeys(text.slice(0, 2 * room)).slice(0, room);
  const end = text.length > room ? ['… and more. Read the file before you agree.'] : [];
  return [...told.split('\n'), ...end];
}

async function linesOf(path: string, text: string): Promise<readonly string[]> {
  if (text.includes('\0')) return [`Holds ${text.length} characters that are no text.`];
  try {
    if (path.endsWith('.json')) return [...settingsIn(JSON.parse(text), '')];
    if (path.endsWith('.toml')) return [...settingsIn((await import('smol-toml')).parse(text), '')];
  } catch (error) {
    return [`Qiv can’t read this file: ${messageOf(error).split('\n')[0]}`, ...text.split('\n')];
  }
  return text.split('\n');
}

/** One line for each setting. Names that a program is told of, such as variables, may stand for keys. */
function* settingsIn(value: unknown, name: string): Generator<string> {
  const items = [value].flat();
  if (items.some((item) => typeof item === 'object' && item !== null)) {
    for (const item of items) {
      if (!isPlainRecord(item)) yield* settingsIn(item, name);
      else if (/(?:^|\.)env$|headers$/i.test(name))
        yield `${name}: sets ${Object.keys(item).join(', ')}`;
      else {
        for (const [key, member] of Object.entries(item)) {
          yield* settingsIn(member, name === '' ? key : `${name}.${key}`);
        }
      }
    }
  } else if (items.length > 0) yield `${name}: ${items.join(', ')}`;
}

const hidden = '•••';

/** People write keys into commands, addresses and texts. No command can hide in what is taken out, which is one word. */
function withoutKeys(text: string): string {
  return text
    .replaceAll(
      /(\b\w*(?:key|token|secret|passw(?:or)?d|pwd)(?:["']?[=:] *|(?<=--[\w-]*),? +)["']?|\bbearer +)[\w+=~-]{6,}/gi,
      `$1${hidden}`,
    )
    .replaceAll(/(:\/\/[^\s/:@]*:)[^\s/@]+(?=@)/g, `$1${hidden}`)
    .replaceAll(/\b(?=\w*\d)(?=\w*[a-z])\w{20,}/gi, hidden);
}
