import { expect, test } from 'vitest';
import { addressOf, shortNameOf } from './words.ts';

test.each([
  ['file:///home/ada/my%20disk/plate.git', '/home/ada/my disk/plate.git', 'plate.git'],
  ['https://example.org/ada/plate.git', undefined, 'example.org'],
  ['https://github.com@example.org/plate.git', undefined, 'example.org'],
  ['git@example.org:ada/plate.git', undefined, 'example.org'],
  ['file://example.org/disk/plate.git', undefined, 'example.org'],
  ['file:///%zz', undefined, '%zz'],
  ['file://%/', undefined, '%'],
  ['', undefined, ''],
])('a project whose folder names %j is asked about', (url, address = url, name) => {
  expect(addressOf({ url })).toBe(address);
  expect(shortNameOf(url)).toBe(name);
});
