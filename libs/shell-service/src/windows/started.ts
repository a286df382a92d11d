import { after, onAbort, waitAtMost } from '@zorlen/core';
import type { ShellLaunch, ShellProcess } from '../contract.ts';
import { isTerminalSize } from './admission.ts';
import type { HelperChannel } from './channel.ts';
import type { WindowsShellCustody } from './custody.ts';
import { killHelper, type HelperProcess } from './helper-process.ts';

export interface StartedLaunch {
  readonly launch: ShellLaunch;
  readonly helper: HelperProcess;
  readonly channel: HelperChannel;
  readonly custody: Pick<WindowsShellCustody, 'ended'>;
  /** How long the shell may take to end once it was told to, and then its helper. */
  readonly terminationMilliseconds: number;
}

/** The running shell behind its helper. */
export function started({
  launch,
  helper,
  channel,
  custody,
  terminationMilliseconds,
}: StartedLaunch): ShellProcess {
  let callOffKill: (() => void) | undefined;
  const stop = () => {
    if (callOffKill) return;
    callOffKill = after(terminationMilliseconds, () => killHelper(helper));
    channel.send({ kind: 'terminate' });
    channel.closeInput();
    channel.drain();
  };
  const forget = onAbort(launch.signal, stop);
  const exited = (async () => {
    const ending = await channel.ended;
    callOffKill?.();
    forget();
    await stopHelper(helper, channel, terminationMilliseconds);
    const isClean = ending.kind === 'exit';
    await custody.ended(launch.executionId, isClean).catch(() => undefined); // recovery sees to it
    if (isClean) return ending.exit;
    const diagnostics = channel.diagnostics();
    throw new Error(diagnostics === '' ? ending.message : `${ending.message} ${diagnostics}`);
  })();
  exited.catch(() => undefined); // whoever waits hears of it
  const terminate = () => {
    stop();
    return exited;
  };
  const running = {
    exited,
    terminate,
    async [Symbol.asyncDispose]() {
      await terminate();
    },
  };
  const { stdout, stderr, output } = channel.outputs;
  if (launch.stdio.kind === 'pipes') {
    channel.closeInput(); // nobody types for a command
    return { ...running, kind: 'pipes', stdout, stderr };
  }
  return {
    ...running,
    kind: 'terminal',
    output,
    write: (bytes) => channel.send({ kind: 'input', bytes }),
    resize(size) {
      if (isTerminalSize(size)) channel.send({ kind: 'resize', size });
    },
  };
}

/** Lets the helper end by itself, but not for longer than this. */
export async function stopHelper(
  helper: HelperProcess,
  { closed }: Pick<HelperChannel, 'closed'>,
  milliseconds: number,
): Promise<void> {
  helper.stdin.end();
  const callOff = after(milliseconds, () => killHelper(helper));
  await waitAtMost(2 * milliseconds, closed);
  callOff();
}
