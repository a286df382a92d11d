/*
 * Closes a text's only editor and opens the same path again before the closing has finished, to
 * see that one and the same TextFile goes on following its file. The fake project collects the
 * readers given to `follow` in a set, so that the test can run them by hand.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { TextFiles } from './text-files.ts';

test('a text that is closed and opened again at once still follows its file', async () => {
  vi.stubGlobal('qivPage', { onQuiesce() {}, onLost() {}, holdWindow() {} });
  // This request fires no event and the locks refuse, so UnsavedTexts falls back to an empty map
  // of left texts.
  vi.stubGlobal('indexedDB', { open: () => new EventTarget() });
  vi.stubGlobal('navigator', { locks: { request: () => Promise.reject(new Error('none')) } });
  onTestFinished(() => void vi.unstubAllGlobals());
  let text = 'one';
  const readers = new Set<() => Promise<void>>();
  const files = {
    stat: async () => ({ size: text.length }),
    readFile: async () => new TextEncoder().encode(text),
  };
  const project = {
    root: '/project',
    files: Promise.resolve(files),
    follow(_path: string, read: () => Promise<void>) {
      readers.add(read);
      void read();
      return () => readers.delete(read);
    },
  };
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const texts = new TextFiles(project as unknown as Project, scope, () => {});

  const first = scope.open();
  const file = texts.open('notes.md', first);
  await eventually(() => expect(file.text).toBe('one'));
  first.close();
  const again = scope.open();
  // The count of editors goes from 0 back to 1 before the save in `#leave` has ended, so `#leave`
  // returns without closing the file.
  expect(texts.open('notes.md', again)).toBe(file);
  await file.save(); // whatever the first editor had to end has ended
  expect(texts.get('notes.md')).toBe(file);
  text = 'two';
  await Promise.all(Array.from(readers, (read) => read()));
  expect(file.text).toBe('two');

  again.close();
  await eventually(() => expect([texts.get('notes.md'), readers.size]).toEqual([undefined, 0]));
});
