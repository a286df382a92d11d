/*
 * Checks what validating a payload returns, and what the error tells when it fails: its code, the
 * paths of its issues and its message. The helper fixes the site and entry that the expected
 * messages name.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { validateWireFrame, WireValidationError } from './wire-validation.ts';

function check(validator: z.ZodType | undefined, payload: unknown): unknown {
  return validateWireFrame({ validator, site: 'client-call-result', entry: 'size', payload });
}

// The schema's output is returned, with "4" coerced and the unknown key stripped. Without a schema
// the very same object comes back.
test('a payload becomes what the schema makes of it', () => {
  const payload = { size: '4', extra: true };
  expect(check(z.object({ size: z.coerce.number() }), payload)).toEqual({ size: 4 });
  expect(check(undefined, payload)).toBe(payload);
});

/**
 * An empty record fails this schema with `count` issues, one for each missing key.
 */
const fields = (count: number) =>
  z.object(Object.fromEntries(Array.from({ length: count }, (_, index) => [index, z.string()])));

// Against an empty record the alternatives fail with 7, 2 and 2 issues, so 2 are told; with 9 and
// 9, five are.
test.each([
  ['the closest alternative', z.union([fields(7), fields(2), fields(2).strict()]), 2],
  ['at most five of its issues', z.union([fields(9), fields(9)]), 5],
])('a failing union tells %s', (_case, union, count) => {
  try {
    check(z.object({ part: union }), { part: {} });
    // Should the check pass, this throws into the same `catch`, where the code assertion fails.
    expect.unreachable();
  } catch (error) {
    const { issues, message, code } = error as WireValidationError;
    expect(code).toBe('WIRE_VALIDATION_FAILED');
    expect(issues.map(({ path }) => path)).toEqual(
      Array.from({ length: count }, (_, index) => ['part', String(index)]),
    );
    expect(message).toMatch(/^wire validation failed for client-call-result 'size': part\.0: /);
  }
});

test('the message names the root, and stands without issues', () => {
  expect(() => check(z.string(), 4)).toThrow("'size': <root>: ");
  expect(new WireValidationError('client-hello', 'hello', []).message).toBe(
    "wire validation failed for client-hello 'hello'",
  );
});
