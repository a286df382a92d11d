import { currentPlace, goTo, recentPlaces } from './place.ts';

/** Has the person choose a folder, and opens it with the model that they saw there last. */
export async function openFolder(): Promise<void> {
  const root = await qivPage.chooseFolder({ id: 'project' });
  if (root === undefined) return;
  const isOpen = currentPlace.value?.root === root; // then everything stays as it is
  const known = isOpen ? undefined : recentPlaces().find((place) => place.root === root);
  await goTo(known ?? { root });
}
