import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';

/** What the debugging protocol carries; each caller knows the fields of its command. */
// eslint-disable-next-line typescript/no-explicit-any
export type Fields = Record<string, any>;

interface Call extends PromiseWithResolvers<Fields> {
  method: string;
}

/** A page of the browser, or the browser itself, as this program drives it. Its events bear the protocol's names. */
export class BrowserSession extends EventEmitter<Record<string, [Fields]>> {
  readonly targetId: string;
  readonly #pipe: BrowserPipe;
  readonly #id: string | undefined;

  constructor(pipe: BrowserPipe, targetId = '', id?: string) {
    super();
    this.#pipe = pipe;
    this.targetId = targetId;
    this.#id = id;
  }

  send(method: string, params: Fields = {}): Promise<Fields> {
    return this.#pipe.send(method, params, this.#id);
  }
}

/** The browser's debugging protocol: JSON messages on two pipes, each with a NUL byte behind it. */
export class BrowserPipe {
  readonly browser = new BrowserSession(this);
  readonly #toBrowser: Writable;
  readonly #sessions = new Map<string, BrowserSession>();
  readonly #calls = new Map<number, Call>();
  #lastCall = 0;
  #hasEnded = false;
  #unread: Buffer[] = [];

  /** The child's stdio holds the pipes at 3 and 4, where the browser looks for them. */
  constructor(child: ChildProcess) {
    this.#toBrowser = child.stdio[3] as Writable;
    this.#toBrowser.on('error', () => {}); // the exit tells it
    (child.stdio[4] as Readable).on('data', (chunk: Buffer) => this.#read(chunk));
    child.once('exit', () => {
      this.#hasEnded = true;
      for (const { method, reject } of this.#calls.values()) reject(unanswered(method));
      this.#calls.clear();
    });
  }

  send(method: string, params: Fields, sessionId?: string): Promise<Fields> {
    if (this.#hasEnded) return Promise.reject(unanswered(method));
    const id = ++this.#lastCall;
    const call = { method, ...Promise.withResolvers<Fields>() };
    this.#calls.set(id, call);
    this.#toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return call.promise;
  }

  async attach(targetId: string): Promise<BrowserSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    const session = new BrowserSession(this, targetId, sessionId);
    this.#sessions.set(sessionId, session);
    return session;
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#unread.push(chunk.subarray(start, end));
      this.#receive(JSON.parse(Buffer.concat(this.#unread.splice(0)).toString()));
      start = end + 1;
    }
    this.#unread.push(chunk.subarray(start));
  }

  #receive({ id, result, error, method, params, sessionId }: Fields): void {
    if (id === undefined) {
      const session = sessionId ? this.#sessions.get(sessionId) : this.browser;
      session?.emit(method, params);
      return;
    }
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }
}

function unanswered(method: string): Error {
  return new Error(`The browser ended before it answered ${method}.`);
}
