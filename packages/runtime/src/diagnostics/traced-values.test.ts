/*
 * Pins down which values may get a recording wrapper and how raw values replace wrappers. The
 * cases with toBe matter most: a value without a wrapper has to come back as the same object, not
 * as an equal copy.
 */
import { expect, test } from 'vitest';
import { isWrappableValue, unwrapValue } from './traced-values.ts';

test('objects and functions can be wrapped, but nothing that is read without its methods', () => {
  class Solid {
    volume = 1;
  }
  const wrappable = [{}, new Solid(), () => 1, Solid, new Map(), new SharedArrayBuffer(1)];
  const others = [
    null,
    undefined,
    1,
    'a',
    Promise.resolve(),
    [],
    new Uint8Array(1),
    new DataView(new ArrayBuffer(1)),
    new ArrayBuffer(1),
    new Date(),
    /a/,
    new Blob(),
  ];
  // Filtering for the wrong answers makes a failure show the values themselves.
  expect(wrappable.filter((value) => !isWrappableValue(value))).toEqual([]);
  expect(others.filter(isWrappableValue)).toEqual([]);
});

test('wrapped values are given back, also inside lists and records', () => {
  const raw = { volume: 1 };
  const proxy = new Proxy(raw, {});
  const wrappers = new WeakMap([[proxy, raw]]);
  const unwrapped = unwrapValue([1, { solids: [proxy], size: Number.NaN }], wrappers) as any;
  expect(unwrapped[1].solids[0]).toBe(raw);

  const plain = [1, Number.NaN, { a: [{}] }, new Map([[1, proxy]])];
  // NaN isn't equal to itself under ===, so this also shows that it forces no copy. The proxy in
  // the Map stays, as maps aren't searched.
  expect(unwrapValue(plain, wrappers)).toBe(plain);
});

test('records that refer to themselves end', () => {
  const raw = {};
  const proxy = new Proxy(raw, {});
  const wrappers = new WeakMap([[proxy, raw]]);
  const record: Record<string, unknown> = { list: [] };
  record['self'] = record;
  expect(unwrapValue(record, wrappers)).toBe(record);
  record['solid'] = proxy;
  // Only the changed member forces a copy; 'self' in that copy still points to the record that was
  // passed in.
  expect((unwrapValue(record, wrappers) as typeof record)['solid']).toBe(raw);
});
