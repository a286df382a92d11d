import { describe, expect, test } from 'vitest';
import { isEqual, isJsonObject, isJsonValue, isWireJson } from './strict-json.ts';

function nested(levels: number): unknown {
  let value: unknown = 1;
  for (let level = 0; level < levels; level += 1) value = { in: value };
  return value;
}
function changed<T extends object>(value: T, change: (value: T) => void): T {
  change(value);
  return value;
}
const cyclic = changed<{ self?: unknown }>({}, (value) => (value.self = value));
const leaf = { a: 1 };
const { proxy: revokedProxy, revoke } = Proxy.revocable({}, {});
revoke();

describe('the strict JSON tests', () => {
  test.for<[name: string, value: unknown, json: boolean, object: boolean, wire: boolean]>([
    // where they differ
    ['a list', [1, 'a', null], true, false, true],
    ['a text', 'a', true, false, true],
    ['64 levels below the top', nested(64), true, true, true],
    ['66 levels', nested(66), true, true, false],
    ['100,000 levels', nested(100_000), true, true, false],
    // where they agree
    ['an empty record', {}, true, true, true],
    ['one record under two keys', { a: leaf, b: leaf }, true, true, true],
    ['an own key "__proto__"', JSON.parse('{"__proto__": 1}'), true, true, true],
    ['a record without prototype', Object.create(null), true, true, true],
    ['NaN', { a: Number.NaN }, false, false, false],
    ['an absent member', { a: undefined }, false, false, false],
    ['a big integer', { a: 1n }, false, false, false],
    ['a date', { a: new Date() }, false, false, false],
    ['a cycle', cyclic, false, false, false],
    ['a proxy that can only throw', revokedProxy, false, false, false],
    [
      'a getter',
      Object.defineProperty({}, 'a', { get: () => 1, enumerable: true }),
      false,
      false,
      false,
    ],
    ['a hidden member', Object.defineProperty({}, 'a', { value: 1 }), false, false, false],
    ['a symbol key', { [Symbol('a')]: 1 }, false, false, false],
    ['a hole', { a: Array.from({ length: 2 }).fill(1, 0, 1) }, false, false, false],
    ['a sparse list', { a: changed([1, 2], (list) => delete list[0]) }, false, false, false],
    [
      'a list with a name',
      { a: changed([1], (list) => Object.assign(list, { x: 1 })) },
      false,
      false,
      false,
    ],
    [
      'a sparse list with a name',
      { a: changed([1], (list) => Object.assign(list, { length: 2, x: 1 })) },
      false,
      false,
      false,
    ],
  ])('%s', ([, value, json, object, wire]) => {
    expect([isJsonValue(value), isJsonObject(value), isWireJson(value)]).toEqual([
      json,
      object,
      wire,
    ]);
  });
});

test('isEqual compares data, whatever the order of its keys', () => {
  expect(isEqual({ a: 1, b: [2, { c: null }] }, { b: [2, { c: null }], a: 1 })).toBe(true);
  for (const [first, second] of [
    [
      [1, 2],
      [2, 1],
    ],
    [null, undefined],
    [Number.NaN, Number.NaN],
    [[], {}],
    [{ a: 1 }, { a: 1, b: 2 }],
    [{ a: undefined }, { b: undefined }],
  ]) {
    expect(isEqual(first, second)).toBe(false);
  }
});
