import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { emptyChatLedger, foldReadAnswer } from '@zorlen/agent-host/contract';
import { playRegistry } from '@zorlen/chat/testing';
import { eventually } from '@zorlen/core/testing';
import { resultOf, startModelServer, type Rule } from '@zorlen/model-server';
import { projectManifestSchemaUrl } from '@zorlen/project';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test, vi } from 'vitest';
import { agentProtocol } from '../agent-channel.ts';
import { openHost } from '../fixtures/open-host.ts';
import { openProjectAgent } from './open-project-agent.ts';
import { ownAgent } from './own-agent.ts';

/** Looks a size up, installs a package, and writes a model with both. Each step needs the one before. */
const nutHolder: Rule = (request) => {
  const call = (name: string, input: object) => ({ calls: [{ name, input }] });
  const found = resultOf(request, 'web_search');
  if (!found) return call('web_search', { query: 'width of an M5 nut' });
  const pages = resultOf(request, 'web_browser');
  if (!pages) return call('web_browser', { urls: [found[0].url] });
  const installed = resultOf(request, 'install_packages');
  if (!installed) return call('install_packages', { add: ['nuts'] });
  if (installed.packages !== 1) return { text: 'The package is not there.' };
  const written = resultOf(request, 'create_file');
  const [width] = /\d+(?= mm)/.exec(pages[0].text)!;
  const content = `width = ${width};`;
  return written
    ? { text: written.message }
    : call('create_file', { targetFile: 'nut.scad', content });
};

test('the agent looks things up, installs packages, and names the first model the main one', async () => {
  const registry = await playRegistry({ name: 'nuts', version: '1.0.0' });
  vi.stubEnv('npm_config_registry', registry.url);
  const server = await startModelServer([nutHolder], {
    web: {
      search: (query) => [{ title: query, url: 'https://example.com/nuts' }],
      page: (url) => (url.endsWith('/nuts') ? 'An M5 nut is 8 mm wide.' : 'Nothing.'),
    },
  });
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await Promise.all([registry.close(), server.close()]);
  });
  const { project, host, connect } = await openHost({
    parts: (services) => ({
      openAgentHost: (opened) =>
        openProjectAgent(opened, { qiv: ownAgent({ project: opened, services, release: '1' }) }),
    }),
  });
  const manifest = join(project, 'qiv.json');
  await writeFile(manifest, JSON.stringify({ $schema: projectManifestSchemaUrl, name: 'Nuts' }));
  const cloud = { origin: server.url, token: 'mine' };
  const gateway = { gateway: server.url, funding: 'unfunded', cloud } as const;
  host.receive({ type: 'agent-host-configuration', ...gateway }, []);
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const port = wrapMessagePort(farEnd);
  const page = createChannelClient({ port, protocolSchemas: agentProtocol });
  await page.call('start', {
    commandId: 'start',
    payload: {
      chatId: 'chat',
      runId: 'run',
      message: { id: 'm', role: 'user', content: 'Hold an M5 nut.' },
      trigger: 'submit',
      configuration: {
        model: { modelId: 'm', providerKind: 'anthropic', contextWindow: 100_000 },
      },
    },
  });
  await eventually(async () => {
    const answer = await page.call('read', { chatId: 'chat', cursor: 0, limit: 1000 });
    const folded = foldReadAnswer(emptyChatLedger, answer);
    const run = folded.kind === 'folded' ? folded.ledger.runs.get('run') : undefined;
    expect(run).toMatchObject({ lifecycle: 'completed' });
  });
  expect(await readFile(join(project, 'nut.scad'), 'utf8')).toBe('width = 8;');
  expect(JSON.parse(await readFile(manifest, 'utf8'))).toMatchObject({
    assets: { main: { entryPath: 'nut.scad' } },
  });
});
