import { useState } from 'preact/hooks';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { showConfirmation, showNotice } from '../notice/state.ts';
import { importChosen } from '../project/import-files.ts';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';

/** Copies something into the project's folder. */
export function ImportMenu({ project }: { readonly project: Project }) {
  const [isBusy, setBusy] = useState(false);
  const copy = async (kind: 'file' | 'directory') => {
    setBusy(true);
    try {
      const name = await importChosen(project, kind, (copied, total) =>
        showNotice(`Copied ${copied} of ${total} files …`),
      );
      if (name !== undefined) showConfirmation(`“${name}” is part of the project now.`);
    } catch (error) {
      showNotice(`The import stopped. ${reasonOf(error)}`);
    }
    setBusy(false);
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
