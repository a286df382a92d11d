/*
 * Checks that module loaders are queued and that process listeners and the listener limit are put
 * back afterwards. Both tests change the real process object, so a shared hook undoes the listener
 * and the limit after each one.
 */
import { afterEach, expect, test } from 'vitest';
import { withoutModuleFactoryProcessListeners } from './module-factory-listeners.ts';

const event = 'uncaughtException';
const own = () => undefined;
const limit = process.getMaxListeners();

afterEach(() => {
  process.removeListener(event, own);
  process.setMaxListeners(limit);
});

test('module loaders run one after the other, and leave no process listeners behind', async () => {
  process.on(event, own);
  const before = process.rawListeners(event);
  const isReady = Promise.withResolvers<void>();
  const steps: string[] = [];
  const first = withoutModuleFactoryProcessListeners(async () => {
    process.on(event, () => undefined);
    process.once(event, () => undefined);
    // Holds the first load open until the second has been requested; if the two overlapped,
    // "second" would come first in the steps.
    await isReady.promise;
    steps.push('first');
    throw new Error('The module is broken');
  });
  const second = withoutModuleFactoryProcessListeners(() => {
    steps.push('second');
    return process.rawListeners(event);
  });
  isReady.resolve();
  await expect(first).rejects.toThrow('broken');
  // The second load reads the listeners while it runs, so this shows that both additions of the
  // first were gone by then, although that one failed, and that the listener from before stayed.
  expect(await second).toEqual(before);
  expect(steps).toEqual(['first', 'second']);
});

test('there is room for the listeners of a module, unless there always is', async () => {
  process.on(event, own);
  const count = process.listenerCount(event);
  const limitWhileLoading = async (usual: number) => {
    process.setMaxListeners(usual);
    const raised = await withoutModuleFactoryProcessListeners(() => process.getMaxListeners());
    expect(process.getMaxListeners()).toBe(usual);
    return raised;
  };
  // A limit equal to the count leaves no room, so it goes up by one during the load. 100 is roomy
  // already and 0 means unlimited, so both stay.
  expect(await limitWhileLoading(count)).toBe(count + 1);
  expect(await limitWhileLoading(100)).toBe(100);
  expect(await limitWhileLoading(0)).toBe(0);
});
