/*
 * Exercises the sharing of one instance per group: joining, counting holders, disposing, refusing
 * another key and recovering from a failed creation. State sits on the group objects and in a
 * directory of the whole process, so each test uses group names of its own; a name that is still
 * held would get a second declaration refused.
 */
import { expect, test } from 'vitest';
import { realmDirectory, realmResources } from './realm-resources.ts';

const { hold } = realmResources;

test('holders share one instance until the last has let go', async () => {
  const group = { name: 'engine' };
  const log: string[] = [];
  const request = {
    group,
    key: 'single',
    create: async () => {
      log.push('create');
      return {};
    },
    dispose: () => log.push('dispose'),
  };
  const [first, second] = await Promise.all([hold(request), hold(request)]);
  expect(first.value).toBe(second.value);
  first.release();
  // The second call must not count. Two holders minus two would be 0 and dispose of the instance
  // while the other holder still uses it.
  first.release();
  expect((await hold(request)).value).toBe(first.value);
  expect(log).toEqual(['create']);
  expect(realmDirectory().holders.get('engine')).toBe(group);
});

test('the last release disposes of the instance and makes room for another variant', async () => {
  const group = { name: 'engine variants' };
  const disposed: unknown[] = [];
  const holdVariant = (key: string, create: () => unknown = () => key) =>
    hold({ group, key, create, dispose: (value) => disposed.push(value) });
  const single = await holdVariant('single');
  // The key differs from the one held, and the instance is already made, so waiting could not help
  // and the hold is refused.
  await expect(holdVariant('multi')).rejects.toMatchObject({
    message:
      'This realm already holds "single" for "engine variants" and cannot also hold "multi".',
    details: { reason: 'build', group: group.name, heldKey: 'single', requestedKey: 'multi' },
  });
  single.release();
  expect(disposed).toEqual(['single']);
  expect((await holdVariant('multi')).value).toBe('multi');
});

test('another variant waits for a creation that is still running, and follows its failure', async () => {
  const group = { name: 'failing engine' };
  const creation = Promise.withResolvers<string>();
  const failing = hold({ group, key: 'single', create: () => creation.promise });
  // This hold neither fails nor creates at once: it waits for the outcome of "single", and takes
  // the free place once that is rejected.
  const waiting = hold({ group, key: 'multi', create: () => 'made' });
  creation.reject(new Error('out of memory'));
  await expect(failing).rejects.toThrow('out of memory');
  const { value, release } = await waiting;
  expect(value).toBe('made');
  release();
  // The release above emptied the group, so the key that failed before can be created anew.
  expect((await hold({ group, key: 'single', create: () => 1 })).value).toBe(1);
});

test('two declarations of one name, or of another ABI, are refused', async () => {
  await hold({ group: { name: 'twice' }, key: 'a', create: () => 1 });
  // The group object is a new one with the same name. Identity decides, so even an equal key
  // doesn't let it join.
  await expect(hold({ group: { name: 'twice' }, key: 'a', create: () => 1 })).rejects.toMatchObject(
    { reason: 'declaration', details: { group: 'twice' } },
  );

  const foreign = { name: 'foreign' };
  // Plants the state that another copy of the runtime would have left on the group. The hold fails
  // on its ABI before anything is created.
  Object.defineProperty(foreign, Symbol.for('@zorlen/runtime/realm-group'), { value: { abi: 4 } });
  await expect(hold({ group: foreign, key: 'a', create: () => 1 })).rejects.toThrow('ABI 4');
});
