import { render } from 'preact';
import { followPreparations } from './model/kernel-preparations.ts';
import { showNotice } from './notice/state.ts';
import { importOpenedFiles } from './project/import-files.ts';
import { currentPlace, goTo, keepPlace, lastPlace, type Place } from './project/place.ts';
import { Project } from './project/project.ts';
import { reasonOf } from './reason-of.ts';
import { tellOfReports } from './reports/reports.tsx';
import { Scope } from './scope.ts';
import { followUpdates } from './updates/state.ts';
import { answerKeys } from './window/keys.ts';
import { followLinks } from './window/links.ts';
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
followPreparations();
followUpdates();
answerKeys();
currentPlace.value = place;
render(<Window />, document.body);
void tellOfReports();

/** Gives the place with the first of the files that the person opened with the application. */
async function importInto(place: Place): Promise<Place> {
  history.replaceState(null, '', '/');
  const scope = new Scope();
  try {
    const project = new Project(place.root, scope);
    const [file] = await importOpenedFiles(project);
    if (!file) return place;
    if (file.original) tellOfCopy(file.original, project.name);
    return { ...place, entry: file.path };
  } catch (error) {
    showNotice(`The file wasn’t imported. ${reasonOf(error)}`);
    return place;
  } finally {
    scope.close();
  }
}

/** Whoever opens a file by itself may not expect a copy, which lacks the files that it was made with. */
function tellOfCopy({ grant, name }: { grant: string; name: string }, project: string): void {
  showNotice(
    `“${name}” was copied into the project “${project}”. Edits of the original don’t change the copy.`,
    {
      title: 'Open its own folder …',
      async run() {
        const root = await qivPage.chooseFolder({ id: 'project', besideImport: grant });
        if (root !== undefined) await goTo({ root, entry: name });
      },
    },
  );
}
