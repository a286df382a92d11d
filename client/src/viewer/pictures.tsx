/*
 * Shows a button for each picture that the model offers, presses the one on display and hands a
 * click to the viewer's state. With fewer than two pictures the group is still rendered, but
 * hidden.
 */
import { isSamePicture } from '../model/offers.ts';
import type { ViewerState } from './state.ts';

/** Offers the pictures of a model to choose from, if it has several. */
export function Pictures({ state }: { readonly state: ViewerState }) {
  const { pictures = [] } = state.model.value?.offers.value ?? {};
  const shown = state.look.value?.shown.value;
  return (
    <div class="pictures" role="group" aria-label="Pictures" hidden={pictures.length < 2}>
      {pictures.map((picture) => (
        <button
          key={`${picture.view} ${picture.instance}`}
          type="button"
          aria-pressed={isSamePicture(picture, shown?.picture)}
          onClick={() => state.choose(picture)}
        >
          {picture.title}
        </button>
      ))}
    </div>
  );
}
