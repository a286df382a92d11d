import type { Splash } from '../contract.ts';

const SPLASH = 'qiv.splash'; // in sessionStorage, for the document that follows the blank one

/** Runs in a blank page. */
export function showSplash(splash: Splash): void {
  document.documentElement.style.background = splash.ground;
  drawSplash(splash);
  sessionStorage.setItem(SPLASH, JSON.stringify(splash));
}

/** Shows what the blank page before this document has shown, until the page removes it. */
export function continueSplash(): void {
  const splash = sessionStorage.getItem(SPLASH);
  if (splash === null) return;
  sessionStorage.removeItem(SPLASH);
  drawSplash(JSON.parse(splash) as Splash);
}

function drawSplash({ image, place, window, isDark }: Splash): void {
  const picture = document.createElement('picture');
  const source = document.createElement('source');
  const shown = document.createElement('img');
  picture.id = 'splash';
  source.srcset = image;
  // In a window of another size it would jump when the page takes its place.
  const size = `(width: ${window.width}px) and (height: ${window.height}px)`;
  source.media = `${size} and (prefers-color-scheme: ${isDark ? 'dark' : 'light'})`;
  shown.alt = '';
  shown.decoding = 'sync'; // the first frame has it
  const { x, y, width, height } = place;
  shown.style.cssText = `position: fixed; z-index: 1; left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px; pointer-events: none`;
  picture.append(source, shown);
  document.documentElement.append(picture);
}
