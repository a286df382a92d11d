/*
 * Merges two parsed records once, then compares the result's text and a copy of the base.
 */
import { expect, test } from 'vitest';
import { layOver } from './index.ts';

test('lays records over each other, and replaces all else as a whole', () => {
  // In an object literal, `__proto__` would set the prototype; parsing makes it an own key.
  const base = JSON.parse('{"a":{"b":1,"c":[1,2]},"d":{"e":1},"__proto__":{"f":1}}');
  const over = JSON.parse('{"a":{"c":[3]},"d":null,"__proto__":{"g":2},"toString":{"h":3}}');
  const before = structuredClone(base);
  expect(JSON.stringify(layOver(base, over))).toBe(
    '{"a":{"b":1,"c":[3]},"d":null,"__proto__":{"f":1,"g":2},"toString":{"h":3}}',
  );
  expect(base).toEqual(before);
});
