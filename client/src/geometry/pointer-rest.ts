const COSTLY_MILLISECONDS = 8; // half a frame
const REST_MILLISECONDS = 120;

/**
 * Looks at what is under the pointer once a frame while that is quick, and otherwise when the pointer comes to rest: to
 * look through a million triangles takes longer than a frame.
 */
export function watchPointer(
  canvas: HTMLCanvasElement,
  look: (event: PointerEvent) => void,
  signal: AbortSignal,
): void {
  let latest: PointerEvent | undefined;
  let cost = 0;
  let rest: ReturnType<typeof setTimeout> | undefined;
  const lookNow = () => {
    const event = latest;
    latest = undefined;
    if (!event || signal.aborted) return;
    const begun = performance.now();
    look(event);
    cost = performance.now() - begun;
  };
  canvas.addEventListener(
    'pointermove',
    (event) => {
      const isDue = latest !== undefined;
      latest = event;
      clearTimeout(rest);
      if (cost > COSTLY_MILLISECONDS) rest = setTimeout(lookNow, REST_MILLISECONDS);
      else if (!isDue) requestAnimationFrame(lookNow);
    },
    { signal },
  );
  signal.addEventListener('abort', () => clearTimeout(rest));
}
