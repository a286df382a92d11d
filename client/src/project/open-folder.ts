import { goTo } from './place.ts';

/** Has the person choose a folder, and opens it. */
export async function openFolder(): Promise<void> {
  const root = await qivPage.chooseFolder({ id: 'project' });
  if (root !== undefined) await goTo({ root });
}
