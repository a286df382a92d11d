/*
 * Tests the terminal concern from the pane's side, with a played port and, in nearly all cases, a
 * played shell. A test sends client frames, the concern opens a PlayedSession for them, and what
 * it posts back collects in frames. The work behind the port is asynchronous, so the tests poll
 * with eventually or until before they assert. One case runs cat through openTrustedProgram
 * instead, and the last test calls outputPieces alone.
 */
import { eventually } from '@zorlen/core/testing';
import type { MainMessagePort } from '@zorlen/rpc';
import { expect, test, vi } from 'vitest';
import type { ShellExit } from '../contract.ts';
import { createTerminalConcern, type TerminalConcernOptions } from './concern.ts';
import type { TerminalClientFrame, TerminalHostFrame } from './frames.ts';
import { openTrustedProgram } from './open-program.ts';
import type { TerminalRequest, TerminalSession } from './open-terminal.ts';
import { outputPieces } from './output-pieces.ts';

const size = { columns: 80, rows: 24 };
const none = { read: [], write: [], domains: [] };

/** A shell that writes what the test has it write. */
class PlayedSession {
  readonly written: string[] = [];
  readonly sizes: object[] = [];
  /**
   * These stand for the shell and its sandbox when the first line is entered. A test adds an id to
   * play a program that was started.
   */
  readonly processes = new Set([1, 2]);
  readonly #chunks: Uint8Array[] = [];
  readonly #exit = Promise.withResolvers<ShellExit>();
  #wake = Promise.withResolvers<void>();
  #hasExited = false;
  /**
   * Counts the chunks taken from the generator, which shows how far the output is read ahead of
   * the pane.
   */
  read = 0;

  print(bytes: string | Uint8Array): void {
    this.#chunks.push(Buffer.from(bytes as string));
    this.#wake.resolve();
  }

  exit(exit: ShellExit): void {
    this.#hasExited = true;
    this.#exit.resolve(exit);
    this.#wake.resolve();
  }

  sessionFor({ access = none }: TerminalRequest): TerminalSession {
    return {
      id: 's',
      access,
      exited: this.#exit.promise,
      write: (bytes) => void this.written.push(Buffer.from(bytes).toString()),
      resize: (to) => void this.sizes.push(to),
      processes: async () => new Set(this.processes),
      // After a normal exit this changes nothing, since a promise keeps its first value: an exit
      // code of 3 stays.
      [Symbol.asyncDispose]: async () => this.exit({ signal: 'SIGKILL' }),
      output: this.#output(),
    };
  }

  /**
   * Queued chunks go out before the exit is looked at, so output printed just before an exit still
   * arrives. A print while nobody waits leaves the wake resolved; the next wait then passes at
   * once and the loop looks again.
   */
  async *#output(): AsyncGenerator<Uint8Array> {
    for (;;) {
      const chunk = this.#chunks.shift();
      if (chunk) {
        this.read += 1;
        yield chunk;
      } else if (this.#hasExited) return;
      else {
        await this.#wake.promise;
        this.#wake = Promise.withResolvers();
      }
    }
  }
}

function openConcern(options: Partial<TerminalConcernOptions> = {}) {
  const sessions: PlayedSession[] = [];
  const requests: TerminalRequest[] = [];
  const openTerminal = vi.fn(async (request: TerminalRequest) => {
    const played = new PlayedSession();
    sessions.push(played);
    requests.push(request);
    return { status: 'opened', session: played.sessionFor(request) } as const;
  });
  const concern = createTerminalConcern({
    isTrustedRoot: () => true,
    log: () => undefined,
    shell: async () => ({ status: 'ready', shell: { openTerminal } }),
    ...options,
  });
  // Each call is one more pane on the same concern, so panes with the same window id compete for
  // one terminal. The handlers are attached while serve runs, which lets a test send at once.
  const connect = (windowId = '1') => {
    const frames: TerminalHostFrame[] = [];
    const handlers = new Map<string, (event: { readonly data: unknown }) => void>();
    const close = vi.fn();
    const port: MainMessagePort = {
      postMessage: (frame) => void frames.push(frame as TerminalHostFrame),
      on: (event: string, handler: (event: { readonly data: unknown }) => void) =>
        handlers.set(event, handler),
      start: () => undefined,
      close,
    };
    concern.serve(port, { projectRoot: '/projects/box', windowId });
    return {
      frames,
      close,
      send: (frame: TerminalClientFrame | object) => handlers.get('message')!({ data: frame }),
      disconnect: () => handlers.get('close')!({ data: undefined }),
      // Looks through all frames so far, so a frame from an earlier step satisfies it too.
      until: (frame: object) =>
        eventually(() => expect(frames).toContainEqual(expect.objectContaining(frame))),
    };
  };
  return { concern, connect, sessions, requests };
}

async function openTerminal(options?: Partial<TerminalConcernOptions>) {
  const opened = openConcern(options);
  const pane = opened.connect();
  pane.send({ type: 'open', size });
  await pane.until({ type: 'opened' });
  return { ...opened, pane };
}

test('a pane types, resizes and reads until the shell ends', async () => {
  const { pane, sessions } = await openTerminal();
  const [shell] = sessions;
  expect(pane.frames[0]).toMatchObject({ session: { projectLabel: 'box', access: none } });
  pane.send({ type: 'input', data: 'ls é\r' });
  pane.send({ type: 'resize', size: { columns: 100, rows: 30 } });
  // Frames are handled in the order of their arrival, so once the resize is seen, the input before
  // it has been written.
  await eventually(() => expect(shell!.sizes).toEqual([{ columns: 100, rows: 30 }]));
  expect(shell!.written).toEqual(['ls é\r']);

  // The euro sign takes three bytes: the first chunk is the letter with one of them, the second
  // has the other two. The sign has to arrive whole, at offset 1 + 3 = 4.
  const euro = Buffer.from('a€');
  shell!.print(euro.subarray(0, 2));
  shell!.print(euro.subarray(2));
  await pane.until({ type: 'output', data: '€', offset: 4 });
  shell!.exit({ exitCode: 3 });
  await pane.until({ type: 'exited', reason: 'shell-exited', exitCode: 3 });
});

test('a terminal is busy while a program runs in it, and not once it has ended', async () => {
  const { pane, sessions, concern } = await openTerminal();
  const [shell] = sessions;
  pane.send({ type: 'input', data: '\u001B[?1;2c' }); // the pane itself answers the shell
  pane.send({ type: 'input', data: 'sleep 9' });
  // Neither input holds a line break, so no idle set exists yet and the terminal can't count as
  // busy.
  await eventually(() => expect(shell!.written).toHaveLength(2));
  expect(await concern.countBusy()).toBe(0);
  pane.send({ type: 'input', data: '\r' });
  // The idle set is taken before the line is written. Once the third write is seen, the set holds
  // 1 and 2, and process 3 can't slip into it.
  await eventually(() => expect(shell!.written).toHaveLength(3));
  shell!.processes.add(3);
  expect(await concern.countBusy()).toBe(1);
  shell!.processes.delete(3);
  expect(await concern.countBusy()).toBe(0);

  const program = { file: 'cat', args: [], env: process.env, cwd: '/' };
  const openProgram = ({ size }: TerminalRequest) =>
    openTrustedProgram(program, size).then((session) => ({ status: 'opened', session }) as const);
  const signIn = await openTerminal({
    shell: async () => ({ status: 'ready', shell: { openTerminal: openProgram } }),
  });
  // No line was entered here, so the terminal counts as busy only because its session is marked as
  // running a program from the start.
  expect(await signIn.concern.countBusy()).toBe(1);
  await signIn.concern.closeAll();
  expect(await signIn.concern.countBusy()).toBe(0);
});

test('the pane sets the pace of a shell that writes much', async () => {
  const { pane, sessions } = await openTerminal();
  const [shell] = sessions;
  for (let chunk = 0; chunk < 10; chunk += 1) shell!.print('x'.repeat(100_000));
  // The limit is 262,144 bytes. Two chunks make 200,000 and leave room, the third makes 300,000,
  // and the pump then takes no fourth until an ack comes.
  await pane.until({ type: 'output', offset: 300_000 });
  expect(shell!.read).toBe(3);
  pane.send({ type: 'ack', offset: 300_000 });
  await pane.until({ type: 'output', offset: 600_000 });
  // This acknowledges one byte more than was sent, which ends the connection.
  pane.send({ type: 'ack', offset: 600_001 });
  await pane.until({ type: 'refused', code: 'invalid-frame' });
  expect(pane.close).toHaveBeenCalled();
});

test('only the word "grant" gives a terminal more access', async () => {
  const { pane, requests, sessions } = await openTerminal();
  const access = { read: ['/data'], write: [], domains: [] };
  const ask = async () => {
    // Only frames after this point count, or the id of an earlier request would be found again.
    const before = pane.frames.length;
    pane.send({ type: 'request-access', access });
    return eventually(() => {
      const asked = pane.frames.slice(before).find(({ type }) => type === 'access-requested');
      return (asked as { requestId: string }).requestId;
    });
  };
  // Each of these words uses up its request and leaves the shell as it is, so the next round has
  // to ask again.
  for (const decision of ['deny', 'granted', 'Grant', 'no']) {
    pane.send({ type: 'decide-access', requestId: await ask(), decision });
  }
  const requestId = await ask();
  expect(requests).toHaveLength(1);
  pane.send({ type: 'decide-access', requestId, decision: 'grant' });
  // This arrives while the first shell still runs but is handled after the second has opened, so
  // neither may get it.
  pane.send({ type: 'input', data: 'for the former shell' });
  await pane.until({ type: 'exited', reason: 'replaced' });
  await eventually(() => expect(requests.map((one) => one.access)).toEqual([undefined, access]));
  await eventually(() =>
    expect(pane.frames.filter(({ type }) => type === 'opened')).toHaveLength(2),
  );
  expect(sessions[1]!.written).toEqual([]);
  // The id was used up by the grant. Using it again is refused, yet the terminal stays open.
  pane.send({ type: 'decide-access', requestId, decision: 'grant' });
  await pane.until({ type: 'refused', code: 'request-expired' });
  expect(pane.close).not.toHaveBeenCalled();
});

test('a window has one terminal for each project, until its pane is gone', async () => {
  const { pane, connect } = await openTerminal();
  const second = connect();
  second.send({ type: 'open', size });
  await second.until({ type: 'refused', code: 'session-limit' });
  const other = connect('2');
  other.send({ type: 'open', size });
  await other.until({ type: 'opened' });
  pane.disconnect();
  // The claim is released only after the old session is disposed of. A refused connection is over,
  // so each try needs a new one.
  await eventually(async () => {
    const third = connect();
    third.send({ type: 'open', size });
    await eventually(() => expect(third.frames).not.toEqual([]));
    expect(third.frames[0]!.type).toBe('opened');
  });
});

test('a terminal waits until its project is admitted', async () => {
  let isTrusted = false;
  const { concern, connect, requests } = openConcern({ isTrustedRoot: () => isTrusted });
  const pane = connect();
  pane.send({ type: 'open', size });
  concern.trustedRootsChanged();
  isTrusted = true;
  // An announcement reaches only the handlers registered at that moment, so it is repeated until
  // the terminal opens.
  await eventually(() => {
    concern.trustedRootsChanged();
    expect(requests).toHaveLength(1);
  });
  // With one millisecond for admission, a project that is never admitted is refused almost at
  // once.
  const strange = openConcern({ isTrustedRoot: () => false, times: { admission: 1 } }).connect();
  strange.send({ type: 'open', size });
  await strange.until({ type: 'refused', code: 'project-not-admitted' });
});

test('a text is cut where no character is split', () => {
  expect(outputPieces('abcd', 4)).toEqual(['abcd']);
  // The emoji takes two UTF-16 units, at indexes 3 and 4. A cut at 4 would split it, so the first
  // piece ends at 3.
  expect(outputPieces('abc😀d', 4)).toEqual(['abc', '😀d']);
  expect(outputPieces('', 4)).toEqual([]);
});
