const CLICK_PIXELS = 4; // a hand moves by 1 to 3 during a click; who goes further turns the model

/** A place in a canvas, in its pixels. */
export type CanvasPlace = Pick<MouseEvent, 'offsetX' | 'offsetY'>;

/** Tells where the button went down for each click: that is what the person saw there, and meant. */
export function watchClicks(
  canvas: HTMLCanvasElement,
  onClick: (place: CanvasPlace, event: MouseEvent) => void,
  signal: AbortSignal,
): void {
  let pressed: (CanvasPlace & Pick<MouseEvent, 'x' | 'y'>) | undefined;
  canvas.addEventListener(
    'pointerdown',
    ({ x, y, offsetX, offsetY }) => (pressed = { x, y, offsetX, offsetY }),
    { signal },
  );
  canvas.addEventListener(
    'pointermove',
    (event) => {
      if (pressed && !isNear(event, pressed)) pressed = undefined;
    },
    { signal },
  );
  canvas.addEventListener(
    'click',
    (event) => {
      if (pressed && isNear(event, pressed)) onClick(pressed, event);
    },
    { signal },
  );
}

/**
 * Keeps the first pixels of a drag from controls that listen at the document, so that a click doesn't turn the model. They
 * get them all at once when the pointer goes further. Only the left button clicks: the others may move the view finely, and
 * fingers come in twos.
 */
export function holdDuringClicks(canvas: HTMLCanvasElement): void {
  let pressed: PointerEvent | undefined;
  canvas.addEventListener('pointerdown', (event) => {
    pressed = event.button === 0 && event.pointerType !== 'touch' ? event : undefined;
  });
  canvas.addEventListener('pointermove', (event) => {
    if (pressed && isNear(event, pressed)) event.stopPropagation();
    else pressed = undefined;
  });
  for (const end of ['pointerup', 'pointercancel'] as const) {
    canvas.addEventListener(end, () => (pressed = undefined));
  }
}

type Place = Pick<MouseEvent, 'x' | 'y'>;

function isNear(one: Place, other: Place): boolean {
  return Math.hypot(one.x - other.x, one.y - other.y) <= CLICK_PIXELS;
}
