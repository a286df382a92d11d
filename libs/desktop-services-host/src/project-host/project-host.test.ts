/*
 * Drives a project host from outside, with a played agent in place of the real one, to check when
 * a project closes, stays open or makes way for another. Pages attach by generation and send run
 * commands over a channel, while releases and quits reach the host as messages. The order of
 * closing is read from the agent's events and what the host tells from frames. Through
 * agent.projects the tests also reach what the host handed to the agent, such as its checkouts and
 * file system.
 */
import type { CommandAnswer } from '@zorlen/agent-host/contract';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { expect, test } from 'vitest';
import { openHost } from '../fixtures/open-host.ts';
import { playAgent, type PlayedAgent } from '../fixtures/played-agent.ts';

async function openProject(agent: PlayedAgent = playAgent()) {
  const { openAgentHost } = agent;
  const stage = await openHost({ parts: () => ({ openAgentHost }) });
  const { project, host, connect, configure, answerTo } = stage;
  configure();
  return {
    ...stage,
    agent,
    async openPage(attachmentGeneration: string, projectId = 'p') {
      const { farEnd } = connect('agentHost', {
        workspaceRoot: project,
        projectId,
        attachmentGeneration,
      });
      const client = createChannelClient({ port: wrapMessagePort(farEnd) });
      // Where the host can't open the project, this wait rejects, and so does openPage. Two tests
      // below count on that.
      await client.ready;
      // The run id serves as the command id too, so each command in a test has a run id of its
      // own.
      return (type: string, chatId: string, runId: string) =>
        client.call(type, {
          commandId: runId,
          payload: { chatId, runId },
        }) as Promise<CommandAnswer>;
    },
    // Always names project 'p', the default of openPage, so a page opened for another project
    // can't be released with this. The answer is found by the request id: release(1) waits for the
    // one to "release-1".
    release(attachmentGeneration: number) {
      const requestId = `release-${attachmentGeneration}`;
      host.receive(
        {
          type: 'agent-host-release',
          requestId,
          workspaceRoot: project,
          projectId: 'p',
          attachmentGeneration,
        },
        [],
      );
      return answerTo(requestId);
    },
  };
}

test('a released project closes in order once its runs are over', async () => {
  const { agent, project, openPage, release } = await openProject();
  const send = await openPage('1');
  expect(await send('start', 'chat', 'a')).toMatchObject({ status: 'applied' });
  expect(await send('start', 'other', 'refused')).toMatchObject({ status: 'refused' });
  // Not awaited yet, since the answer comes only after run a has ended. The refused run is not
  // among those followed.
  const released = release(1);
  await expect.poll(() => agent.events).toEqual(['follow chat: a']);
  expect(agent.projects[0]!.admitting()).toBe(false);
  await send('resume', 'chat', 'b'); // nothing that begins now is waited for
  agent.endRun('a');
  expect(await released).toMatchObject({ type: 'agent-host-released' });
  // The run comes first, then the launcher, then the tools. Run b was never ended, and the release
  // was answered all the same.
  expect(agent.events).toEqual(['follow chat: a', 'close launcher', 'close tools']);
  const { parameters } = agent.projects[0]!;
  expect(() => parameters.open(project, 'box.ts')).toThrow('closing'); // nobody would close it
});

test('a quit stops the agents that still work', async () => {
  const { openPage, host, frames } = await openProject();
  const send = await openPage('1');
  await send('start', 'chat', 'a');
  // Unlike the release above, nothing in this test ends run a, so the quit has to reach its answer
  // without that.
  host.receive({ type: 'quiesce' }, []);
  await expect.poll(() => frames).toContainEqual({ type: 'quiesced', status: 'quiesced' });
});

test('a page that comes back keeps the project open', async () => {
  const { agent, openPage, release } = await openProject();
  const send = await openPage('1');
  await send('start', 'chat', 'a');
  const released = release(1);
  // The release must already be waiting for the run when the second page comes, or the test would
  // not show that a release under way can be overtaken.
  await expect.poll(() => agent.events).toHaveLength(1);
  await openPage('2');
  expect(await released).toMatchObject({ type: 'agent-host-released' });
  expect(agent.projects[0]!.admitting()).toBe(true);
  agent.endRun('a');
  expect(await send('start', 'chat', 'b')).toMatchObject({ status: 'applied' });
  // Run a has ended, yet no closing followed: the one event is still that the run was followed.
  // Generation 1 was answered as released while the project stayed open for generation 2.
  expect(agent.events).toHaveLength(1);
});

test('tells everything that a project could not release', async () => {
  const agent = playAgent({ failures: ['launcher', 'tools'] });
  const { openPage, release } = await openProject(agent);
  await openPage('1');
  expect(await release(1)).toMatchObject({
    type: 'agent-host-release-failed',
    message: 'The project host could not release every resource.',
  });
  // The tools are closed even though the launcher failed before them. One failure doesn't cut the
  // rest short.
  expect(agent.events).toEqual(['close launcher', 'close tools']);
});

test('a quit tells what could not be saved', async () => {
  const { frames, host, openPage } = await openProject(playAgent({ failures: ['tools'] }));
  await openPage('1');
  host.receive({ type: 'quiesce' }, []);
  // A quit passes on the failure's own words, where a release answers with a general message. The
  // comparison is with all frames, so nothing else may have been told.
  const outcome = { type: 'quiesced', status: 'failed', messages: ['tools is stuck'] };
  await expect.poll(() => frames).toEqual([outcome]);
});

test('another project in the same folder gets a host of its own, after the former one', async () => {
  const { agent, openPage } = await openProject();
  await openPage('1', 'old');
  await openPage('2', 'new');
  expect(agent.projects.map(({ projectId }) => projectId)).toEqual(['old', 'new']);
  // Just one pair of closings, that of the old project, and it is complete by the time the new
  // page is ready.
  expect(agent.events).toEqual(['close launcher', 'close tools']);
});

test('ends at once, although a former project in the folder still waits for a run', async () => {
  const { agent, host, openPage } = await openProject();
  const send = await openPage('1', 'old');
  await send('start', 'chat', 'a');
  // The expectation is attached before the host is disposed of, so that the rejection finds a
  // handler. The new page waits here for the old project, whose run a never ends.
  const refused = expect(openPage('2', 'new')).rejects.toThrow('closed');
  await expect.poll(() => agent.events).toEqual(['follow chat: a']);
  await host.dispose();
  await refused;
});

test('a project whose agent does not open leaves nothing open', async () => {
  const agent = playAgent();
  const { project, openPage } = await openProject({
    ...agent,
    async openAgentHost(opened) {
      // The played agent notes the project first, which lets the test reach its file system
      // afterwards. The checkout is set before the throw, so the failed opening has a run's folder
      // to let go of as well.
      await agent.openAgentHost(opened);
      opened.checkouts.set('a', { mode: 'candidate', cwd: `${opened.workspaceRoot}-run` });
      throw new Error('broken');
    },
  });
  await expect(openPage('1')).rejects.toThrow('closed');
  expect(() => agent.projects[0]!.fileSystem.open(`${project}-run`)).toThrow('unadmitted');
});

test('serves the folders of candidate runs as long as one of them works there', async () => {
  const { agent, folder, project, frames, openPage } = await openProject();
  await openPage('1');
  const { checkouts, parameters, fileSystem, useFileSystem } = agent.projects[0]!;
  const cwd = join(folder, '.qiv/checkouts/p/a');
  await mkdir(cwd, { recursive: true });
  await writeFile(join(cwd, 'part'), 'solid');
  const open = () => fileSystem.open(cwd);
  // A live run doesn't get its folder admitted, unlike the candidate runs below.
  checkouts.set('live', { mode: 'live', cwd });
  expect(open).toThrow('unadmitted');
  checkouts.set('a', { mode: 'candidate', cwd });
  checkouts.set('b', { mode: 'candidate', cwd });
  // Both candidates work in the same folder, so it stays open for b when a goes. Only the end of b
  // begins the release.
  checkouts.delete('a');
  expect(await open().readFile('part', 'utf8')).toBe('solid');
  // Gives the release an actor to close in this folder. It is done by the time the folder is no
  // longer admitted.
  const actor = parameters.open(cwd, 'part');
  checkouts.delete('b');
  expect(open).not.toThrow(); // the last write may still be under way
  const known = { workspaceRoot: cwd, projectRoot: project };
  expect(frames).not.toContainEqual({ type: 'checkout-released', ...known });
  await eventually(() => expect(open).toThrow('unadmitted'));
  expect(actor.getSnapshot().status).toBe('done');
  expect(frames[0]).toEqual({ type: 'checkout-registered', ...known }); // else there is no kernel host for it
  expect(frames).toContainEqual({ type: 'checkout-released', ...known });

  // The folder is admitted again just while the callback runs. Throwing the text it read shows two
  // things at once: the read worked, and a failing callback passes its error on and still gives
  // the folder up.
  const reading = useFileSystem({ kind: 'linked', root: cwd }, async (files) => {
    expect(files.capabilities.largeObjectSources).toBe(true);
    throw new Error(await files.readFile('part', 'utf8'));
  });
  await expect(reading).rejects.toThrow('solid');
  expect(open).toThrow('unadmitted');
});
