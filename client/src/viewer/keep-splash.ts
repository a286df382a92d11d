import { effect } from '@preact/signals';
import type { ModelView } from '../geometry/model-view.ts';
import { lastPlace } from '../project/place.ts';
import type { Scope } from '../scope.ts';
import type { ViewerState } from './state.ts';

const PAUSE_MILLISECONDS = 1000; // while a person types or moves the window, each picture is soon an old one
const MAX_IMAGE_LENGTH = 1024 * 1024; // a larger one would hold up the start

/** Keeps what the next start will show of the model, so that the window can begin with it. */
export function keepSplash(state: ViewerState, view: ModelView, scope: Scope): void {
  let pause: ReturnType<typeof setTimeout> | undefined;
  const keepSoon = () => {
    clearTimeout(pause);
    pause = setTimeout(() => {
      keep(state, view).catch(() => undefined); // the next start waits for its page
    }, PAUSE_MILLISECONDS);
  };
  const observer = new ResizeObserver(keepSoon);
  observer.observe(view.canvas);
  scope.own(
    effect(() => {
      void state.options.settings.value; // the next start draws with them too
      if (state.model.value?.firstPicture.value) keepSoon();
    }),
  );
  scope.own(() => {
    clearTimeout(pause);
    observer.disconnect();
  });
}

async function keep(state: ViewerState, view: ModelView): Promise<void> {
  const built = state.model.value?.firstPicture.value;
  const place = lastPlace();
  if (!built || built.sources.entry !== place?.entry) return; // it is seen beside another one
  if (built.shown !== state.look.value?.shown.value || !looksAsAtFirst(state)) return;
  const { x, y, width, height } = view.canvas.getBoundingClientRect();
  if (width === 0) return qivPage.keepSplash(); // another tab is in front of it
  const ground = getComputedStyle(document.body).backgroundColor;
  const picture = {
    place: { x, y, width, height },
    window: { width: innerWidth, height: innerHeight },
    isDark: matchMedia('(prefers-color-scheme: dark)').matches,
    ground,
  };
  const image = await toAddress(view.takeFirstPicture(ground));
  if (image.length > MAX_IMAGE_LENGTH) return;
  qivPage.keepSplash({
    root: place.root,
    files: built.sources.files,
    picture: { image, ...picture },
  });
}

/** Whether all that was chosen for this view will be chosen at the next start too. */
function looksAsAtFirst({ options, selected }: ViewerState): boolean {
  return (
    selected.value === undefined &&
    options.hidden.value.size === 0 &&
    options.cuts.value.length === 0 &&
    Object.keys(options.coordinates.value).length === 0 &&
    options.settings.value.upDirection === 'z'
  );
}

/** Gives a data URL. It is made beside the page's thread, unlike that of `toDataURL`. */
async function toAddress(canvas: OffscreenCanvas): Promise<string> {
  const blob = await canvas.convertToBlob({ type: 'image/webp', quality: 0.9 });
  const reader = new FileReader();
  const read = new Promise((resolve) => {
    reader.onloadend = resolve;
  });
  reader.readAsDataURL(blob);
  await read;
  return reader.result as string;
}
