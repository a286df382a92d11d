import { expect, test, vi } from 'vitest';
import { openFolder } from './open-folder.ts';
import { currentPlace, readPlaces } from './place.ts';

test('a folder that was open before shows the model that was seen there last, and the next one is chosen beside it', async () => {
  const known = { root: '/models/rack', entry: 'files/rack.scad' };
  const chosen = ['/models/rack', '/new'];
  const chooseFolder = vi.fn(async () => chosen.shift());
  vi.stubGlobal('qivPage', {
    chooseFolder,
    controlPlaces: async () => ({ recent: [{ root: '/box' }, known] }),
    keepSplash: () => undefined,
  });
  vi.stubGlobal('document', { querySelector: () => null });
  await readPlaces();
  await openFolder();
  expect(currentPlace.value).toMatchObject(known);
  await openFolder();
  expect(currentPlace.value).toEqual({ root: '/new', isAskedFor: false });
  expect(chooseFolder).toHaveBeenLastCalledWith({ id: 'project', defaultPath: '/models/' });
});
