import { effect } from '@preact/signals';
import type { KeptSplash } from '@zorlen/page-channels';
import { isEqual } from '@zorlen/core';
import { lastPlace } from '../project/place.ts';
import type { Scope } from '../scope.ts';
import type { ViewerState } from '../viewer/state.ts';

const PAUSE_MILLISECONDS = 1000; // while a person types or moves the window, each picture is soon an old one
const REST_FACTOR = 20; // without a graphics card a large model is drawn for seconds, which nobody wants after each edit
const MAX_IMAGE_LENGTH = 1024 * 1024; // a larger one would hold up the start

/** Keeps what the next start will show in the main view, so that the window can begin with it. */
export function keepSplash(root: string, viewer: ViewerState, scope: Scope): void {
  let pause: ReturnType<typeof setTimeout> | undefined;
  /** For how many milliseconds the last picture has held up the page. */
  let held = 0;
  const stop = () => {
    clearTimeout(pause);
    pause = undefined;
  };
  const keepSoon = () => {
    stop();
    const own = setTimeout(
      async () => {
        const begun = performance.now();
        const taken = takeSplash(root, viewer);
        held = performance.now() - begun;
        const splash = await taken.catch(() => undefined);
        if (splash && own === pause) qivPage.keepSplash(splash);
      },
      Math.max(PAUSE_MILLISECONDS, held * REST_FACTOR),
    );
    pause = own;
  };
  /** The next start won't look like the picture that is kept. */
  const replace = () => {
    if (!viewer.model.peek()?.firstPicture.peek()) return; // the page is still coming to look like it
    qivPage.keepSplash();
    keepSoon();
  };
  const observer = new ResizeObserver(replace);
  const follow = (work: () => void) => scope.own(effect(work));
  follow(() => {
    observer.disconnect();
    if (viewer.view.value) observer.observe(viewer.view.value.canvas);
  });
  follow(() => {
    void viewer.options.settings.value;
    replace();
  });
  follow(() => {
    void viewer.solids.value; // large ones are drawn long after they were built
    if (viewer.model.value?.firstPicture.value) keepSoon();
  });
  scope.own(() => {
    stop();
    observer.disconnect();
  });
}

/** Gives nothing while the view doesn't look as it will at the next start. */
async function takeSplash(root: string, viewer: ViewerState): Promise<KeptSplash | undefined> {
  const view = viewer.view.peek();
  const built = viewer.model.peek()?.firstPicture.peek();
  if (!view || !built || !looksAsAtFirst(viewer)) return undefined;
  const { x, y, width, height } = view.canvas.getBoundingClientRect();
  if (width === 0) return undefined; // another tab is in front of it
  const ground = getComputedStyle(document.body).backgroundColor;
  const picture = {
    place: { x, y, width, height },
    window: { width: innerWidth, height: innerHeight },
    isDark: matchMedia('(prefers-color-scheme: dark)').matches,
    ground,
  };
  const canvas = view.takeFirstPicture(built.shown.content, ground);
  const image = canvas && (await toAddress(canvas));
  if (!image || image.length > MAX_IMAGE_LENGTH) return undefined;
  const { entry, files } = built.sources;
  // The person may have gone elsewhere meanwhile.
  return isEqual(lastPlace(), { root, entry })
    ? { root, files, picture: { image, ...picture } }
    : undefined;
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
