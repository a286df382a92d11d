/*
 * Runs a real client against the server over a pair of linked in-memory transports, with the
 * application replaced by a stubbed dispatch. The tests follow a call in both directions: which
 * tools are listed, what reaches dispatch, and how its answer comes back as text, structured
 * content or an error. They also cover the callbacks for confirmation and progress. The last test
 * checks the identity text alone, without a server.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import {
  ElicitRequestSchema,
  type ClientCapabilities,
  type ElicitResult,
} from '@modelcontextprotocol/sdk/types.js';
import type { RpcAnswer } from '@zorlen/chat/contract';
import type { JsonObject } from '@zorlen/core';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  createServer,
  identityInstruction,
  type CadToolServerOptions,
  type HostTool,
} from './index.ts';

/**
 * Stands for a tool of the host, to show that its JSON Schema and annotations reach the client
 * unchanged.
 */
const pay: HostTool = {
  tool: { name: 'pay', description: 'Pays.', annotations: { destructiveHint: true } },
  inputSchema: { type: 'object', properties: { sum: { type: 'number' } }, required: ['sum'] },
};

/**
 * Each call makes its own server and client, with pay as the sole host tool. The given answer is
 * returned to every question, and the questions are kept so that a test can count them.
 */
async function connect(
  options: CadToolServerOptions,
  capabilities: ClientCapabilities = {},
  answer: ElicitResult = { action: 'cancel' },
) {
  const client = new Client({ name: 'agent', version: '1' }, { capabilities });
  const questions: unknown[] = [];
  // The client refuses a handler for elicitation unless it has declared that capability, so one is
  // set only then.
  if (capabilities.elicitation) {
    client.setRequestHandler(ElicitRequestSchema, async ({ params }) => {
      questions.push(params);
      return answer;
    });
  }
  const [near, far] = InMemoryTransport.createLinkedPair();
  const server = createServer(options, [pay]);
  await server.connect(near as never);
  await client.connect(far as never);
  onTestFinished(() => client.close());
  return { client, questions };
}

const answering = (answer: JsonObject) =>
  vi.fn<CadToolServerOptions['dispatch']>(async () => answer as unknown as RpcAnswer);

test('offers the tools that it is told to, and turns calls into those of the application', async () => {
  const dispatch = answering({ success: true, status: 'ready', targetFile: 'a.kcl' });
  const { client } = await connect({ dispatch, cadTools: ['export_model', 'evaluate_model'] });
  const { tools } = await client.listTools();
  // The tools are asked for as export, evaluate but listed as evaluate, export: the order is that
  // of cadToolNames, and host tools follow.
  expect(tools.map(({ name }) => name)).toEqual(['evaluate_model', 'export_model', 'pay']);
  expect(tools[2]).toMatchObject({
    inputSchema: pay.inputSchema,
    annotations: { destructiveHint: true },
  });
  // test_model is not among the offered tools, so the instructions must not send the agent to it.
  expect(client.getInstructions()).not.toContain('test_model');

  const called = await client.callTool({
    name: 'evaluate_model',
    arguments: { targetFile: 'a.kcl' },
  });
  // The success flag only steers the server and is taken out of the fields that the client gets.
  expect(called.structuredContent).toEqual({ status: 'ready', targetFile: 'a.kcl' });
  // Without targetFile the input check fails. The list of calls below shows that dispatch never
  // saw this one.
  const wrong = await client.callTool({ name: 'evaluate_model', arguments: {} });
  expect(wrong).toMatchObject({ isError: true });
  await client.callTool({ name: 'export_model', arguments: { targetFile: 'a.kcl', to: 'step' } });
  // Only exportModel gets the toolCallId among its arguments. The id is random, so the expected
  // value is read from the options of that same call.
  expect(dispatch.mock.calls.map(([call]) => call)).toEqual([
    { rpcName: 'evaluateModel', args: { targetFile: 'a.kcl' } },
    {
      rpcName: 'exportModel',
      args: { targetFile: 'a.kcl', to: 'step', toolCallId: dispatch.mock.calls[1]![1].toolCallId },
    },
  ]);
});

test('tells refusals with the beginning of their details', async () => {
  const refusal = { success: false, errorCode: 'validationError', message: 'No.' };
  const { client } = await connect({
    dispatch: answering({ ...refusal, rawOutput: 'x'.repeat(1e5) }),
  });
  const { content, isError } = await client.callTool({ name: 'pay', arguments: { sum: 1 } });
  expect(isError).toBe(true);
  const [{ text }] = content as [{ text: string }];
  // The text starts with the code and message, and the details hold just the remaining fields. The
  // 100,000 characters of rawOutput are cut, which the closing ellipsis marks.
  expect(text).toMatch(/^validationError: No\.\n\{"rawOutput":"x+…$/);
  expect(text.length).toBeLessThan(10_000);
});

test('links the files of screenshots, or holds the images', async () => {
  const image = { view: 'model', mimeType: 'image/webp', path: '/tmp/a b.webp' };
  const dataUrl = 'data:image/webp;base64,AAAA';
  const dispatch = answering({ success: true, images: [{ ...image, dataUrl }] });
  const call = { name: 'screenshot', arguments: { targetFile: 'a.kcl' } };
  const linked = await (await connect({ dispatch })).client.callTool(call);
  // The dataUrl is gone from the structured content, so the image data is not sent along with a
  // link.
  expect(linked.structuredContent).toEqual({ images: [image] });
  // The space in the path stays as it is in the text but becomes %20 in the URI.
  expect(linked.content).toEqual([
    {
      type: 'text',
      text: 'Captured model. Open each local image with your image-viewing tool:\nmodel: /tmp/a b.webp',
    },
    {
      type: 'resource_link',
      uri: 'file:///tmp/a%20b.webp',
      name: 'model screenshot',
      mimeType: 'image/webp',
    },
  ]);
  const { client } = await connect({ dispatch, screenshotImages: 'inline' });
  const inline = await client.callTool(call);
  expect(inline.content).toContainEqual({ type: 'image', mimeType: 'image/webp', data: 'AAAA' });
});

test('asks people only where the client can show a form', async () => {
  const outcomes: unknown[] = [];
  const dispatch: CadToolServerOptions['dispatch'] = async (_, { confirm }) => {
    outcomes.push(await confirm?.({ message: 'Pay 5?', label: 'Pay' }));
    return { success: true };
  };
  const call = { name: 'pay', arguments: { sum: 5 } };
  // Each row is a client's capabilities and its reply. The last two can show no form, so confirm
  // is undefined and their 'accept' is never asked for.
  for (const [capabilities, answer] of [
    [{ elicitation: {} }, { action: 'accept', content: { approve: true } }],
    [{ elicitation: { form: {} } }, { action: 'accept', content: { approve: false } }],
    [{ elicitation: { form: {} } }, { action: 'decline' }],
    [{ elicitation: { form: {} } }, { action: 'cancel' }],
    [{ elicitation: { url: {} } }, { action: 'accept' }],
    [{}, { action: 'accept' }],
  ] as const) {
    const { client, questions } = await connect({ dispatch }, capabilities, answer as ElicitResult);
    await client.callTool(call);
    // An undefined outcome means that confirm was absent, and then the client must have received
    // no question, even where it has a handler.
    expect(questions).toHaveLength(outcomes.at(-1) === undefined ? 0 : 1);
  }
  expect(outcomes).toEqual(['approved', 'denied', 'denied', 'cancelled', undefined, undefined]);
});

test('progress never goes back', async () => {
  const dispatch: CadToolServerOptions['dispatch'] = async (_, { progress }) => {
    for (const value of [1, 3, 2]) progress?.({ progress: value, message: `${value}` });
    return { success: true };
  };
  const { client } = await connect({ dispatch });
  const onprogress = vi.fn();
  await client.callTool({ name: 'pay', arguments: { sum: 5 } }, undefined, { onprogress });
  // The 2 comes after 3 and is dropped.
  expect(onprogress.mock.calls.map(([{ progress }]) => progress)).toEqual([1, 3]);
});

test('tells which program runs the server, as far as there is room', () => {
  const launch = {
    source: 'installed',
    path: '/usr/bin/qiv',
    skipped: [{ version: '0.9.0', path: '/old/qiv' }, {}],
    plugin: 'tools',
    runtime: 'Node.js 26',
  } as const;
  // The second skipped entry has neither version nor path, so it appears only in the count, as "1
  // more".
  expect(identityInstruction({ version: '1.2.0', launch })).toMatch(
    /^Qiv CLI 1\.2\.0 \(installed qiv at \/usr\/bin\/qiv; installed qiv 0\.9\.0 at \/old\/qiv and 1 more skipped\) started by plugin tools on Node\.js 26; server @zorlen\/cad-tool-server [\d.]+\.$/,
  );
  // This path has 501 characters. The text then leaves out the paths, that of the skipped program
  // too, but keeps the versions.
  const path = `/${'long/'.repeat(100)}`;
  expect(identityInstruction({ version: '1.2.0', launch: { ...launch, path } })).toContain(
    '(installed qiv; installed qiv 0.9.0 and 1 more skipped)',
  );
});
