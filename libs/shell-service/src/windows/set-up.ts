// The one-time set-up of the sandbox, for which Windows asks an administrator.

import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { messageOf } from '@zorlen/core';
import type { WindowsEnvironment } from '../grant/executables.ts';
import type { ShellProbe } from '../terminal/concern.ts';

export type WindowsSetUpAnswer =
  | { readonly status: 'set-up' }
  | { readonly status: 'failed'; readonly message: string };

/** Returns what the program prints, and fails unless it ends with 0 in time. */
export type RunProgram = (
  program: string,
  words: readonly string[],
  options: { readonly timeoutMilliseconds: number },
) => Promise<string>;

export interface WindowsSetUpOptions {
  readonly environment?: WindowsEnvironment;
  readonly run?: RunProgram;
}

const accountMilliseconds = 10_000;
/** A person has to read what Windows asks, and perhaps to fetch somebody with a password. */
const setUpMilliseconds = 10 * 60_000;

/** Has the helper set itself up for this user. Never fails. */
export async function setUpWindowsShellSandbox(
  helperPath: string,
  { environment = process.env, run = runProgram }: WindowsSetUpOptions = {},
): Promise<WindowsSetUpAnswer> {
  const root = environment['SystemRoot'] || environment['SYSTEMROOT'] || String.raw`C:\Windows`;
  const system = win32.join(root, 'System32');
  let account: string | undefined;
  try {
    const told = await run(win32.join(system, 'whoami.exe'), ['/user', '/fo', 'csv', '/nh'], {
      timeoutMilliseconds: accountMilliseconds,
    });
    account = /"(S-1-5-21(?:-\d+)+)"\s*$/.exec(told.trim())?.[1];
  } catch (error) {
    return failed(`Qiv could not read your Windows account: ${messageOf(error)}`);
  }
  if (account === undefined) return failed('Qiv could not read your Windows account.');

  const words = ['setup', '--for-user', account].map(literal).join(', ');
  const command = [
    "$ErrorActionPreference = 'Stop'",
    `$setup = Start-Process -FilePath ${literal(helperPath)} -ArgumentList ${words} -Verb RunAs -Wait -PassThru`,
    'exit $setup.ExitCode',
  ].join('; ');
  try {
    await run(
      win32.join(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
      ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', command],
      { timeoutMilliseconds: setUpMilliseconds },
    );
    return { status: 'set-up' };
  } catch (error) {
    return failed(`The Windows shell sandbox was not set up: ${messageOf(error)}`);
  }
}

/** PowerShell takes some typographic quotes for this one, so they are doubled as well. */
function literal(text: string): string {
  return `'${text.replace(/['\u2018-\u201B]/g, '$&$&')}'`;
}

function failed(message: string): WindowsSetUpAnswer {
  return { status: 'failed', message };
}

const runProgram: RunProgram = (program, words, { timeoutMilliseconds }) => {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const options = { timeout: timeoutMilliseconds, windowsHide: true };
  execFile(program, words, options, (error, stdout, stderr) => {
    if (!error) return resolve(stdout);
    // The error's own message repeats the whole command.
    const { killed, code } = error;
    const reason = killed ? `it took longer than ${timeoutMilliseconds / 1000} s` : stderr.trim();
    reject(new Error(reason || `it ended with ${code}`, { cause: error }));
  });
  return promise;
};

type UnavailableProbe = Extract<ShellProbe, { status: 'unavailable' }> & {
  readonly diagnostic?: string;
};

const windowsSetupRecovery =
  'Choose "Set up" and confirm what Windows asks. It needs an administrator once.';

export const windowsSetupNeeded: UnavailableProbe = {
  status: 'unavailable',
  code: 'provisioning-required',
  message: 'The Windows shell sandbox is not set up on this device yet.',
  recovery: windowsSetupRecovery,
};

/** With these words the helper refuses a launch when its set-up is damaged or out of date. */
export const windowsSetupRepairs = 'the sandbox set-up needs repair';

/** What stands in the way of a shell that only a set-up can remove. */
export function windowsSandboxSetupNeeded(
  probe: ShellProbe | UnavailableProbe,
  installed: boolean,
): UnavailableProbe | undefined {
  if (!installed) return windowsSetupNeeded;
  const needsRepair =
    probe.status === 'unavailable' &&
    probe.code === 'sandbox-unavailable' &&
    probe.message.includes(windowsSetupRepairs);
  if (!needsRepair) return undefined;
  const { message, diagnostic } = probe as UnavailableProbe;
  return {
    status: 'unavailable',
    code: 'provisioning-required',
    message:
      'The Windows shell sandbox needs to be set up again on this device, for example after a Qiv update.',
    recovery: windowsSetupRecovery,
    diagnostic: diagnostic === undefined ? message : `${message}\n${diagnostic}`,
  };
}
