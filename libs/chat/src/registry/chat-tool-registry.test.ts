import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { JsonValue } from '@zorlen/core';
import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import type { ToolInvocation, ToolResult } from '../contract/index.ts';
import { openProject } from '../fixtures/project.ts';
import type { RpcDispatcher } from '../rpc/dispatcher.ts';
import { createChatToolRegistry } from './chat-tool-registry.ts';
import type { ShellClient } from './invoke-shell.ts';
import { withResultOffload } from './offload.ts';

/**
 * The space in the call id matters to a later test, where the id becomes part of a path. The
 * default signal never aborts, since nothing keeps its controller.
 */
function invocationOf(toolName: string, more: Partial<ToolInvocation> = {}): ToolInvocation {
  const { signal } = new AbortController();
  return { toolCallId: 'call 1', toolName, input: {}, signal, ...more };
}

/**
 * Answers with the input it was given, which shows what the schema let through.
 */
const shell = {
  inputSchema: z.object({ command: z.string() }),
  run: vi.fn(async ({ input }) => ({ status: 'finished', input })),
  isError: ({ status }) => status !== 'finished',
} satisfies ShellClient;

/**
 * Without more options there is no shell, no web and no machines, so their tools must come back as
 * unknown.
 */
function registryOf(more: Partial<Parameters<typeof createChatToolRegistry>[0]> = {}) {
  const dispatcher: RpcDispatcher = { dispatch: async () => ({ success: true }) };
  const recordFilesFor = () => ({ writeBinaryFile: async () => undefined });
  return createChatToolRegistry({ dispatcher, recordFilesFor, ...more });
}

test('asks each service for its own tools, and knows no others', async () => {
  const answering = (content: string) => ({
    invoke: async (): Promise<ToolResult> => ({ content, isError: false }),
  });
  const web = { search: async () => [], browse: async () => [] };
  const registry = registryOf({ web, machines: answering('machines') });
  // One input serves all three tools: the search reads the query, the browser the addresses.
  const input = { query: 'bolts', urls: ['https://example.com'] };
  for (const [toolName, content] of [
    ['web_search', []],
    ['web_browser', []],
    ['stop_machine', 'machines'],
  ] as const) {
    expect(await registry.invoke(invocationOf(toolName, { input }))).toMatchObject({ content });
    expect(await registryOf().invoke(invocationOf(toolName))).toMatchObject({
      content: { errorCode: 'TOOL_NOT_FOUND' },
    });
  }
  // "shell" is a tool whose client was not given, and "toString" makes sure that a name every
  // object inherits is not taken for a tool.
  for (const toolName of ['shell', 'toString']) {
    expect(await registry.invoke(invocationOf(toolName))).toEqual({
      content: { errorCode: 'TOOL_NOT_FOUND', message: `Unknown tool: ${toolName}` },
      isError: true,
    });
  }
});

test('commands run only for a run, whose folder is theirs', async () => {
  const registry = registryOf({ shell: () => shell });
  // The schema doesn't know "more" and strips it, so the last result below holds the command
  // alone.
  const input = { command: 'ls', more: true };
  expect(await registry.invoke(invocationOf('shell', { input }))).toMatchObject({
    content: { status: 'not-started', code: 'checkout-unavailable' },
    isError: true,
  });
  // The input is empty here, so the check of it fails although there is a run.
  expect(await registry.invoke(invocationOf('shell', { runId: 'r' }))).toMatchObject({
    content: { errorCode: 'TOOL_INPUT_VALIDATION_FAILED', validationErrors: [{ path: 'command' }] },
  });
  // Neither refusal may have reached the client, so this has to stand before the call that
  // succeeds.
  expect(shell.run).not.toHaveBeenCalled();
  expect(await registry.invoke(invocationOf('shell', { input, runId: 'r' }))).toEqual({
    content: { status: 'finished', input: { command: 'ls' } },
    isError: false,
  });
});

test('an aborted call ends at once, but a change tells first whether it has landed', async () => {
  // Held open by hand, so that the abort falls between the dispatch and its answer.
  const answer = Promise.withResolvers<{ readonly success: true }>();
  const dispatch = vi.fn(() => answer.promise);
  const registry = registryOf({ dispatcher: { dispatch } });
  const aborted = invocationOf('read_file', { signal: AbortSignal.abort(new Error('stopped')) });
  await expect(registry.invoke(aborted)).rejects.toThrow('stopped');
  // A signal that has aborted before the call must stop it before anything is sent.
  expect(dispatch).not.toHaveBeenCalled();

  const controller = new AbortController();
  const { signal } = controller;
  const call = (toolName: string, input: JsonValue) =>
    registry.invoke(invocationOf(toolName, { input, signal }));
  const reading = call('read_file', { targetFile: 'a' });
  const deleting = call('delete_file', { targetFile: 'a' });
  controller.abort(new Error('stopped'));
  // The read rejects while its answer is still pending.
  await expect(reading).rejects.toThrow('stopped');
  // The deletion has been sent and may still take effect, so its call waits for this answer in
  // spite of the abort.
  answer.resolve({ success: true });
  expect(await deleting).toEqual({ content: { success: true }, isError: false });
});

test('a long result goes into a file, and its beginning to the model', async () => {
  const { root, call, files } = await openProject();
  // Ten thousand lines of 5 characters make 50,000, which is more than the limit of 32,000 for a
  // whole result.
  const long = 'line\n'.repeat(10_000);
  const content = {
    short: 'x',
    long,
    exact: 'y'.repeat(2000),
    items: Array.from({ length: 2000 }, (_, index) => index),
    one: ['z'.repeat(5000)],
  };
  const invoke = withResultOffload(
    async () => ({ content, isError: false, approval: { interruptId: 'i' } }),
    () => files,
  );
  // The budget would admit anything, so it is the length alone that sends this result to a file.
  const budget = { left: 0, admit: vi.fn(() => true), charge: vi.fn() };
  const result = await invoke(invocationOf('grep', { resultBudget: budget }));
  const shown = result.content as Record<string, any>;
  expect(result.approval).toEqual({ interruptId: 'i' });
  const { path, characters } = shown['offloadedTo'];
  expect(characters).toBe(JSON.stringify(content).length);
  // The budget pays for what the model is shown and not for the full result.
  expect(budget.charge).toHaveBeenCalledExactlyOnceWith(JSON.stringify(shown).length);
  // The beginning is cut at 2000 characters and loses its last line break, which leaves 1999. Of
  // 50,000 characters, 48,001 are then not shown.
  expect(shown['long']).toBe(
    `${'line\n'.repeat(400).slice(0, -1)}\n\n[48001 more characters not shown. The full result is in ${path}; ` +
      'page it with read_file offset and limit, or grep it.]',
  );
  expect(shown).toMatchObject({ short: 'x', exact: content.exact, one: [/more characters/] });
  expect(shown['items'].length).toBeLessThan(2000);
  expect(shown['items'].slice(0, 3)).toEqual([0, 1, 2]);

  // In the file, long texts are taken out of the JSON and put below it with their line breaks
  // intact, so that paging and grep work on them by line.
  const stored = await readFile(join(root, path), 'utf8');
  expect(stored).toContain('"long": "[text block 1 below]"');
  expect(stored).toContain(`\n\n--- text block 1 (long) ---\n${long}`);
  expect(stored).toContain('--- text block 3 (one[0]) ---');
  // The two matches are the placeholder in the JSON and the heading of the block.
  expect(await call('grep', { pattern: 'text block 3', path })).toMatchObject({ totalMatches: 2 });
});

test('all that tests found wanting is told, and how much is missing where there is no room', async () => {
  const { files } = await openProject();
  // The hundred tests, at over 400 characters each, push every result past the limit, so only the
  // number of failures differs between the calls.
  const tell = async (failures: number, omittedFailures?: number) => {
    const row = { requirement: 'Six bolts fit.', reason: 'x'.repeat(400) };
    const content = {
      failures: Array.from({ length: failures }, (_, id) => ({ id, ...row })),
      tests: Array.from({ length: 100 }, (_, id) => ({ id, ...row })),
      ...(omittedFailures !== undefined && { omittedFailures }),
    };
    const invoke = withResultOffload(
      async () => ({ content, isError: false }),
      () => files,
    );
    const result = await invoke(invocationOf('test_model'));
    const { failures: told, omittedFailures: omitted } = result.content as Record<string, any>;
    return { told: told.length as number, omitted };
  };
  expect(await tell(15)).toEqual({ told: 15, omitted: undefined });
  expect(await tell(15, 3)).toEqual({ told: 15, omitted: 3 });
  const { told, omitted } = await tell(50, 3);
  expect(told).toBeGreaterThan(30);
  // The 3 failures left out earlier are added to those left out now: 50 + 3 = 53, however many are
  // told.
  expect(told + omitted).toBe(53);
});

test.for<[what: string, toolName: string, content: JsonValue, isError: boolean]>([
  ['failures', 'grep', { message: 'x'.repeat(50_000) }, true],
  ['pictures', 'screenshot', { images: [`data:image/png;base64,${'x'.repeat(50_000)}`] }, false],
  ['changes', 'edit_file', { diffStats: { modifiedContent: 'x'.repeat(50_000) } }, false],
])('%s stay whole, however long they are', async ([, toolName, content, isError]) => {
  const writeBinaryFile = vi.fn();
  const charge = vi.fn();
  // Nothing is admitted and no room is left, yet these results must come back unchanged.
  const resultBudget = { left: 0, admit: () => false, charge };
  const invoke = withResultOffload(
    async () => ({ content, isError }),
    () => ({ writeBinaryFile }),
  );
  expect(await invoke(invocationOf(toolName, { resultBudget }))).toEqual({ content, isError });
  expect(writeBinaryFile).not.toHaveBeenCalled();
  // They still count against the budget at their full length.
  expect(charge).toHaveBeenCalledWith(JSON.stringify(content).length);
});

test('a short result that the answer has no room for is stored, and shown whole if it can’t be', async () => {
  // As JSON this has 17 characters, so only the refusal of the budget can send it to a file.
  const content = [{ a: 1 }, { b: 2 }];
  const resultBudget = { left: 0, admit: () => false, charge: vi.fn() };
  const writeBinaryFile = vi.fn(async (): Promise<void> => undefined);
  const invoke = withResultOffload(
    async () => ({ content, isError: false }),
    () => ({ writeBinaryFile }),
  );
  expect(await invoke(invocationOf('web_search', { resultBudget }))).toMatchObject({ content });
  // The space in "call 1" has become a hyphen, and eight hex digits follow the id.
  expect(writeBinaryFile).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(/^\.qiv\/artifacts\/call-1-[0-9a-f]{8}__tool-result-txt\/result\.txt$/),
    new TextEncoder().encode(JSON.stringify(content, null, 2)),
  );
  // One failed write must not fail the call, since the tool has already done its work.
  writeBinaryFile.mockRejectedValueOnce(new Error('disk full'));
  expect(await invoke(invocationOf('web_search', { resultBudget }))).toMatchObject({ content });
});

test('a file comes in shorter pages where the answer has little room', async () => {
  const lines = Array.from({ length: 900 }, (_, index) => `width${index} = ${index}`);
  const { call } = await openProject({ a: lines.join('\n'), b: `${'x'.repeat(50_000)}\nc` });
  // Half of the 8000 characters left goes to one page, which makes its limit 4000.
  const budget = { left: 8000, admit: () => false, charge: vi.fn() };
  const read = (targetFile: string) => call('read_file', { targetFile }, { resultBudget: budget });
  const page = await read('a');
  // The page ends with a whole line, and endLine is the number of that line.
  expect(page['content']).toBe(lines.slice(0, page['endLine']).join('\n'));
  // No line is longer than 14 characters, so a page that takes all the lines that fit comes close
  // to 4000.
  expect(page['content'].length).toBeGreaterThan(3900);
  expect(page['content'].length).toBeLessThanOrEqual(4000);
  expect(page).toMatchObject({
    totalLines: 900,
    message: `Go on with offset ${page['endLine'] + 1}.`,
  });
  // The charge is for the JSON, where each line break takes two characters and the other fields
  // are added.
  expect(budget.charge.mock.calls[0]![0]).toBeLessThan(5000);
  // The first line alone is longer than a page, so it is cut at 4000 characters and the next page
  // starts after it.
  expect(await read('b')).toMatchObject({
    content: 'x'.repeat(4000),
    message: 'Line 1 is cut: it has 50000 characters. Go on with offset 2.',
  });
});
