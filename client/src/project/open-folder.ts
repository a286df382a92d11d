import { currentPlace, goTo, lastPlace, recentPlaces } from './place.ts';

/** Has the person choose a folder, and opens it with the model that they saw there last. */
export async function openFolder(): Promise<void> {
  const last = lastPlace() ?? recentPlaces()[0];
  // A folder that is made in the dialog is to lie beside the last project, not in it.
  const beside = last && { defaultPath: last.root.replace(/[^\\/]+$/, '') };
  const root = await qivPage.chooseFolder({ id: 'project', ...beside });
  if (root === undefined) return;
  const isOpen = currentPlace.value?.root === root; // then everything stays as it is
  const known = isOpen ? undefined : recentPlaces().find((place) => place.root === root);
  await goTo(known ?? { root });
}
