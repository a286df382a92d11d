/*
 * Checks that a written text is found again by a new instance through localStorage, is joined with
 * a changed draft, and stays with its own name.
 */
import { expect, test, vi } from 'vitest';
import { WrittenTexts } from './written-texts.ts';

test('what was written outlasts the window, and joins what changes in the branch meanwhile', () => {
  const kept = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  });
  const sizes = (arm: number, wall: number) => `arm = ${arm};\nwall = ${wall};\n`;
  new WrittenTexts('/project').write('conflict arm.scad', sizes(110, 6), sizes(100, 6));
  const texts = new WrittenTexts('/project');
  expect(texts.read('conflict arm.scad', sizes(110, 6))).toBe(sizes(100, 6));
  // The person changed arm from 110 to 100, and the branch changed wall from 6 to 8. Both changes
  // stay, and the person's arm wins over the branch's 120.
  expect(texts.read('conflict arm.scad', sizes(120, 8))).toBe(sizes(100, 8));
  expect(texts.read('next arm.scad', sizes(110, 6))).toBeUndefined();
});
