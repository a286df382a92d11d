/*
 * Runs one pane's terminal over a message port. Frames are checked as they arrive and then handled
 * one after another: the first open claims the window and project, waits until the project is
 * admitted, probes the shell and opens a session. The output is pumped beside that queue and held
 * back until the pane acknowledges what it got. A granted access request stops the session and
 * opens another on the same connection. Whatever ends the terminal goes through end, which runs
 * once and releases the session, the claim and the port.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { after, createSerialQueue, messageOf, waitAtMost, type Unsubscribe } from '@zorlen/core';
import type { MainMessagePort } from '@zorlen/rpc';
import type { ShellExit, TerminalSize } from '../contract.ts';
import type { ShellProbe, TerminalShell, TerminalTimes } from './concern.ts';
import {
  clientFrameSchema,
  type TerminalAccess,
  type TerminalClientFrame,
  type TerminalEnding,
  type TerminalHostFrame,
} from './frames.ts';
import type { OpenTerminalAnswer, TerminalSession } from './open-terminal.ts';
import { outputPieces } from './output-pieces.ts';
import { terminalRefusals, type TerminalRefusal } from '@zorlen/types';

export interface ConnectionOptions {
  readonly port: MainMessagePort;
  readonly projectRoot: string;
  readonly windowId: string;
  /** The live connections by window and project. */
  readonly claims: Map<string, TerminalConnection>;
  readonly isTrustedRoot: (root: string) => boolean;
  readonly onTrustedRootsChange: (handler: () => void) => Unsubscribe;
  /**
   * Undefined means that nothing is known of a shell, and the pane is refused with noSandbox.
   */
  readonly probe: () => Promise<ShellProbe | undefined>;
  /**
   * Called only if the pane's open frame asks for set-up and the probe says that provisioning is
   * required.
   */
  readonly provision: (() => Promise<ShellProbe>) | undefined;
  readonly account: string | undefined;
  readonly log: (event: string, detail?: unknown, level?: 'info' | 'warn') => void;
  readonly times: TerminalTimes;
}

/**
 * An empty record stands for an end without a stated reason: the pane is told "closed", and the
 * log says "disconnected".
 */
type Ending =
  | { readonly reason: TerminalEnding; readonly exit?: ShellExit }
  | { readonly refusal: TerminalRefusal }
  | Record<string, never>;

type OpenFrame = Extract<TerminalClientFrame, { readonly type: 'open' }>;

/**
 * The controller's signal went into the opening of the session and is aborted when the session is
 * stopped.
 */
interface RunningSession {
  readonly session: TerminalSession;
  readonly controller: AbortController;
  /** The processes before the first line: the shell and its sandbox. Later ones are programs of the person. */
  idle: ReadonlySet<number> | undefined;
}

const { invalidFrame, notAdmitted } = terminalRefusals;

/** So much output may be on its way to the pane. Beyond that, the program waits. */
const unacknowledgedBytes = 256 * 1024;

const sessionLimit: TerminalRefusal = {
  code: 'session-limit',
  message: 'This window already has a Terminal for this project.',
  recovery: 'Use the open Terminal, or close it first.',
};
const noSandbox: TerminalRefusal = {
  code: 'sandbox-unavailable',
  message: 'This computer cannot contain a shell in this Qiv build.',
  recovery: 'Use the typed Qiv tools; Qiv never starts an uncontained shell.',
};
/**
 * Unlike the other refusals here, this one is sent without ending the terminal.
 */
const requestExpired: TerminalRefusal = {
  code: 'request-expired',
  message: 'That access request expired.',
  recovery: 'Request access again from the pane.',
};

/** One pane's terminal, from its first frame to the end of its port. */
export class TerminalConnection {
  /**
   * Resolves after the last frame is posted and the port is closed.
   */
  readonly ended: Promise<void>;
  readonly #options: ConnectionOptions;
  readonly #key: string;
  readonly #inOrder = createSerialQueue();
  readonly #markEnded: () => void;
  #stopWaiting: () => void;
  #hasAsked = false;
  /**
   * Undefined before the first shell opens, while one replaces another, and after the end.
   */
  #running: RunningSession | undefined;
  /**
   * Lets the end abort an opening that is under way and wait for it.
   */
  #opening: { readonly controller: AbortController; readonly done: Promise<unknown> } | undefined;
  /** Counts the sessions that were stopped: a pump of an earlier one ends. */
  #generation = 0;
  /** Counts the sessions: frames that were meant for an earlier one are dropped. */
  #opens = 0;
  /**
   * Both counts are in bytes of the current session's output, with acknowledged never above sent.
   * They start at zero again for each session.
   */
  #sent = 0;
  #acknowledged = 0;
  /**
   * Resolved and replaced at every wake, so a waiter has to take the current one and check its
   * condition again afterwards.
   */
  #moved = Promise.withResolvers<void>();
  #size: TerminalSize = { columns: 80, rows: 24 };
  /**
   * There is one request at a time; a newer one replaces it, and the older id is then refused.
   */
  #request: { readonly id: string; readonly access: TerminalAccess; expires: number } | undefined;
  /**
   * Once set, it also tells the other methods to stop what they do.
   */
  #ending: Promise<void> | undefined;

  constructor(options: ConnectionOptions) {
    this.#options = options;
    const { port, projectRoot, windowId, times } = options;
    // JSON keeps the two parts apart whatever characters they hold, as in ["1","/projects/box"].
    this.#key = JSON.stringify([windowId, projectRoot]);
    const { promise, resolve } = Promise.withResolvers<void>();
    this.ended = promise;
    this.#markEnded = resolve;
    this.#stopWaiting = after(times.open, () => void this.end({}));
    port.on('message', ({ data }) => this.#take(data));
    port.on('close', () => void this.end({}));
    // The port starts after both handlers are attached, so that the first frame finds them.
    port.start();
  }

  /** Whether a program runs there, besides the shell itself. */
  async isBusy(): Promise<boolean> {
    const { session, idle } = this.#running ?? {};
    // Without an idle set no line was entered yet, so nothing can have been started from the
    // prompt.
    if (!session || !idle) return false;
    const processes = await session.processes?.();
    // With 1 and 2 idle, a process 3 makes the terminal busy. If the session can't list its
    // processes, it counts as busy too.
    return !processes?.isSubsetOf(idle);
  }

  /** Ends the terminal with all that runs in it. Later calls wait for the same end. */
  end(ending: Ending): Promise<void> {
    this.#ending ??= this.#end(ending);
    return this.#ending;
  }

  async #end(ending: Ending): Promise<void> {
    const { port, claims, log } = this.#options;
    this.#stopWaiting();
    this.#request = undefined;
    // The session goes first, because its exit may be part of the last frame.
    const exit = await this.#stopSession();
    this.#opening?.controller.abort();
    await this.#opening?.done.catch(() => undefined);
    // A connection refused for the session limit gets here as well and must not remove the claim
    // of the one that holds it.
    if (claims.get(this.#key) === this) claims.delete(this.#key);
    if ('refusal' in ending) this.#send({ type: 'refused', ...ending.refusal });
    else {
      // An exit given by the caller comes before the one found while stopping.
      const { reason = 'closed', exit: told = exit } = ending;
      this.#send({ type: 'exited', reason, ...told });
    }
    port.close();
    const reason = 'refusal' in ending ? ending.refusal.code : ending.reason;
    log('terminal.ended', { reason: reason ?? 'disconnected' });
    this.#markEnded();
  }

  #take(data: unknown): void {
    if (this.#ending) return;
    const { data: frame } = clientFrameSchema.safeParse(data);
    if (!frame) {
      this.#options.log('terminal.invalid-frame', undefined, 'warn');
      return void this.end({ refusal: invalidFrame });
    }
    // Closing passes the queue by, since a frame ahead of it may wait seconds for admission.
    if (frame.type === 'close') return void this.end({ reason: 'closed' });
    // Taken on arrival and not when the frame's turn comes, to tell which session the pane had in
    // view.
    const opens = this.#opens;
    void this.#inOrder(async () => {
      // The end may have begun while the frame waited its turn.
      if (this.#ending) return;
      try {
        await this.#handle(frame, opens);
      } catch (error) {
        this.#options.log('terminal.frame-failed', { message: messageOf(error) }, 'warn');
        void this.end({ reason: 'host-stopped' });
      }
    });
  }

  async #handle(
    frame: Exclude<TerminalClientFrame, { readonly type: 'close' }>,
    opens: number,
  ): Promise<void> {
    if (frame.type === 'open') return this.#start(frame);
    if (frame.type === 'decide-access') return this.#decideAccess(frame);
    // Kept even if no session takes it, so that a later shell opens at this size.
    if (frame.type === 'resize') this.#size = frame.size;
    const running = opens === this.#opens ? this.#running : undefined;
    if (!running) return; // it was meant for a terminal that is gone
    const { session } = running;
    switch (frame.type) {
      case 'input':
        // A program can start only once a line is entered, so the processes are listed just before
        // the first line break is written. Listed later, the set could contain the program itself.
        // If listing fails, the set is empty and whatever runs counts as busy.
        if (/[\r\n]/.test(frame.data)) {
          running.idle ??= (await session.processes?.().catch(() => undefined)) ?? new Set();
        }
        return session.write(new TextEncoder().encode(frame.data));
      case 'resize':
        return session.resize(frame.size);
      case 'ack':
        // An ack may repeat the last offset, but not go back or pass what was sent: with 600,000
        // bytes sent, 600,001 ends the terminal.
        if (frame.offset < this.#acknowledged || frame.offset > this.#sent) {
          return void this.end({ refusal: invalidFrame });
        }
        this.#acknowledged = frame.offset;
        return this.#wakePump();
      case 'request-access':
        return this.#askForAccess(frame.access);
    }
  }

  async #start({ size, setUp = false }: OpenFrame): Promise<void> {
    const { claims } = this.#options;
    // A connection opens once; a second open frame is an error even while the first is still
    // queued work or has succeeded.
    if (this.#hasAsked) return void this.end({ refusal: invalidFrame });
    this.#hasAsked = true;
    this.#stopWaiting();
    // Nothing is awaited between this check and the claim, so two connections can't both get
    // through.
    if (claims.has(this.#key)) return void this.end({ refusal: sessionLimit });
    claims.set(this.#key, this);
    this.#size = size;
    await this.#openShell({ allowsSetUp: setUp });
  }

  #askForAccess(access: TerminalAccess): void {
    const expires = Date.now() + this.#options.times.accessRequest;
    const requestId = randomUUID();
    this.#request = { id: requestId, access, expires };
    const expiresAt = new Date(expires).toISOString();
    this.#send({ type: 'access-requested', requestId, access, expiresAt });
  }

  async #decideAccess({
    requestId,
    decision,
  }: Extract<TerminalClientFrame, { readonly type: 'decide-access' }>): Promise<void> {
    const request = this.#request;
    // An unknown, used or late id is answered, but the running shell is left alone.
    if (request?.id !== requestId || Date.now() > request.expires) {
      return this.#send({ type: 'refused', ...requestExpired });
    }
    // Cleared before the decision is looked at, so each id counts once, whatever was decided.
    this.#request = undefined;
    if (decision !== 'grant' || !this.#running) return;
    // The former shell is gone before the next opens, so their outputs and offsets can't mix.
    const exit = await this.#stopSession();
    this.#send({ type: 'exited', reason: 'replaced', ...exit });
    await this.#openShell({ access: request.access });
  }

  async #openShell({
    access,
    allowsSetUp = false,
  }: {
    readonly access?: TerminalAccess;
    readonly allowsSetUp?: boolean;
  }): Promise<void> {
    const { projectRoot, probe, provision, times, log } = this.#options;
    // Admission and the later tries to open share this one deadline.
    let deadline = performance.now() + times.admission;
    if (!(await this.#isAdmitted(deadline))) return void this.end({ refusal: notAdmitted });

    let found = await probe();
    if (
      allowsSetUp &&
      provision &&
      found?.status === 'unavailable' &&
      found.code === 'provisioning-required'
    ) {
      log('terminal.setup');
      // If the set-up fails, the earlier answer stands, and the pane hears again that provisioning
      // is required.
      found = await provision().catch(() => found);
      // The set-up may outlast the first deadline, so the tries to open get their full time again.
      deadline = performance.now() + times.admission;
    }
    if (found?.status !== 'ready') {
      const { code, message, recovery } = found ?? noSandbox;
      return void this.end({ refusal: { code, message, recovery } });
    }
    // An end during the probe found no opening to abort, so it has to be noticed here.
    if (this.#ending) return;
    const controller = new AbortController();
    const opening = this.#openTerminal(found.shell, controller.signal, deadline, access);
    this.#opening = { controller, done: opening };
    const answer = await opening.finally(() => (this.#opening = undefined));
    if (answer.status === 'refused') {
      const { code, message, recovery } = answer;
      return void this.end({ refusal: { code, message, recovery } });
    }
    const { session } = answer;
    // The end ran without knowing this session, so it is disposed of here and never becomes the
    // running one.
    if (this.#ending) {
      controller.abort();
      return session[Symbol.asyncDispose]();
    }
    // A session that runs a program from the start gets an empty idle set, so it is busy without
    // any line entered.
    this.#running = { session, controller, idle: session.runsProgram ? new Set() : undefined };
    this.#opens += 1;
    this.#sent = 0;
    this.#acknowledged = 0;
    const projectLabel = basename(projectRoot);
    this.#send({
      type: 'opened',
      session: { id: session.id, projectLabel, access: structuredClone(session.access) },
    });
    log('terminal.opened', { isWidened: access !== undefined });
    // Not awaited: the pump waits for acks, and those come through the queue that this method
    // still occupies.
    void this.#pump(session, this.#generation);
  }

  async #openTerminal(
    shell: TerminalShell,
    signal: AbortSignal,
    deadline: number,
    access: TerminalAccess | undefined,
  ): Promise<OpenTerminalAnswer> {
    const { projectRoot, account, times } = this.#options;
    for (;;) {
      const answer = await shell.openTerminal({
        projectRoot,
        size: this.#size,
        signal,
        ...(access && { access }),
        ...(account !== undefined && { account }),
      });
      // The shell may hear of an opened project a little later than this connection.
      const isEarly = answer.status === 'refused' && answer.code === notAdmitted.code;
      // Only the refusal for a project not yet admitted is tried again, by default every 100
      // milliseconds until the deadline. Other answers go back at once.
      if (!isEarly || performance.now() > deadline || this.#ending) return answer;
      await wait(times.retry);
    }
  }

  async #isAdmitted(deadline: number): Promise<boolean> {
    const { isTrustedRoot, onTrustedRootsChange, projectRoot } = this.#options;
    // Trust is checked before the time, so an admitted project passes even when none is left.
    while (!isTrustedRoot(projectRoot)) {
      const left = deadline - performance.now();
      if (left <= 0 || this.#ending) return false;
      const { promise: changed, resolve } = Promise.withResolvers<void>();
      const forget = onTrustedRootsChange(resolve);
      // The second promise is resolved when the terminal ends, so the wait doesn't run on to its
      // deadline.
      await waitAtMost(left, Promise.race([changed, this.#moved.promise]));
      forget();
    }
    return !this.#ending;
  }

  /** Sends what the terminal writes, as fast as the pane takes it. */
  async #pump(session: TerminalSession, generation: number): Promise<void> {
    const isCurrent = () => generation === this.#generation && !this.#ending;
    // One decoder serves the whole session, since it keeps the first bytes of a character until
    // the next chunk brings the rest.
    const decoder = new TextDecoder();
    try {
      for await (const chunk of session.output) {
        if (!isCurrent()) return;
        const before = this.#sent;
        this.#sent += chunk.length;
        const pieces = outputPieces(decoder.decode(chunk, { stream: true }));
        for (const [index, data] of pieces.entries()) {
          // Only the last piece carries the new total. If 100 bytes were sent and a chunk of 50 is
          // cut in two, the pieces carry 100 and 150, so an ack of the first doesn't count the
          // whole chunk.
          const offset = index === pieces.length - 1 ? this.#sent : before;
          this.#send({ type: 'output', data, offset });
        }
        // Checked again after each wake, since a small ack may not be enough: 300,000 bytes sent
        // wait at 262,144, and an ack of 100,000 lets them go on.
        while (isCurrent() && this.#sent - this.#acknowledged > unacknowledgedBytes) {
          await this.#moved.promise;
        }
      }
      if (!isCurrent()) return;
      // Gives out what is left of a character that was never completed, as a replacement
      // character.
      const rest = decoder.decode();
      if (rest !== '') this.#send({ type: 'output', data: rest, offset: this.#sent });
      const exit = await session.exited;
      if (isCurrent()) void this.end({ reason: 'shell-exited', exit });
    } catch (error) {
      // An output that fails because its session was stopped is no error.
      if (!isCurrent()) return;
      this.#options.log('terminal.output-failed', { message: messageOf(error) }, 'warn');
      void this.end({ reason: 'host-stopped' });
    }
  }

  /** Tells how its shell ended, if that is known. */
  async #stopSession(): Promise<ShellExit | undefined> {
    // Raised before the disposal, so that the pump doesn't report the end of this output as the
    // shell's own exit.
    this.#generation += 1;
    this.#wakePump();
    const running = this.#running;
    this.#running = undefined;
    if (!running) return undefined;
    running.controller.abort();
    try {
      await running.session[Symbol.asyncDispose]();
      return await running.session.exited;
    } catch (error) {
      // A failed disposal is only logged, so the end or the replacement goes on without an exit.
      this.#options.log('terminal.dispose-failed', { message: messageOf(error) }, 'warn');
      return undefined;
    }
  }

  #wakePump(): void {
    // Those who wait now go on, and those who come later wait for the next wake. This also serves
    // the wait for admission.
    this.#moved.resolve();
    this.#moved = Promise.withResolvers();
  }

  #send(frame: TerminalHostFrame): void {
    this.#options.port.postMessage(frame, []);
  }
}
