/*
 * Ties the advice about refused user namespaces to the outcome that a caller of the sandbox
 * provider gets. The first test feeds raw bwrap messages to the matcher, and the second launches a
 * terminal whose store guard is reported as unavailable for such a reason. That launch must end
 * with the advice as its message, not with the bwrap text.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createShellCustody } from '../custody/custody.ts';
import { createSandboxShellProvider } from '../provider.ts';
import { namespaceAdvice } from './namespaces.ts';

test('only a system that refuses namespaces is to be set otherwise', () => {
  for (const text of [
    'bwrap: setting up uid map: Permission denied',
    'bwrap: loopback: Failed RTM_NEWADDR: Operation not permitted',
    'bwrap: No permissions to create a new namespace, likely because …',
  ]) {
    expect(namespaceAdvice(text), text).toContain('userns');
  }
  // A missing path has nothing to do with namespaces: none of the pattern's alternatives fits, so
  // no advice comes.
  expect(namespaceAdvice("bwrap: Can't find source path /x")).toBeUndefined();
});

test.runIf(process.platform === 'linux')('a terminal names the setting that it needs', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-programs-'));
  for (const name of ['bwrap', 'socat', 'rg']) writeFileSync(join(folder, name), '');
  vi.stubEnv('PATH', folder);
  // Registered before the launch, so that the search path and the folder are put back even when an
  // expectation fails.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const reason = 'bwrap: setting up uid map: Permission denied';
  const provider = createSandboxShellProvider({
    supervisor: 'none',
    custody: createShellCustody({ directory: folder, sessionDirectory: folder }),
    storeGuard: async () => ({ available: false, reason }),
  });
  // One store and one name give a single guarded path in a profile, /p/.git/config, which lies
  // inside the writable /p.
  const guardedStores = { stores: ['/p/.git'], protect: ['config'] };
  const outcome = await provider.launch({
    executionId: 'e',
    executablePath: '/bin/bash',
    arguments: [],
    workingDirectory: '/p',
    commandId: 'terminal',
    filesystem: {
      readable: [],
      writable: ['/p'],
      readOnly: [],
      denied: [],
      directories: [],
      guardedStores,
    },
    network: { domains: [] },
    environment: {},
    stdio: { kind: 'terminal', size: { columns: 80, rows: 24 } },
    signal: new AbortController().signal,
  });
  expect(outcome).toMatchObject({
    status: 'sandbox-unavailable',
    message: namespaceAdvice(reason),
    retryable: true,
  });
});
