/*
 * Starts the page: it decides which project to open from the last place, the safe mode and the
 * path of the address, and shows the welcome page if none is left. The steps run in order, as each
 * may change `place` before it is used at the end.
 */
import { byId } from './element.ts';
import { followLinks } from './links.ts';
import { showNotice } from './panels/notice.ts';
import { importOpenedFiles } from './project/import-files.ts';
import { openProject } from './project/open-project.ts';
import { goTo, keepPlace, lastPlace, type Place } from './project/place.ts';
import { Project } from './project/project.ts';
import { reasonOf } from './reason-of.ts';
import { showWelcome } from './welcome.ts';

const { homeRoot, safeMode } = qivPage.bootstrap;

byId('open-folder').addEventListener('click', async () => {
  const root = await qivPage.chooseFolder({ id: 'project' });
  if (root !== undefined) goTo({ root });
});

let place = lastPlace();
if (safeMode) {
  place = undefined;
  showNotice('Qiv runs in safe mode, without the project that was open last.');
}
if (location.pathname === '/home' && place) {
  // Keeps the project but drops the entry, so the next start doesn't open the same model.
  keepPlace({ root: place.root }); // the model may be what the page died of
  place = undefined;
}
if (location.pathname === '/import') place = await importInto(place ?? { root: homeRoot });
followLinks();
if (place) openProject(place);
else await showWelcome();

/** Gives the place with the first of the files that the person opened with the application. */
async function importInto(place: Place): Promise<Place> {
  // The path decides about importing, so it is reset before the work begins. A reload then doesn't
  // import again.
  history.replaceState(null, '', '/');
  try {
    const [entry] = await importOpenedFiles(new Project(place.root));
    // Of several files the first one is opened. If there is none, or the import fails, the place
    // stays as it was and the project opens all the same.
    return entry === undefined ? place : { ...place, entry };
  } catch (error) {
    showNotice(`The file wasn’t imported. ${reasonOf(error)}`);
    return place;
  }
}
