import { splitFileName } from '../file-name.ts';

/** What people call something, as a part of a file's name: "Lid, left" gives "lid-left". */
export function nameForFile(title: string): string | undefined {
  return title
    .toLowerCase()
    .match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}]*/gu) // marks are the vowels of Hindi and Thai
    ?.join('-')
    .slice(0, 60);
}

/** The same for values: "-0.2" and "-0,2" give "minus-0,2", since a point would begin the file's ending. */
export function nameOfValue(value: string): string {
  return value
    .replace(/(^|\s)-(?=\d)/, '$1minus ')
    .split(/\.(?=\d)|(?<=\d),(?=\d)/)
    .map((part) => nameForFile(part))
    .join(',');
}

/** What a file that is made from a model is called, without its ending: "arm-left" for the values "left". */
export function nameWithValues(modelPath: string, group: string): string {
  const [stem] = splitFileName(modelPath);
  const values = group !== 'default' && nameOfValue(group); // nobody has given those a name
  return values ? `${stem}-${values}` : stem;
}
