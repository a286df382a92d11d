/*
 * Checks the order in which wrapped middleware runs and what each layer is given, by noting calls
 * in one list, and how a middleware's state takes updates.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { MiddlewareImplementation } from '../contracts/middleware.ts';
import type { KernelRuntime } from '../contracts/kernel-runtime.ts';
import { createKernelSuccess } from '../contracts/results.ts';
import { recordServices } from '../host/fixtures/recorded-services.ts';
import { wrapWithMiddleware } from './chain.ts';
import { createMiddlewareState } from './middleware-runtime.ts';

test('the first middleware is the outermost, and each has its own runtime', async () => {
  const { logger } = recordServices();
  const calls: unknown[] = [];
  const noting = (id: string): MiddlewareImplementation => ({
    name: id.toUpperCase(),
    version: '1',
    async wrapExport(input, handler, runtime) {
      runtime.state.update({ id });
      calls.push([id, runtime.options, runtime.state.value, runtime.dependencyHash]);
      // Each layer adds its own flag, so the innermost handler shows which ones the input went
      // through.
      const result = await handler({ ...input, options: { ...input.options, [id]: true } });
      calls.push(`${id} ends`);
      return result;
    },
  });
  const chain = {
    middleware: [
      { id: 'a', middleware: noting('a'), options: { angle: 1 }, enabled: true },
      { id: 'silent', middleware: { name: 'Silent', version: '1' }, options: {}, enabled: true },
      { id: 'b', middleware: noting('b'), options: {}, enabled: true },
    ],
    runtime: {} as KernelRuntime,
    dependencies: [],
    dependencyHash: 'hash',
    // The silent middleware has no wrapExport, so no logger is asked for on its behalf.
    getMiddlewareLogger: (id: string, name: string) => {
      calls.push(`logger of ${id} ${name}`);
      return logger;
    },
  };
  const exportFiles = wrapWithMiddleware(
    'wrapExport',
    async ({ options }) => {
      calls.push(options);
      return createKernelSuccess([]);
    },
    chain,
  );
  await exportFiles({ exportId: 'glb', handle: 0, options: {} });
  // Going in, a runs before b; coming out, b ends first. The logger of b is made only when a calls
  // on, and the second state holds just b's id.
  expect(calls).toEqual([
    'logger of a A',
    ['a', { angle: 1 }, { id: 'a' }, 'hash'],
    'logger of b B',
    ['b', {}, { id: 'b' }, 'hash'],
    { a: true, b: true },
    'b ends',
    'a ends',
  ]);
});

test('updates of a state merge records, replace lists, and are refused as a whole', () => {
  const schema = z.object({ items: z.array(z.number()), nested: z.record(z.string(), z.number()) });
  const state = createMiddlewareState(schema);
  state.update({ items: [1, 2], nested: { a: 1 } });
  state.update({ items: [3], nested: { b: 2 } });
  // The nested part alone would pass; the wrong items refuse the update together with it.
  expect(() => state.update({ items: 'none', nested: {} })).toThrow();
  // The list with 3 replaces the one with 1 and 2, while a and b stand side by side in the record.
  expect(state.value).toEqual({ items: [3], nested: { a: 1, b: 2 } });
});
