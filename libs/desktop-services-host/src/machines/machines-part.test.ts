/*
 * Tests the machines of the desktop over real message channels and real temporary folders, with
 * drivers, log and reports mocked. The first test follows one store through a refused opening, a
 * failed driver load, a second owner and the handover when the first part closes, and checks what
 * the agent may do. The second looks up programs by digest while their project changes its id.
 */
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { contentDigestOf } from '@zorlen/core';
import { NodeFsProvider } from '@zorlen/filesystem';
import { wrapMessagePort } from '@zorlen/rpc';
import { createLazyMachineFacet } from '@zorlen/runtime/machines';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createConnection } from '../fixtures/connection.ts';
import { createMachinesPart } from './machines-part.ts';
import { ProjectArtifacts } from './project-artifacts.ts';

/**
 * Passing the folder of another part makes both compete for the same store.
 */
async function openPart(storeRoot?: string) {
  const folder = storeRoot ?? (await mkdtemp(join(tmpdir(), 'qiv-machines-')));
  const log = vi.fn();
  const record = vi.fn();
  const services = {
    log,
    reports: { record } as never,
    trustedRoots: () => [],
    // These tests of the host send no job, so a request for project files would be a mistake and
    // fails the test.
    providerForAgentRoot: () => expect.fail(),
    isReviewingQuit: vi.fn(() => false),
  };
  const loadProviders = vi.fn(async () => []);
  const part = createMachinesPart({ services, storeRoot: folder, loadProviders });
  onTestFinished(() => part.close());
  // Each call makes a connection and a facet of its own, so two calls act as two separate clients
  // of one part.
  const connect = () => {
    const { hostEnd, farEnd } = createConnection();
    void part.serve(hostEnd);
    const { facet, close } = createLazyMachineFacet(
      { available: true, connect: () => wrapMessagePort(farEnd) },
      'Test',
    );
    onTestFinished(close);
    return facet.available ? facet : expect.fail();
  };
  return { folder, part, log, record, services, loadProviders, connect };
}

test('machines are opened once for all who ask and anew after a failure, and drivers are loaded for who looks for one', async () => {
  const { connect, loadProviders, services, part, folder, record } = await openPart();
  // Holds for one question only. The first connection is refused before an opening is kept, so the
  // next ones can open the host.
  services.isReviewingQuit.mockReturnValueOnce(true);
  await expect(connect().list({})).rejects.toThrow('reviewing a quit request');
  const [first, second] = [connect(), connect()];
  expect((await first.list({})).entries).toEqual([]);
  expect((await second.list({})).entries).toEqual([]);
  // Listing the machines of an empty store needs no drivers.
  expect(loadProviders).not.toHaveBeenCalled();
  loadProviders.mockRejectedValueOnce(new Error('No drivers.'));
  await expect(first.listProviders({})).rejects.toThrow('No drivers.');
  expect(await Promise.all([first.listProviders({}), second.listProviders({})])).toEqual([[], []]);
  // One load failed and one succeeded. The two parallel questions after the failure shared the
  // second load, or there would be three.
  expect(loadProviders).toHaveBeenCalledTimes(2);

  // The first part still holds the store in this folder, so the second can't open it.
  const other = await openPart(folder);
  await expect(other.connect().list({})).rejects.toMatchObject({
    code: 'MACHINE_STORE_OWNED_ELSEWHERE',
  });
  expect(other.log).toHaveBeenCalledWith(
    'machines.unavailable',
    { reason: 'owned-elsewhere' },
    'warn',
  );
  const agent = createLazyMachineFacet(part.agentRoute, 'Agent');
  onTestFinished(agent.close);
  if (!agent.facet.available) return expect.fail();
  expect((await agent.facet.list({})).entries).toEqual([]);
  // The agent may list machines but not remove them: this name is among those held back from its
  // grants.
  await expect(agent.facet.removeBinding({ machineId: 'x' })).rejects.toMatchObject({
    code: 'HOST_OPERATION_DENIED',
  });
  const refused = { operation: 'admission', outcome: 'refused', code: 'HOST_OPERATION_DENIED' };
  const detail = { ...refused, caller: 'agent' };
  // Just the denied operation is reported. The connections refused during the quit review and by
  // the second part were logged, but aren't admission refusals.
  expect(record).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ detail }));

  // Closing gives up the store. The second part has forgotten its failed opening, so a new
  // connection tries again and succeeds.
  await part.close();
  expect((await other.connect().list({})).entries).toEqual([]); // it was refused before
});

test('the program of a job is found wherever its project lies, by its content', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qiv-artifacts-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const project = join(folder, 'projects', 'box');
  // Checkouts lie beside the project, under the project's id and then a folder for each run.
  const checkout = join(folder, 'projects', '.qiv', 'checkouts', 'p1', 'run');
  for (const place of [project, checkout]) await mkdir(place, { recursive: true });
  await writeFile(join(project, 'qiv.identity.json'), '{"projectId": "p1"}');
  await writeFile(join(project, 'part.nc'), 'old');
  await writeFile(join(checkout, 'part.nc'), 'new');
  const artifacts = new ProjectArtifacts({
    trustedRoots: () => [join(folder, 'projects')],
    providerForAgentRoot: (root) => new NodeFsProvider(root) as never,
  });
  const read = async (text: string) => {
    const bytes = Buffer.from(text);
    const found = await artifacts.read(
      {
        projectId: 'p1',
        path: 'part.nc',
        digest: contentDigestOf(bytes),
        length: bytes.length,
        mediaType: 'text/x-gcode',
        contract: { id: 'gcode', version: 1 },
        selectedMember: 'part.nc',
      },
      new AbortController().signal,
    );
    return Buffer.from(found).toString();
  };
  // Both files have the same path, so the digest decides. "old" matches in the project itself;
  // "new" doesn't match there and is found in the checkout.
  expect(await Promise.all(['old', 'new'].map(read))).toEqual(['old', 'new']);
  // No file has this digest, so the search ends with an error after a fresh scan and a look into
  // each project found.
  await expect(read('other')).rejects.toThrow('MACHINE_ARTIFACT_NOT_FOUND');

  await writeFile(join(project, 'qiv.identity.json'), '{"projectId": "a0"}'); // as a merge brings it
  await rename(join(checkout, '../../p1'), join(checkout, '../../a0'));
  // The job still names "p1". "old" is found in the folder remembered for it, while "new" needs
  // the scan that finds "a0" and then its checkouts under that id.
  expect(await Promise.all(['old', 'new'].map(read))).toEqual(['old', 'new']);
});
