import { showNotice } from '../notice/state.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import { reasonOf } from '../reason-of.ts';
import type { TextFile } from './text-file.ts';

/** Has the person's text and what another program has saved wait for a decision. The file stays as it was saved. */
export async function keepBothTexts(file: TextFile, history: ProjectHistory): Promise<void> {
  const { path, baseText: base, text: mine } = file;
  try {
    const kept = await history.ask({ type: 'recordEditorConflict', path, base, mine });
    if (kept.status === 'unchanged') {
      await file.keepMine();
      return;
    }
    if (file.text !== mine) {
      // The person has typed on meanwhile, and that is kept nowhere else.
      showNotice('You have typed on, so your text stays here. Choose again when you are done.');
      return;
    }
    file.takeTheirs();
    const { revisionId } = kept;
    const { files } = await history.ask({ type: 'readConflict', revisionId });
    showNotice(
      files.length > 0
        ? 'Both texts are kept. You find them under “Decisions”.'
        : 'Your text is saved together with the other one, under the name that the file has now.',
    );
  } catch (error) {
    showNotice(`Your text isn’t kept yet. ${reasonOf(error)}`);
  }
}
