import { isArchive } from '../file-name.ts';
import { showNotice } from '../notice/state.ts';
import { shownProject } from '../project/shown-project.ts';

/** The editor would write what is in a dropped file into the text, wherever the hand lets go. Only messages take files. */
export function answerDrops(): void {
  const answer = (event: DragEvent) => {
    const { dataTransfer: carried } = event;
    const isTaken = event.target instanceof Element && event.target.closest('.composer') !== null;
    if (!carried?.types.includes('Files') || isTaken) return;
    event.preventDefault();
    event.stopPropagation();
    const [file] = carried.files; // until it is let go, the browser doesn't tell
    if (event.type !== 'drop' || !file) return;
    const isFolder = carried.items[0]?.webkitGetAsEntry()?.isDirectory === true;
    showNotice(wayFor(file.name, isFolder));
  };
  for (const type of ['dragover', 'drop'] as const) addEventListener(type, answer, true);
}

function wayFor(name: string, isFolder: boolean): string {
  if (!isFolder && isArchive(name)) {
    return `Unpack “${name}” with your file manager, and open the folder that comes out of it by “Open …”.`;
  }
  if (shownProject.value) return `Bring “${name}” into the project by “Import …”.`;
  return isFolder
    ? `Open “${name}” by “Open …”.`
    : `Open the folder that “${name}” lies in by “Open …”.`;
}
