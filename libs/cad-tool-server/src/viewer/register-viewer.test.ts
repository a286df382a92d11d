/*
 * Connects clients with different names and extensions to a server that offers only the viewer's
 * tools. It checks which tools each client is offered and how show_model words its answer for it.
 * The stub viewer has shareLink but no other optional method, which decides the expected names.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import { expect, onTestFinished, test } from 'vitest';
import { createServer, type ShownModel, type ViewerSupport } from '../index.ts';

const nothing = async () => ({});

async function connect(name: string, extensions?: object, model: ShownModel = { path: 'a.kcl' }) {
  const viewer: ViewerSupport = {
    page: async () => '<!doctype html>',
    modelExtensions: ['kcl'],
    showModel: async () => model,
    viewState: nothing,
    read: nothing,
    sync: nothing,
    captureReply: nothing,
    shareLink: nothing,
  };
  const [near, far] = InMemoryTransport.createLinkedPair();
  const dispatch = async () => ({ success: true as const });
  // With no tools for models, the listed names are exactly those of the viewer and can be compared
  // as a whole.
  await createServer({ dispatch, viewer, cadTools: [] }).connect(near as never);
  const capabilities = extensions ? { extensions } : {};
  const client = new Client({ name, version: '1' }, { capabilities: capabilities as never });
  await client.connect(far as never);
  onTestFinished(() => client.close());
  const { tools } = await client.listTools();
  return { client, names: tools.map((tool) => tool.name), tools };
}

const page = { 'io.modelcontextprotocol/ui': {} };

test('offers each client what it can show', async () => {
  const forAll = ['show_model', 'view_state'];
  const forPages = ['app_read', 'app_sync', 'app_capture_reply', 'app_share_link'];
  // A client without the page extension sees neither the app tools nor open_model_file.
  expect((await connect('terminal')).names).toEqual(forAll);
  const { names, tools, client } = await connect('editor', page);
  expect(names).toEqual([...forAll, ...forPages]);
  expect(tools.at(-1)!['_meta']).toMatchObject({ ui: { visibility: ['app'] } });
  // The page's address is taken from the metadata of show_model, as a client would find it, and
  // then read.
  const { resourceUri: uri } = (tools[0]!['_meta'] as { ui: { resourceUri: string } }).ui;
  expect(await client.readResource({ uri })).toMatchObject({
    contents: [{ text: '<!doctype html>' }],
  });
  // The name matters here: it contains "openai", and only such clients get open_model_file.
  expect((await connect('openai-mcp', page)).names).toContain('open_model_file');
});

test.each([
  [undefined, { path: 'a.kcl', viewerUrl: 'http://x/' }, 'Open a.kcl in the Qiv viewer: http://x/'],
  [
    undefined,
    { path: 'a.kcl' },
    'Rendered a.kcl for the Qiv viewer, but this session runs no viewer page. Use screenshot to look at it.',
  ],
  [
    page,
    { sourceFile: 'b.kcl', path: 'a.kcl', hint: 'It moves.' },
    'Showing b.kcl in the Qiv viewer.\nIt moves.',
  ],
])('tells a client with %j of %j', async (extensions, model, text) => {
  const { client } = await connect('client', extensions, model);
  const answer = await client.callTool({ name: 'show_model', arguments: {} });
  expect(answer).toMatchObject({ content: [{ text }], structuredContent: model });
  // One more than the 64 parts that may be marked at once.
  const wrong = { name: 'show_model', arguments: { select: Array(65).fill('a') } };
  expect(await client.callTool(wrong)).toMatchObject({ isError: true });
});
