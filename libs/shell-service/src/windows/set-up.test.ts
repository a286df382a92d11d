import { expect, test } from 'vitest';
import { playedHelper } from './fixtures/launch.ts';
import { prepareWindowsShell } from './prepared-shell.ts';
import { setUpWindowsShellSandbox, windowsSetupRepairs, type RunProgram } from './set-up.ts';
import { readWindowsSandboxStatus } from './status.ts';

// A text `accountSid` is enough without an `installed` field. A plain `installed: false` with exit
// code 0 is an ordinary answer and carries no diagnostic, whereas a wrong type or empty output has
// to be explained.
test.each([
  ['{"accountSid":"S-1-5-21-7"}', { installed: true }],
  ['{"installed":false}', { installed: false }],
  [
    '{"accountSid":7}',
    {
      installed: false,
      diagnostic: String.raw`the helper ended with exit code 0; it answered "{\"accountSid\":7}"`,
    },
  ],
  [
    '',
    {
      installed: false,
      diagnostic: 'the helper ended with exit code 0; its output is not JSON: ""',
    },
  ],
])('a helper that answers %s is installed or not', async (text, expected) => {
  const spawnHelper = playedHelper(text);
  expect(await readWindowsSandboxStatus('', { spawnHelper })).toEqual(expected);
});

test('a helper that is missing is not installed', async () => {
  // Without `spawnHelper` the real spawner runs, so the ENOENT comes from the system.
  expect(await readWindowsSandboxStatus('/no/helper.exe', { environment: {} })).toMatchObject({
    installed: false,
    diagnostic: expect.stringMatching(/^the helper could not be started: .*ENOENT/),
  });
});

test('the set-up asks for an administrator, for the account of the person', async () => {
  const runs: (readonly [string, readonly string[]])[] = [];
  const run: RunProgram = async (program, words) => {
    runs.push([program, words]);
    // The space and line break after the closing quote must not keep the account's SID from being
    // found.
    return '"box\\ada","S-1-5-21-1-2-1001" \r\n';
  };
  // A plain object tells upper from lower case, unlike `process.env` on Windows, so this reaches
  // the fallback for the upper-case name.
  const environment = { SYSTEMROOT: 'D:\\Windows' };
  const helper = "C:\\Ada's Qiv\\helper.exe";
  expect(await setUpWindowsShellSandbox(helper, { environment, run })).toEqual({
    status: 'set-up',
  });
  expect(runs[0]).toEqual(['D:\\Windows\\System32\\whoami.exe', ['/user', '/fo', 'csv', '/nh']]);
  expect(runs[1]![0]).toBe('D:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  // The apostrophe in the path is doubled to stay inside the PowerShell literal. The last
  // statement passes on the helper's exit code, without which a failed set-up would look like a
  // success.
  expect(runs[1]![1].at(-1)).toBe(
    "$ErrorActionPreference = 'Stop'; $setup = Start-Process -FilePath 'C:\\Ada''s Qiv\\helper.exe' -ArgumentList 'setup', '--for-user', 'S-1-5-21-1-2-1001' -Verb RunAs -Wait -PassThru; exit $setup.ExitCode",
  );
});

// S-1-5-18 lacks the `S-1-5-21` start that the set-up looks for, so it counts as no account.
test.each([
  ['"nt\\system","S-1-5-18"', 'Qiv could not read your Windows account.'],
  [new Error('no whoami'), 'Qiv could not read your Windows account: no whoami'],
])('a set-up for %s fails', async (account, message) => {
  const run = async () => {
    if (account instanceof Error) throw account;
    return account;
  };
  expect(await setUpWindowsShellSandbox('h', { run })).toEqual({ status: 'failed', message });
});

test('a set-up that the person declines tells why', async () => {
  const run: RunProgram = async (program) => {
    // The account has to be read first, or the failure would carry the other message.
    if (program.endsWith('whoami.exe')) return '"a","S-1-5-21-1"';
    throw new Error('The operation was canceled by the user.');
  };
  expect(await setUpWindowsShellSandbox('h', { run })).toMatchObject({
    message: 'The Windows shell sandbox was not set up: The operation was canceled by the user.',
  });
});

test('a terminal waits for the set-up, and again when the helper needs repair', async () => {
  let installed = false;
  let refuses = true;
  const prepared = prepareWindowsShell(
    'h',
    {
      async openTerminal() {
        // Both the code `sandbox-unavailable` and these words are needed for a refusal to count as
        // a call for repair.
        const message = `The shell sandbox is not available: ${windowsSetupRepairs}.`;
        const code = refuses ? 'sandbox-unavailable' : 'pty-unavailable';
        return { status: 'refused', code, message, recovery: '' };
      },
    },
    {
      readStatus: async () => ({ installed }),
      setUp: async () => {
        installed = true;
        return { status: 'set-up' };
      },
    },
  );
  expect(await prepared.probe()).toMatchObject({ code: 'provisioning-required' });
  const ready = await prepared.provision();
  if (ready.status !== 'ready') throw new Error(ready.message);
  const request = {
    projectRoot: '',
    size: { columns: 1, rows: 1 },
    signal: new AbortController().signal,
  };
  // `installed` is true by now, so this answer can only come from the refusal.
  expect(await ready.shell.openTerminal(request)).toMatchObject({ code: 'provisioning-required' });
  expect(await prepared.probe()).toMatchObject({
    code: 'provisioning-required',
    message: expect.stringContaining('set up again'),
  });
  refuses = false;
  expect(await prepared.provision()).toMatchObject({ status: 'ready' });
  // The shell from the first `provision` still works after the second, and a refusal for another
  // reason comes through with its own code.
  expect(await ready.shell.openTerminal(request)).toMatchObject({ code: 'pty-unavailable' });
});
