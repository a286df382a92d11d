/*
 * Lists the saved views of the open model as menu entries that restore or delete them, and offers
 * to save the present view. The list comes from the views signal, so it follows changes made
 * elsewhere.
 */
import { askForText } from '../dialog/ask.tsx';
import { MenuEntry } from '../menu/menu.tsx';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { SavedViews } from './saved-views.ts';
import type { ViewerState } from './state.ts';

interface SavedViewEntriesProps {
  readonly state: ViewerState;
  readonly views: SavedViews;
}

/** The saved views of the model, and saving another one. */
export function SavedViewEntries({ state, views }: SavedViewEntriesProps) {
  const path = state.model.value?.path;
  // Views belong to a model by its path. With no model open, the path is undefined and matches
  // just records without an entryPath.
  const own = views.all.value.filter(({ record }) => record.entryPath === path);
  const save = async () => {
    const title = await askForText({
      title: 'Save this view',
      // People call it after the variant that they see, and find another one there.
      hint: 'It keeps how the model is seen, and not the values in “Parameters”.',
      action: 'Save',
    });
    // No title means that nothing is saved; an empty one would pass this check.
    if (title === undefined) return;
    try {
      await views.save({ ...state.toRecord(title), title });
    } catch (error) {
      // A failed write ends here as a notice, so the unawaited call in the menu entry doesn't
      // reject for it.
      showNotice(`The view wasn’t saved. ${reasonOf(error)}`);
    }
  };
  return (
    <>
      {own.map(({ id, title, record }) => (
        <div key={id} class="row">
          <MenuEntry onChoose={() => state.restore(record)} beside="delete it">
            {title}
          </MenuEntry>
          <button
            type="button"
            role="menuitem"
            title="Delete this view"
            aria-label={`Delete the view “${title}”`}
            onClick={() => void views.delete(id)}
          >
            ×
          </button>
        </div>
      ))}
      <MenuEntry onChoose={() => void save()}>Save this view …</MenuEntry>
      <hr />
    </>
  );
}
