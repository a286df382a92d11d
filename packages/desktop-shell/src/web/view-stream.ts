import type { ShellPort } from '../contract.ts';
import type { BrowserSession, Fields } from '../browser/browser-pipe.ts';
import type { HelperNotice } from './helper-protocol.ts';
import type { ViewInput, ViewModifiers, ViewNotice } from './view-protocol.ts';

export interface StreamHelp {
  /** What was copied last in this browser, which has a clipboard of its own. */
  readClipboard(): Promise<string>;
  choose(option: number): void;
}

const JPEG_QUALITY = 90;

/** Frames that are on their way to the screen. With one alone, the browser would stand still until it is drawn. */
const MAX_FRAMES_UNDRAWN = 2;

/** The time without a frame after which the page stands still. */
const REST_MILLISECONDS = 250;

/** Sends pictures of a page to whoever shows it, and what the person does there to the page. */
export class ViewStream {
  readonly #page: BrowserSession;
  readonly #help: StreamHelp;
  #port: ShellPort | undefined;
  #undrawn = 0;
  /** The latest frame, until there is room for it. */
  #held: Fields | undefined;
  /** Frames whose receipt the browser has not noted yet. */
  #unnoted = 0;
  #notedAt = 0;
  #mayLackFrame = false;
  #rest: NodeJS.Timeout | undefined;
  /** Moves and turns of the wheel come faster than pages answer; those of one kind join while one is under way. */
  readonly #busy = new Map<string, Fields | undefined>();
  /** Ends once the page has taken all that the person did. */
  #taken: Promise<unknown> = Promise.resolve();

  constructor(page: BrowserSession, help: StreamHelp) {
    this.#page = page;
    this.#help = help;
    page.on('Page.screencastFrame', (frame) => this.#takeFrame(frame));
  }

  /** Sends the frames to this port from here on. */
  show(port: ShellPort): void {
    this.#port?.close();
    this.#port = port;
    this.#undrawn = 0;
    this.#sendHeld();
    port.on('message', ({ data }) => this.#receive(data as ViewInput));
    port.once('close', () => {
      if (this.#port === port) this.close();
    });
    port.start();
    void this.#startFrames(port);
  }

  close(): void {
    this.#port?.close();
    this.#port = undefined;
    clearTimeout(this.#rest);
    this.#page.send('Page.stopScreencast').catch(() => {}); // the page is gone
  }

  tell(notice: HelperNotice | ViewNotice): void {
    this.#port?.postMessage(notice);
  }

  async #startFrames(port: ShellPort): Promise<void> {
    // A page that has just opened is not drawn yet, and refuses.
    for (let tries = 0; tries < 100 && this.#port === port; tries += 1) {
      try {
        await this.#page.send('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY });
        return;
      } catch {
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    }
  }

  #takeFrame(frame: Fields): void {
    clearTimeout(this.#rest);
    // The browser drops frames while two are on their way, even the last before a page stands still.
    const drawnAt = frame['metadata'].timestamp * 1000;
    if (this.#unnoted > 0 || drawnAt < this.#notedAt) this.#mayLackFrame = true;
    this.#unnoted += 1;
    const former = this.#held;
    this.#held = frame;
    if (former) void this.#noteReceipt(former);
    this.#sendHeld();
  }

  #sendHeld(): void {
    const frame = this.#held;
    if (!frame || this.#undrawn >= MAX_FRAMES_UNDRAWN) return;
    this.#held = undefined;
    this.#undrawn += 1;
    this.tell({
      type: 'frame',
      jpeg: new Uint8Array(Buffer.from(frame['data'], 'base64')),
      width: frame['metadata'].deviceWidth,
    });
    void this.#noteReceipt(frame);
  }

  async #noteReceipt({ sessionId }: Fields): Promise<void> {
    await this.#page.send('Page.screencastFrameAck', { sessionId }).catch(() => {}); // it has stopped
    this.#unnoted -= 1;
    this.#notedAt = Date.now();
    if (this.#unnoted > 0 || !this.#mayLackFrame) return;
    clearTimeout(this.#rest);
    this.#rest = setTimeout(() => void this.#restartFrames(), REST_MILLISECONDS);
  }

  /** Starts the frames anew, so that they begin with one of what is there now. */
  async #restartFrames(): Promise<void> {
    this.#mayLackFrame = false;
    if (!this.#port) return;
    await this.#page.send('Page.stopScreencast').catch(() => {}); // the page is gone
    if (this.#port) await this.#startFrames(this.#port);
  }

  #receive(input: ViewInput): void {
    switch (input.type) {
      case 'drawn': {
        this.#undrawn = Math.max(0, this.#undrawn - 1);
        return this.#sendHeld();
      }
      case 'mouse':
        return this.#dispatchMouse(input);
      case 'wheel': {
        const { x, y, deltaX, deltaY } = input;
        const turn = { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers: modifiersOf(input) };
        return void this.#dispatchJoined('wheel', turn, (earlier) => ({
          ...turn,
          deltaX: earlier['deltaX'] + deltaX,
          deltaY: earlier['deltaY'] + deltaY,
        }));
      }
      case 'key':
        return void this.#send('Input.dispatchKeyEvent', keyEventOf(input));
      case 'text':
        return void this.#send('Input.insertText', { text: input.text });
      case 'compose': {
        const { text } = input;
        const end = text.length;
        return void this.#send('Input.imeSetComposition', {
          text,
          selectionStart: end,
          selectionEnd: end,
        });
      }
      case 'copy':
        return void this.#copy(input.cut ? 'cut' : 'copy');
      case 'choose':
        return this.#help.choose(input.option);
    }
  }

  #dispatchMouse(input: ViewInput & { type: 'mouse' }): void {
    const { event, x, y, button, buttons, clickCount } = input;
    const type = { down: 'mousePressed', up: 'mouseReleased', move: 'mouseMoved' }[event];
    const mouse = { type, x, y, button, buttons, clickCount, modifiers: modifiersOf(input) };
    // Text is selected only if moves have a button too.
    const held = (['left', 'right', 'middle'] as const).find((_, bit) => buttons & (1 << bit));
    const move = { ...mouse, button: held ?? 'none' };
    if (event === 'move') return void this.#dispatchJoined('move', move, () => move);
    const waiting = this.#busy.get('move');
    if (waiting) {
      this.#busy.set('move', undefined);
      void this.#send('Input.dispatchMouseEvent', waiting); // the button is pressed or released only there
    }
    void this.#send('Input.dispatchMouseEvent', mouse);
  }

  async #dispatchJoined(
    kind: string,
    event: Fields,
    join: (earlier: Fields) => Fields,
  ): Promise<void> {
    if (this.#busy.has(kind)) {
      const waiting = this.#busy.get(kind);
      this.#busy.set(kind, waiting ? join(waiting) : event);
      return;
    }
    for (let next: Fields | undefined = event; next; next = this.#busy.get(kind)) {
      this.#busy.set(kind, undefined);
      await this.#send('Input.dispatchMouseEvent', next);
    }
    this.#busy.delete(kind);
  }

  /** Has the page copy, which may put together by itself what is copied. */
  async #copy(command: 'copy' | 'cut'): Promise<void> {
    const [key, code, windowsVirtualKeyCode] =
      command === 'copy' ? ['c', 'KeyC', 67] : ['x', 'KeyX', 88];
    const press = { modifiers: CTRL, key, code, windowsVirtualKeyCode };
    const down = { type: 'rawKeyDown', ...press, commands: [command] };
    void this.#send('Input.dispatchKeyEvent', down);
    await this.#send('Input.dispatchKeyEvent', { type: 'keyUp', ...press });
    try {
      this.tell({ type: 'copied', text: await this.#help.readClipboard() });
    } catch {
      // The page is gone.
    }
  }

  /** Each waits for the one before it: keys would overtake a click while the browser looks for what lies there. */
  #send(method: string, params: Fields): Promise<unknown> {
    const send = () => this.#page.send(method, params);
    this.#taken = this.#taken.then(send).catch(() => {}); // the page is gone, or knows no such key
    return this.#taken;
  }
}

/** What the browser's own editing does on macOS, where the keys alone don't tell it. */
const editingCommands: Readonly<Record<string, string>> = { a: 'selectAll', z: 'undo' };

function keyEventOf(input: ViewInput & { type: 'key' }): Fields {
  const { event, key, code, keyCode, location, repeat, ctrlKey, metaKey } = input;
  const isCharacter = Array.from(key).length === 1 && !ctrlKey && !metaKey;
  const text = isCharacter ? key : key === 'Enter' ? '\r' : '';
  const command = metaKey ? editingCommands[key] : undefined;
  return {
    type: event === 'up' ? 'keyUp' : text === '' ? 'rawKeyDown' : 'keyDown',
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    location,
    autoRepeat: repeat,
    modifiers: modifiersOf(input),
    ...(event === 'down' && text !== '' && { text, unmodifiedText: text }),
    ...(event === 'down' && command && { commands: [command] }),
  };
}

const CTRL = 2;

/** Returns the held keys as the debugging protocol has them. */
function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: ViewModifiers): number {
  return (altKey ? 1 : 0) | (ctrlKey ? CTRL : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);
}
