/*
 * Compares values with their exact canonical text, then checks that values without one are
 * refused.
 */
import { expect, test } from 'vitest';
import { canonicalJson } from './canonical-json.ts';

test.for<[value: unknown, text: string]>([
  [{ b: 1, a: [true, null, 'ü"'] }, '{"a":[true,null,"ü\\""],"b":1}'],
  [{ 9: 'a', 10: 'b' }, '{"10":"b","9":"a"}'], // as texts, not as numbers
  [JSON.parse('{"__proto__":{"x":1}}'), '{"__proto__":{"x":1}}'],
  [{ a: undefined, b: [undefined, Number.NaN] }, '{"b":[null,null]}'],
  [[0, -0, 1e21, 0.1], '[0,-0,1e+21,0.1]'],
])('%j becomes one text', ([value, text]) => {
  expect(canonicalJson(value)).toBe(text);
});

test('refuses what has no JSON text', () => {
  // No cycle is looked for as such: the walk goes down through `self` until it passes the depth
  // limit, which throws a `TypeError` too.
  const cyclic: { self?: unknown } = {};
  cyclic.self = cyclic;
  for (const value of [{ a: 1n }, [() => 1], cyclic]) {
    expect(() => canonicalJson(value)).toThrow(TypeError);
  }
});
