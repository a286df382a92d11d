/*
 * Plays an agent and a person against a bench machine that listens on a local UDP port.
 * `openWorkshop` sets up a project, binds the machine through the person's page and gives the
 * agent a tool registry over the same machines part, so what one side does is seen by the other.
 * The tests call tools as the agent would, answer as the person, and then read `bench.commands` to
 * see what really reached the machine. Both need the workshop's wait for the ready state, since a
 * bound machine need not have been heard from yet.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ToolInvocation } from '@zorlen/chat';
import type { JsonValue } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { InternalAuthority, NodeFsProvider } from '@zorlen/filesystem';
import { wrapMessagePort } from '@zorlen/rpc';
import { createLazyMachineFacet, type MachineJob } from '@zorlen/runtime/machines';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Bench, freeUdpPort } from '../../../../packages/machine-host/src/fixtures/bench.ts';
import { createConnection } from '../fixtures/connection.ts';
import { startKernelHost } from '../fixtures/start-kernel-host.ts';
import { createHostToolRegistry } from '../tools/host-tool-registry.ts';
import { machineToolsOf } from './agent-tools.ts';
import { createMachinesPart } from './machines-part.ts';

const port = await freeUdpPort(); // the driver reads it when it is loaded
process.env['QIV_BENCH_PORT'] = String(port);
process.env['QIV_SECRETS'] = 'file';
/**
 * Imported here and not at the top, because static imports are evaluated before any line of this
 * module and the driver would miss the port set above.
 */
const { benchMachine } =
  await import('../../../../packages/machine-host/src/fixtures/bench-driver.ts');

/** A project with a model, a bench machine that is bound, the agent's tools, and a person's page. */
async function openWorkshop() {
  // Resolved, so that the root that is admitted and trusted has the same spelling as the paths
  // found beneath it.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-workshop-')));
  const workspaceRoot = join(folder, 'project');
  await mkdir(workspaceRoot);
  const files = {
    'qiv.identity.json': '{"projectId": "p"}',
    'part.nc': 'G1 X1\n'.repeat(3),
    'plate.js': `
      const { cuboid } = require('@jscad/modeling').primitives;
      module.exports = { main: () => cuboid({ size: [10, 10, 1], center: [0, 0, 0.5] }) };`,
  };
  for (const [path, text] of Object.entries(files))
    await writeFile(join(workspaceRoot, path), text);
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(workspaceRoot);
  const kernelHost = startKernelHost(authority, workspaceRoot);
  onTestFinished(async () => {
    await authority.close();
    await rm(folder, { recursive: true });
  });
  const part = createMachinesPart({
    services: {
      log: vi.fn(),
      trustedRoots: () => [workspaceRoot],
      providerForAgentRoot: (root) => new NodeFsProvider(root) as never,
      isReviewingQuit: () => false,
    },
    storeRoot: join(folder, 'machines'),
    loadProviders: async () => [benchMachine()],
  });
  onTestFinished(() => part.close());
  const bench = new Bench();
  onTestFinished(() => bench.stop());
  await bench.start(port);

  const { hostEnd, farEnd } = createConnection();
  void part.serve(hostEnd);
  const { facet: page, close } = createLazyMachineFacet(
    { available: true, connect: () => wrapMessagePort(farEnd) },
    'Test',
  );
  onTestFinished(close);
  // Besides failing early, this narrows the type of `page` to the one with machines.
  if (!page.available) return expect.fail();
  for await (const event of page.discover({ providerId: 'test.bench', configuration: {} })) {
    if (event.type !== 'found') continue;
    const begun = await page.beginBinding({ candidate: event.candidate, name: 'Bench' });
    // The bench must ask for an access code; being bound at once would skip the step that is
    // tested here.
    if (begun.status === 'bound') return expect.fail();
    const { ceremonyId } = begun;
    // The code goes to the part directly and not through the page, with the id of the ceremony
    // that the page began.
    await part.completeBinding({ ceremonyId, accessCode: '12345678' } as never);
    // One machine is enough, and leaving the loop ends the discovery.
    break;
  }
  await eventually(async () => {
    const [entry] = (await page.list({})).entries;
    expect(entry?.snapshot.state.status).toBe('ready');
    expect(entry?.freshness).toBeUndefined();
  });

  const registry = createHostToolRegistry({
    workspaceRoot,
    projectId: 'p',
    fileSystem: authority,
    checkouts: new Map(),
    parameters: undefined as never,
    runtimeClientFor: async () => kernelHost,
    openMachineTools: machineToolsOf(part),
  });
  onTestFinished(() => registry.dispose());
  let calls = 0;
  // Calls a tool as the agent does and gives its content alone. `more` is spread last, so a test
  // can add `approve` or replace the id of the call.
  const call = async (
    toolName: string,
    input: JsonValue = {},
    more: Partial<ToolInvocation> = {},
  ): Promise<any> => {
    const { signal } = new AbortController();
    // Numbered, so that two calls are never taken for the same one unless a test gives the id
    // itself.
    const toolCallId = `call-${(calls += 1)}`;
    const { content } = await registry.invoke({ toolCallId, toolName, input, signal, ...more });
    return content;
  };
  return { bench, page, call, workspaceRoot };
}

/** A person who answers at once, as they did before a run went on. */
function answering(outcome: 'approved' | 'denied') {
  const asked: string[] = [];
  const approve = Object.assign(
    async ({ prompt }: { prompt: string }) => {
      asked.push(prompt);
      return { interruptId: 'i', outcome };
    },
    { recall: async () => undefined },
  );
  return { asked, approve };
}

test('the agent looks at machines, and uses a control once the person has agreed', async () => {
  const { bench, call } = await openWorkshop();
  expect(await call('list_machines')).toBe(
    'Bound machines:\n- bench: Bench (Test bench Bench machine), ready',
  );
  const told = await call('get_machine');
  expect(told).toContain(
    '- controller bench.wave {times: number 1..3}: Wave. Needs a person’s approval; you may ask.',
  );
  expect(told).toContain('- motion motion.home: Home. Moves the carriage');
  expect(await call('get_machine', { machineId: 'other' })).toMatchObject({
    errorCode: 'MACHINE_TOOL_ERROR',
    message: 'No machine other is bound. Bound machines: bench (Bench).',
  });

  // The same request is made three times: with no way to ask it is refused, with a person who
  // declines it is declined, and only the approved one is done.
  const wave = { componentId: 'controller', action: 'bench.wave', parameters: { times: 2 } };
  expect(await call('machine_action', wave)).toMatchObject({ status: 'refused' });
  const refusing = answering('denied');
  const declined = await call('machine_action', wave, { approve: refusing.approve });
  expect(declined.message).toContain('declined “Wave”');
  expect(refusing.asked).toEqual(['Wave ({"times":2}) on Bench?']);
  const { approve } = answering('approved');
  expect(await call('machine_action', wave, { approve })).toMatchObject({ status: 'done' });
  // Homing moves the carriage, and for that an approval given through the agent is not enough: the
  // call is refused although `approve` would say yes.
  const home = { componentId: 'motion', action: 'motion.home' };
  expect(await call('machine_action', home, { approve })).toMatchObject({
    status: 'refused',
    code: 'MACHINE_ACTION_PERSON_REQUIRED',
  });
  // Both calls have the same id on purpose. Each must still stop the machine, so a repeated id may
  // not be answered from the earlier call.
  for (const toolCallId of ['functions.stop_machine:0', 'functions.stop_machine:0']) {
    expect(await call('stop_machine', {}, { toolCallId })).toMatchObject({ status: 'done' });
  }
  // A number is no machine id, so the input is turned down before the tool acts, and no third stop
  // follows.
  expect(await call('stop_machine', { machineId: 3 })).toMatchObject({
    errorCode: 'TOOL_INPUT_VALIDATION_FAILED',
    validationErrors: [{ path: 'machineId' }],
  });
  // One wave out of three requests, no homing, and both stops.
  expect(bench.commands).toEqual(['bench.wave', 'stop', 'stop']);
});

test('the agent plans a print of a model, the person accepts it, and the machine runs it', async () => {
  const { bench, page, call, workspaceRoot } = await openWorkshop();
  bench.faults = { linesAtOnce: 100_000 };
  // Given as `artifact`, the model is taken for a finished program and turned down by its
  // extension. Given as `targetFile` further down, it is sliced first.
  expect(await call('check_job', { artifact: 'plate.js' })).toMatchObject({
    message: 'Bench accepts gcode (.gcode, .nc); plate.js is not one of them.',
  });
  expect(await call('check_job', { artifact: 'part.nc', plate: 'rough' })).toMatchObject({
    message: `plate "rough" is not one of Bench's plates: smooth.`,
  });
  // The job is ready although the machine isn't homed: the check names what a person has to do
  // about it.
  expect(await call('check_job', { artifact: 'part.nc' })).toMatchObject({
    status: 'ready',
    checks: [{ id: 'homed', remedy: 'a person: “Home” in the Machines panel' }],
  });

  await mkdir(join(workspaceRoot, '.qiv', 'machines'), { recursive: true });
  // `activeProfile` is a key of `profiles`, while the job reports the profile's `name`, here
  // 'Mine'. Its preset must show up in the plan below.
  const settings = {
    version: 1,
    typeId: 'test.bench',
    activeProfile: 'default',
    profiles: {
      default: {
        name: 'Mine',
        configurations: { 'qiv.slicing': { version: '1', values: { preset: 'draft' } } },
      },
    },
  };
  // The file is named after the machine's type, the same as `typeId` within it.
  await writeFile(
    join(workspaceRoot, '.qiv', 'machines', 'test.bench.json'),
    JSON.stringify(settings),
  );
  const requested = await call('request_job', { targetFile: 'plate.js' });
  expect(requested).toMatchObject({
    state: 'awaiting-approval',
    program: { facts: { process: 'fff', layers: 4 } }, // a millimetre in layers of 0.24
    machinePreferences: { profileName: 'Mine', applied: { preset: 'draft' } },
  });
  expect(requested.message).toMatch(/“Print plate\.gcode on Bench\? 4 layers, /);
  const checked = await call('check_job', { targetFile: 'plate.js' });
  expect(checked.program.name).toBe('plate.gcode');
  // Planning and checking send nothing to the machine; the commands come only after the person's
  // acceptance.
  expect(bench.commands).toEqual([]);

  // The person's side: the page lists the job the agent has requested, and the answer repeats the
  // digest of the prepared program, which ties the acceptance to that very plan.
  const [job] = (await page.listJobs({})) as readonly MachineJob[];
  await page.resolveJob({
    jobId: job!.jobId,
    resolution: {
      decision: 'accept',
      preparedDigest: job!.prepared!.preparedDigest,
      attestations: ['work-area-clear'],
    },
  });
  // The run goes on in the background after the acceptance, so the agent's view is asked for until
  // it tells of the end. The second pattern has no `m` flag, so the job must be on the last line
  // of the text.
  await eventually(async () => {
    const told = await call('get_machine');
    expect(told).toMatch(/^Run .*: plate\.gcode completed/m);
    expect(told).toMatch(/Latest jobs:\n.*: plate\.gcode, run completed$/);
  });
  // The program is stored on the machine before it is run, and neither happens twice.
  expect(bench.commands).toEqual(['store', 'run']);
});
