/*
 * Checks which launches admit turns away and what helperEnvironment passes on. Each row of the
 * table changes one field of a launch that is otherwise admitted, and compares the requirement
 * that the refusal names, or undefined for none. Since admit stops at its first refusal, a row
 * tests its own rule only as long as the unchanged launch passes all the others.
 */
import { expect, test } from 'vitest';
import type { ShellLaunch } from '../contract.ts';
import { admit } from './admission.ts';
import { helperEnvironment } from './environment.ts';
import { playedLaunch } from './fixtures/launch.ts';

/**
 * One name is in mixed case and the other in capitals, so both spellings that fixedPowerShells
 * looks up are used.
 */
const environment = { ProgramFiles: 'C:\\Program Files', SYSTEMROOT: 'C:\\Windows' };
/**
 * Rows that alter one list spread this, so that the other lists stay as they were.
 */
const { filesystem } = playedLaunch('');

test.each<[string, Partial<ShellLaunch>, string | undefined]>([
  ['Windows PowerShell', {}, undefined],
  [
    'PowerShell 7 in other letters',
    { executablePath: 'c:/PROGRAM FILES/powershell/7/PWSH.exe' },
    undefined,
  ],
  ['a PowerShell of somebody’s own', { executablePath: 'C:\\Users\\ada\\pwsh.exe' }, 'platform'],
  ['code that .NET loads first', { environment: { Dotnet_Startup_Hooks: 'x.dll' } }, 'environment'],
  ['start-up files', { startupFiles: 'zsh' }, 'filesystem-mask'],
  ['folders of tools', { toolchainBins: [] }, 'environment'],
  [
    'a repository in part',
    { filesystem: { ...filesystem, guardedStores: { stores: [], protect: [] } } },
    'filesystem-mask',
  ],
  ['the network', { network: { domains: ['example.com'] } }, 'network-isolation'],
  ['a path of another system', { workingDirectory: '/box' }, 'filesystem-mask'],
  ['a path from any drive’s root', { workingDirectory: '\\box' }, 'filesystem-mask'],
  ['a device', { workingDirectory: '\\\\.\\C:\\box' }, 'filesystem-mask'],
  ['a shared folder', { workingDirectory: '\\\\server\\share\\box' }, undefined],
  [
    'to write what nobody may see',
    { filesystem: { ...filesystem, denied: ['c:\\BOX\\'] } },
    'filesystem-mask',
  ],
  [
    'to write below a fixed folder',
    { filesystem: { ...filesystem, readOnly: ['C:\\'] } },
    'filesystem-mask',
  ],
  [
    'to write beside a denied folder',
    { filesystem: { ...filesystem, denied: ['C:\\box 2', 'C:\\box\\.git'] } },
    undefined,
  ],
  [
    'a terminal without rows',
    { stdio: { kind: 'terminal', size: { columns: 80, rows: 0 } } },
    'terminal',
  ],
])('a launch that asks for %s is admitted or refused', (_, changes, requirement) => {
  expect(admit(playedLaunch('', changes), environment)?.requirement).toBe(requirement);
});

test('the helper gets neither the person’s search path nor their secrets', () => {
  // Names are matched in any case here, the drive is taken from the root with its letter raised to
  // "D:", and the empty TMP is left out.
  const told = { systemroot: 'd:\\Windows', Path: 'C:\\evil', TOKEN: 'x', temp: 'D:\\t', TMP: '' };
  expect(helperEnvironment(told)).toEqual({
    SystemRoot: 'd:\\Windows',
    SystemDrive: 'D:',
    PATH: 'd:\\Windows\\System32',
    TEMP: 'D:\\t',
  });
  // Without a system root there is no PATH at all: the person's own never serves as a fallback.
  expect(helperEnvironment({ PATH: 'x' })).toEqual({});
});
