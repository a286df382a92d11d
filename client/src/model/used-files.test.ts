/*
 * Plays a project with one changing hash, and notes what UsedFiles tells its listener.
 */
import { expect, test } from 'vitest';
import { UsedFiles } from './used-files.ts';

test('a save is told with its content, and a file that comes back as it was only as such', async () => {
  const told: string[] = [];
  let read = async (): Promise<void> => undefined;
  let hash = 'one';
  const files = { hashFiles: async ([path = '']: readonly string[]) => ({ [path]: hash }) };
  const project = {
    files: Promise.resolve(files),
    follow(_path: string, onChange: () => Promise<void>) {
      read = onChange;
      return () => undefined;
    },
  };
  const used = new UsedFiles(project as never, {
    onSave: (path, saved) => told.push(`${path} ${saved}`),
    onReturn: () => told.push('back'),
  });
  used.follow(['lid.ts', '.qiv/parameters/lid.ts.json']);
  // The loop sets the very `hash` that `hashFiles` returns. The first “one” is only remembered,
  // “one” after “missing” tells “back”, and “two” is a save, as it differs from the “one”
  // remembered across both misses.
  for (hash of ['one', 'one', 'missing', 'one', 'one', 'missing', 'missing', 'two']) await read();
  expect(told).toEqual(['back', 'lid.ts two']);
});
