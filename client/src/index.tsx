/*
 * Starts the page: it hooks up the listeners, settles which project to open and renders the
 * window. The listeners come before the first await, so that none of them waits for the stored
 * places. The last place then passes through safe mode, /home and /import, each of which may
 * replace it, before currentPlace takes it.
 */
import './missing-features.ts';
import { render } from 'preact';
import { followAccount } from './account/state.ts';
import { openMachines } from './machines/page-machines.tsx';
import { firstPicture } from './model/first-picture.ts';
import { followPreparations } from './model/kernel-preparations.ts';
import { showNotice } from './notice/state.ts';
import { placeOfOpenedFiles } from './project/opened-files.ts';
import { currentPlace, keepPlace, lastPlace, readPlaces } from './project/place.ts';
import { tellOfReports } from './reports/reports.tsx';
import { endSplash } from './splash.ts';
import { followUpdates } from './updates/state.ts';
import { answerDrops } from './window/drops.ts';
import { answerKeys } from './window/keys.ts';
import { keepFocusNear } from './window/lost-focus.ts';
import { followLinks, openFirstLink } from './window/links.ts';
import { letFingersShrinkPage } from './window/magnified.ts';
import { Window } from './window/window.tsx';

const { homeRoot, safeMode } = qivPage.bootstrap;

// What the main process tells before somebody listens is lost, so these don't wait.
followLinks();
followPreparations();
followUpdates();
void followAccount();
answerKeys();
answerDrops();
keepFocusNear();
letFingersShrinkPage();

await readPlaces();
let place = lastPlace();
if (safeMode) {
  place = undefined;
  showNotice('Qiv runs in safe mode, without the project that was open last.');
}
if (location.pathname === '/home' && place) {
  keepPlace({ root: place.root }); // the model may be what the page died of
  place = undefined;
}
// The address goes back to / before the files are placed, so a reload afterwards skips this
// branch. Without a last project, the home root takes its part.
if (location.pathname === '/import') {
  history.replaceState(null, '', '/');
  place = await placeOfOpenedFiles(place ?? { root: homeRoot });
}
openFirstLink();
currentPlace.value = place;
// Without a place, the splash ends before the first render instead of at the first picture.
if (!place) endSplash();
render(<Window />, document.body);
void tellOfReports();
void firstPicture().then(endSplash); // there may be no model to take its place
void firstPicture().then(openMachines);
void firstPicture().then(qivPage.noteFirstPicture);
