import { signal } from '@preact/signals';
import { createSerialQueue, randomUuid } from '@zorlen/core';
import type { OpenList, ViewInput, ViewNotice } from '@zorlen/page-channels';
import { observePixels } from '../observe-pixels.ts';
import type { Scope } from '../scope.ts';
import type { BrowserState } from './state.ts';

/** Shows the pictures of a page that another browser draws, and tells it what the person does there. */
export class Screen {
  readonly cursor = signal('default');
  /** A drop-down list that the person has opened in the page. */
  readonly list = signal<OpenList | undefined>(undefined);
  readonly #state: BrowserState;
  readonly #tabId: string;
  readonly #canvas: HTMLCanvasElement;
  readonly #leaseId = randomUuid();
  readonly #inTurn = createSerialQueue();
  #port: MessagePort | undefined;
  #isPlacing = false;
  #isMoved = false;

  constructor(state: BrowserState, tabId: string, canvas: HTMLCanvasElement, scope: Scope) {
    this.#state = state;
    this.#tabId = tabId;
    this.#canvas = canvas;
    scope.own(state.browser.onView(this.#leaseId, (port) => this.#take(port)));
    scope.own(() => void state.run({ kind: 'detach', leaseId: this.#leaseId }));
    scope.own(observePixels(canvas.parentElement!, () => void this.#place()));
  }

  send(input: ViewInput): void {
    this.#port?.postMessage(input);
  }

  /** Tells the page its size, one at a time: a group of tabs that is resized has more sizes than a page can take. */
  async #place(): Promise<void> {
    this.#isMoved = true;
    if (this.#isPlacing) return;
    this.#isPlacing = true;
    while (this.#isMoved) {
      this.#isMoved = false;
      const { x, y, width, height } = this.#canvas.parentElement!.getBoundingClientRect();
      await this.#state.run({
        kind: 'viewport',
        tabId: this.#tabId,
        leaseId: this.#leaseId,
        visible: width > 0 && height > 0, // another tab of the group may hide it
        x: Math.max(0, x),
        y: Math.max(0, y),
        width,
        height,
      });
    }
    this.#isPlacing = false;
  }

  #take(port: MessagePort): void {
    this.#port = port;
    this.list.value = undefined;
    port.addEventListener('message', ({ data }) => this.#receive(data as ViewNotice));
    port.start();
  }

  #receive(notice: ViewNotice): void {
    switch (notice.type) {
      case 'frame':
        return void this.#inTurn(() => this.#draw(notice));
      case 'cursor':
        // The site chose it: an address in it would be loaded.
        this.cursor.value = /[a-z-]+$/.exec(notice.cursor)?.[0] ?? 'default';
        return;
      case 'list':
        this.list.value = notice.list;
        return;
      case 'copied':
        navigator.clipboard.writeText(notice.text).catch((error: unknown) => {
          this.#state.problem.value = `The text can’t be copied. ${String(error)}`;
        });
    }
  }

  async #draw({ jpeg, width }: ViewNotice & { type: 'frame' }): Promise<void> {
    const picture = await createImageBitmap(new Blob([jpeg], { type: 'image/jpeg' }));
    const canvas = this.#canvas;
    canvas.width = picture.width;
    canvas.height = picture.height;
    canvas.style.width = `${width}px`;
    canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(picture);
    requestAnimationFrame(() => this.send({ type: 'drawn' }));
  }
}
