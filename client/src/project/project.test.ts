/*
 * Runs `Project.follow` on a real temporary folder, with the file provider served in the same
 * process over a `MessageChannel`. Each call of the stubbed `connectService` starts a provider of
 * its own, and the test keeps the newest one's port so that it can end it midway. What is written
 * before and after that must both reach the reader.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { serveNodeFsProvider } from '@zorlen/filesystem';
import { toNodeFsPort } from '@zorlen/filesystem/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Scope } from '../scope.ts';
import { Project } from './project.ts';

test('a file is followed also by the services that start after the first ones have ended', async () => {
  const root = await mkdtemp(join(tmpdir(), 'qiv-followed-'));
  const file = join(root, 'a');
  let servicePort: MessagePort | undefined;
  const connectService = async () => {
    const { port1, port2 } = new MessageChannel();
    serveNodeFsProvider(toNodeFsPort(port1), { allowRoot: () => true });
    servicePort = port1;
    return port2;
  };
  vi.stubGlobal('qivPage', { connectService });
  const scope = new Scope();
  // The scope closes first, so that the watching ends before the folder is removed.
  onTestFinished(async () => {
    scope.close();
    vi.unstubAllGlobals();
    await rm(root, { recursive: true });
  });

  await writeFile(file, '1');
  const project = new Project(root, scope);
  let seen = '';
  project.follow('a', async () => {
    seen = await (await project.files).readFile('a', 'utf8');
  });
  const writeAndSee = async (text: string) => {
    await writeFile(file, text);
    await eventually(() => expect(seen).toBe(text));
  };
  await writeAndSee('2');
  await writeAndSee('3');
  // The connection then forgets its client, and `follow` has to get a new one before it can watch
  // again.
  servicePort!.close();
  await writeAndSee('4'); // read as soon as there are services again
  await writeAndSee('5');
});
