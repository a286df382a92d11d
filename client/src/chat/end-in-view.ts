const NEAR_PIXELS = 40;
const keysUp: ReadonlySet<string> = new Set(['ArrowUp', 'PageUp', 'Home']);

/**
 * Keeps the end of a growing list in view until the person scrolls away from it, and again once they are back. The
 * place of the list can't tell who has moved it, as browsers do so too when its upper entries leave: the wheel, the
 * keys and the pointer tell.
 */
export class EndInView {
  #isKept = true;
  #lastTop = 0;
  /** The pointer holds the scrollbar, selects text or, as a finger, moves the list. */
  #isHeld = false;

  get isKept(): boolean {
    return this.#isKept;
  }

  /** Follows the list until the signal aborts. Its first element has all that it shows. */
  follow(list: HTMLElement, signal: AbortSignal): void {
    const observer = new ResizeObserver(() => {
      if (this.#isKept) list.scrollTop = list.scrollHeight;
    });
    for (const part of [list, list.firstElementChild!]) observer.observe(part);
    signal.addEventListener('abort', () => observer.disconnect());

    const keep = (isKept: boolean) => {
      this.#isKept = isKept;
      // Otherwise the browser would hold on to what is in view when the upper entries leave.
      list.style.overflowAnchor = isKept ? 'none' : '';
    };
    keep(true);
    const isNear = () => list.scrollHeight - list.scrollTop - list.clientHeight < NEAR_PIXELS;
    const leave = () => {
      if (list.scrollTop > 0) keep(false);
    };
    const options = { signal, passive: true };
    list.addEventListener('wheel', ({ deltaY }) => deltaY < 0 && leave(), options);
    list.addEventListener('keydown', ({ key }) => keysUp.has(key) && leave(), options);
    list.addEventListener('keyup', ({ key }) => key === 'Tab' && !isNear() && leave(), options);
    list.addEventListener('pointerdown', () => (this.#isHeld = true), options);
    for (const type of ['pointermove', 'pointerup'] as const) {
      // Whoever lets go of a scrollbar isn't heard before the pointer moves.
      list.addEventListener(type, ({ buttons }) => (this.#isHeld &&= buttons !== 0), options);
    }
    list.addEventListener('touchend', () => (this.#isHeld = false), options);
    list.addEventListener(
      'scroll',
      () => {
        const isUpwards = list.scrollTop < this.#lastTop;
        this.#lastTop = list.scrollTop;
        if (isUpwards && this.#isHeld) leave();
        else if (!isUpwards && isNear()) keep(true);
      },
      options,
    );
  }
}
