import { render } from 'preact';
import { showNotice } from './notice/state.ts';
import { importOpenedFiles } from './project/import-files.ts';
import { Project } from './project/project.ts';
import { reasonOf } from './reason-of.ts';
import { Scope } from './scope.ts';
import { followLinks } from './window/links.ts';
import { currentPlace, keepPlace, lastPlace, type Place } from './window/place.ts';
import { Window } from './window/window.tsx';

const { homeRoot, safeMode } = qivPage.bootstrap;

let place = lastPlace();
if (safeMode) {
  place = undefined;
  showNotice('Qiv runs in safe mode, without the project that was open last.');
}
if (location.pathname === '/home' && place) {
  keepPlace({ root: place.root }); // the model may be what the page died of
  place = undefined;
}
if (location.pathname === '/import') place = await importInto(place ?? { root: homeRoot });
followLinks();
currentPlace.value = place;
render(<Window />, document.body);

/** Gives the place with the first of the files that the person opened with the application. */
async function importInto(place: Place): Promise<Place> {
  history.replaceState(null, '', '/');
  const scope = new Scope();
  try {
    const [entry] = await importOpenedFiles(new Project(place.root, scope));
    return entry === undefined ? place : { ...place, entry };
  } catch (error) {
    showNotice(`The file wasn’t imported. ${reasonOf(error)}`);
    return place;
  } finally {
    scope.close();
  }
}
