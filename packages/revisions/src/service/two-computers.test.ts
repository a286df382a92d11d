import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { openTwoComputers } from '../fixtures/two-computers.ts';

const megabyte = 1024 * 1024;

test('each version of a large file reaches the other computer', async () => {
  const { one, other } = await openTwoComputers({ 'plate.scad': 'cube(1);\n' });
  for (const letter of 'abc') {
    const bytes = Buffer.alloc(5 * megabyte, letter);
    writeFileSync(join(one.folder, 'part.step'), bytes);
    await one.isBackedUp();
    other.look();
    await eventually(() =>
      expect(readFileSync(join(other.folder, 'part.step')).equals(bytes)).toBe(true),
    );
  }
  expect(other.git('status', '--porcelain')).toBe('');
});
