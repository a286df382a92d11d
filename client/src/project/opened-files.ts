import { fileNameOf } from '@zorlen/core';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import { Scope } from '../scope.ts';
import { importFiles, type ImportChoice } from './import-files.ts';
import { goTo, type Place, type ShownPlace } from './place.ts';
import { Project } from './project.ts';

/**
 * Returns the place with the first of the files that the person opened with the application. `last` is where they worked
 * before.
 */
export async function placeOfOpenedFiles(last: Place): Promise<ShownPlace> {
  try {
    const opened = await qivPage.takeOpenedFiles(last.root);
    if (!opened) return last;
    const { root, entry, files } = opened;
    if (entry !== undefined) return { root, entry, isAskedFor: true };
    const place = { root, entry: await importInto(root, files), isAskedFor: true };
    tellOfCopy(files, { project: nameOf(root), last });
    return place;
  } catch (error) {
    showNotice(`The file wasn’t imported. ${reasonOf(error)}`);
    return last;
  }
}

/** Whoever opens a file by itself may not expect a copy, which lacks the files that it was made with. */
function tellOfCopy(
  files: readonly ImportChoice[],
  { project, last }: { readonly project: string; readonly last: Place },
): void {
  const [{ grant, name }] = files as [ImportChoice];
  showNotice(
    `“${name}” was copied into the project “${project}”. Edits of the original don’t change the copy.`,
    {
      title: `Add to “${nameOf(last.root)}”`,
      async run() {
        try {
          const entry = await importInto(last.root, files);
          await goTo({ root: last.root, entry }, { isAskedFor: true });
        } catch (error) {
          showNotice(`“${name}” wasn’t added. ${reasonOf(error)}`);
        }
      },
    },
    {
      title: 'Open its own folder …',
      async run() {
        const root = await qivPage.chooseFolder({ id: 'project', besideImport: grant });
        if (root !== undefined) await goTo({ root, entry: name }, { isAskedFor: true });
      },
    },
  );
}

function nameOf(root: string): string {
  return fileNameOf(root.replaceAll('\\', '/'));
}

async function importInto(root: string, files: readonly ImportChoice[]): Promise<string> {
  const scope = new Scope();
  try {
    return await importFiles(new Project(root, scope), files);
  } finally {
    scope.close();
  }
}
