const NEAR_PIXELS = 40;
const MOST_MILLISECONDS_TO_MOVE = 300; // from the wheel to the first step of a list that scrolls smoothly
const keysUp: ReadonlySet<string> = new Set(['ArrowUp', 'PageUp', 'Home']);

/**
 * Keeps the end of a growing list in view until the person scrolls away from it, and again once they are back. The
 * place of the list can't tell who has moved it, as browsers do so too when its upper entries leave: the wheel, the
 * keys and the pointer tell.
 */
export class EndInView {
  #isKept = true;
  #lastTop = 0;
  /** Where the list was when its end was last in view. */
  #topOfEnd = 0;
  /** The pointer holds the scrollbar, selects text or, as a finger, moves the list. */
  #isHeld = false;
  #list: HTMLElement | undefined;

  get isKept(): boolean {
    return this.#isKept;
  }

  /** Brings the end into view, wherever the person was. */
  show(): void {
    if (!this.#list) return;
    this.#list.scrollTop = this.#list.scrollHeight;
    this.#keep(true);
  }

  /** Follows the list until the signal aborts. Its first element has all that it shows. */
  follow(list: HTMLElement, signal: AbortSignal): void {
    this.#list = list;
    const observer = new ResizeObserver(() => {
      if (this.#isKept) this.show();
    });
    for (const part of [list, list.firstElementChild!]) observer.observe(part);
    signal.addEventListener('abort', () => observer.disconnect());

    this.#keep(true);
    const pixelsBelow = () => list.scrollHeight - list.scrollTop - list.clientHeight;
    const isNear = () => pixelsBelow() < NEAR_PIXELS;
    const leave = () => {
      if (list.scrollTop > 0) this.#keep(false);
    };
    let pause: ReturnType<typeof setTimeout> | undefined;
    signal.addEventListener('abort', () => clearTimeout(pause));
    /** The wheel and keys may also move something within the list, such as a long piece of code. */
    const leaveIfMoved = () => {
      if (!this.#isKept) return;
      leave();
      clearTimeout(pause);
      pause = setTimeout(() => {
        // A list that has become shorter meanwhile was moved by the browser.
        if (list.scrollTop === this.#topOfEnd || pixelsBelow() < 1) this.show();
      }, MOST_MILLISECONDS_TO_MOVE);
    };
    const options = { signal, passive: true };
    list.addEventListener('wheel', ({ deltaY }) => deltaY < 0 && leaveIfMoved(), options);
    list.addEventListener('keydown', ({ key }) => keysUp.has(key) && leaveIfMoved(), options);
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
        else if (!isUpwards && isNear()) this.#keep(true);
      },
      options,
    );
  }

  #keep(isKept: boolean): void {
    this.#isKept = isKept;
    if (isKept) this.#topOfEnd = this.#list!.scrollTop;
    // Otherwise the browser would hold on to what is in view when the upper entries leave.
    this.#list!.style.overflowAnchor = isKept ? 'none' : '';
  }
}
