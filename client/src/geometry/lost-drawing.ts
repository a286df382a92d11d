import type { Scope } from '../scope.ts';

const RESTORE_MILLISECONDS = 3000; // mostly it takes some tenths of a second

/**
 * Calls back when the browser has ended the 3D drawing of a canvas and doesn't give it back: after a sleep or a restart
 * of the graphics driver, or because the page has too many of them. Such a canvas can't be drawn into any more.
 */
export function onDrawingLost(canvas: HTMLCanvasElement, scope: Scope, tell: () => void): void {
  const { signal } = scope;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = () => {
    clearTimeout(timer);
    timer = setTimeout(tell, RESTORE_MILLISECONDS);
  };
  canvas.addEventListener('webglcontextlost', wait, { signal });
  canvas.addEventListener('webglcontextrestored', () => clearTimeout(timer), { signal });
  scope.own(() => clearTimeout(timer));
}
