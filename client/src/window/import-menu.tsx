/*
 * Offers to copy a file or a folder into the project, and tells how it goes by notices. The copy
 * runs on if another project is shown meanwhile, so what is told at the end depends on which one
 * is shown then, not on which one was at the start.
 */
import { useState } from 'preact/hooks';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { showConfirmation, showEnd, showForNow } from '../notice/state.ts';
import { importChosen } from '../project/import-files.ts';
import type { Project } from '../project/project.ts';
import { shownProject } from '../project/shown-project.ts';
import { reasonOf } from '../reason-of.ts';

/** Copies something into the project's folder. */
export function ImportMenu({ project }: { readonly project: Project }) {
  const [isBusy, setBusy] = useState(false);
  const copy = async (kind: 'file' | 'directory') => {
    // Does nothing until the first progress is told, so that a failure before that can call it as
    // well.
    let endProgress = () => {};
    try {
      const choice = await qivPage.chooseImport(kind);
      // Whoever chooses nothing gets no notice, and the button was never switched off.
      if (!choice) return;
      // Not before: a click on the window hides the system's dialog behind it, and only this button brings another.
      setBusy(true);
      const name = await importChosen(project, kind, choice, (copied, total) => {
        endProgress = showForNow(`Copied ${copied} of ${total} files …`);
      }).finally(() => setBusy(false));
      // The progress has to go before the result is told, here as after a failure.
      endProgress();
      if (shownProject.value === project) showConfirmation(`“${name}” is part of the project now.`);
      else showEnd(`“${name}” is part of ${project.name} now.`); // nobody sees it come there
    } catch (error) {
      endProgress();
      const place = shownProject.value === project ? '' : ` into ${project.name}`;
      showEnd(`The import${place} stopped. ${reasonOf(error)}`);
    }
  };
  return (
    <Menu
      class="imports"
      label="Import …"
      buttonProps={{ title: 'Copy something into this folder', disabled: isBusy }}
    >
      <MenuEntry onChoose={() => void copy('file')}>A file</MenuEntry>
      <MenuEntry onChoose={() => void copy('directory')}>A folder</MenuEntry>
    </Menu>
  );
}
