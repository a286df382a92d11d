import { expect, test, vi } from 'vitest';
import { openFolder } from './open-folder.ts';
import { currentPlace, readPlaces } from './place.ts';

test('a folder that was open before shows the model that was seen there last', async () => {
  const known = { root: '/rack', entry: 'files/rack.scad' };
  const chosen = ['/rack', '/new'];
  vi.stubGlobal('qivPage', {
    chooseFolder: async () => chosen.shift(),
    controlPlaces: async () => ({ recent: [{ root: '/box' }, known] }),
    keepSplash: () => undefined,
  });
  await readPlaces();
  await openFolder();
  expect(currentPlace.value).toMatchObject(known);
  await openFolder();
  expect(currentPlace.value).toEqual({ root: '/new', isAskedFor: false });
});
