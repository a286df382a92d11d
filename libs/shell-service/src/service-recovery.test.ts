import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ProjectExecutions } from './agent/recovery.ts';
import type { ShellProvider } from './contract.ts';
import { createShellService } from './service.ts';
import { createSessionRoots } from './session-roots.ts';

test('a project that is opened later gets back the files that an earlier command held', async () => {
  const sessionBase = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-recovery-')));
  onTestFinished(() => rmSync(sessionBase, { recursive: true }));
  const { root: privateRoot } = await createSessionRoots(sessionBase);
  const resource = { key: 'box', root: '/box' };
  const left = { executionId: 'e', privateRoot, resource };
  const provider: Partial<ShellProvider> = {
    inventory: async () => [left],
    recover: async () => [{ ...left, status: 'stopped' }],
    release: async () => undefined,
  };
  const projects: ProjectExecutions[] = [];
  const service = createShellService({
    provider: provider as ShellProvider,
    sessionBase,
    projectExecutions: () => projects,
    projectRoots: () => [],
    appDataRoots: [],
  });
  await service.recovered();

  const free = vi.fn(async () => ({ status: 'applied' }) as const);
  projects.push({ owns: () => true, held: async () => new Map([['e', free]]) });
  await service.recovered();
  expect(free).toHaveBeenCalledOnce();
});
