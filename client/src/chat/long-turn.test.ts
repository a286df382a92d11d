/*
 * Drives the real app through a chat longer than the page draws at once and checks what stays in
 * view. A played engine first writes the long chat into the project folder, then the app starts
 * against a local model server whose two rules stand in for the model. The rules tell the cases
 * apart by the words of the last wish. Two promises hold the model's second step back, so that the
 * test can turn the wheel in the middle of a run and only then let it go on.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { AgentLauncher, createNodeChatStore } from '@zorlen/agent-host';
import { createPlayedEngine } from '@zorlen/agent-host/testing';
import { getOwn } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { startModelServer, wishOf, type Rule } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

const ANSWERS = 90; // more than the page shows at once
const CALLS = 4;

test('the end of a long chat stays in view unless the person reads further up, and so does who waits for them', async () => {
  // Gates by the words of the wish. 'Read' has none, so its run goes through without a stop.
  const scrolled = {
    'Read again': Promise.withResolvers<void>(),
    'Read on': Promise.withResolvers<void>(),
  };
  // Gives undefined for all other wishes, which leaves them to the rule after it. Nothing here
  // answers the question, so that chat goes on waiting through the rest of the test.
  const asks: Rule = (request) => {
    if (wishOf(request) !== 'Ask me') return undefined;
    const input = { questions: [{ question: 'How thick?' }] };
    return { calls: [{ name: 'ask_questions', input }] };
  };
  const readsLineByLine: Rule = async (request) => {
    const since = request.messages.findLastIndex(({ role }) => role === 'user');
    const calls = request.messages.slice(since).filter(({ role }) => role === 'tool').length;
    if (calls === CALLS) return { text: `Done: ${wishOf(request)}.` };
    // Held after the first result: one step is on the page by then, and three more answers are
    // still to come below it.
    if (calls === 1) await getOwn(scrolled, wishOf(request))?.promise;
    const input = { targetFile: 'notes.txt', offset: calls + 1, limit: 1 };
    return { calls: [{ name: 'read_file', input }] };
  };
  const server = await startModelServer([asks, readsLineByLine]);
  onTestFinished(server.close);
  const home = createHomeFolder();
  // Vitest runs these callbacks in reverse order, so the app quits before its folder is removed,
  // and the server closes last. The removal is tried again as long as files are still held.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  for (const path of [folder, join(home, 'data')]) mkdirSync(path);
  const models = [{ modelId: 'played', providerKind: 'anthropic', contextWindow: 200_000 }];
  writeFileSync(join(home, 'data/models.json'), JSON.stringify(models));
  writeFileSync(join(folder, 'notes.txt'), 'A line\n'.repeat(CALLS));
  // Has to be done before the app starts, which then finds the chat in the folder.
  await writeLongChat(folder);

  const env = { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'any' };
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#files [title="notes.txt"]')`);
  await app.press('.menu', 'Chat');
  await app.until(`document.querySelector('#chat select')?.value === 'played'`);
  // The words are set between single quotes in a script, so they can't hold an apostrophe
  // themselves.
  const say = async (words: string) => {
    await app.inPage(`document.querySelector('#chat textarea').focus()`);
    await app.inPage(`document.execCommand('insertText', false, '${words}')`);
    await app.click('#chat [type=submit]:enabled');
  };
  // Source text and not an element: each script that it is put into looks the list up anew.
  const list = `document.querySelector('#chat .messages')`;

  await app.until(`${list}.textContent.includes('Answer ${ANSWERS}')`);
  await app.press('#chat', 'New chat');
  await say('Ask me');
  await app.until(`document.querySelector('#chat .ask')`);
  await app.click('[role=tab][aria-label="Chat (waits for you)"] .close');
  await app.click('#waiting-agent'); // without the tab, nothing else leads there
  await app.until(
    `document.querySelector('#chat .ask') && !document.querySelector('#waiting-agent')`,
  );
  await app.press('#chat .menu', 'Untitled chat');
  await app.until(`document.querySelector('#chat .title .waits')?.textContent === '1 waiting'`);

  await say('Read');
  await app.until(`{
    const end = [...${list}.querySelectorAll('.markdown')].at(-1);
    const isAbove = end.getBoundingClientRect().bottom <= ${list}.getBoundingClientRect().bottom;
    end.textContent.includes('Done: Read.') && isAbove;
  }`);

  await say('Read again');
  // With the first step, what the own words have brought into view stays there.
  await app.until(`${list}.textContent.split('Read again').at(-1).includes('notes.txt')`);
  // As the wheel does it, to what would leave next.
  await app.inPage(`{
    ${list}.dispatchEvent(new WheelEvent('wheel', { deltaY: -9000, bubbles: true }));
    ${list}.scrollTop = 100;
    window.read = ${list}.querySelectorAll('.answer')[1];
  }`);
  // The first part tells whether the row is still in the page, the second whether it has moved.
  // Rounding forgives fractions of a pixel.
  const placeOfRead = `[read.isConnected, Math.round(read.getBoundingClientRect().top)]`;
  const before = await app.inPage(placeOfRead);
  scrolled['Read again'].resolve();
  await app.until(`${list}.textContent.includes('Done: Read again.')`);
  expect(await app.inPage(placeOfRead)).toEqual(before);

  await say('Read on'); // brings the end back
  // Less than 2 and not 0, because scrollTop can be a fraction while the two heights are whole
  // numbers.
  const isAtEnd = `${list}.scrollHeight - ${list}.scrollTop - ${list}.clientHeight < 2`;
  // A row that arrives just after the wheel has turned would leave the end out of view.
  await app.until(
    `${list}.textContent.split('Read on').at(-1).includes('notes.txt') && ${isAtEnd}`,
  );
  // Over a long piece of code, the wheel moves that and not the list.
  await app.inPage(`${list}.dispatchEvent(new WheelEvent('wheel', { deltaY: -50 }))`);
  await app.until(`${list}.style.overflowAnchor === 'none'`); // the end is kept in view again
  scrolled['Read on'].resolve();
  await app.until(`${list}.textContent.includes('Done: Read on.') && ${isAtEnd}`);
});

async function writeLongChat(workspaceRoot: string): Promise<void> {
  const engine = createPlayedEngine({
    async run({ chat, commit, report }) {
      await commit();
      for (let index = 1; index <= ANSWERS; index += 1) {
        // Four paragraphs for each answer, so that the list is far higher than its window.
        const text = `Answer ${index}\n\n`.repeat(4);
        const content = [{ type: 'text', text }] as const;
        const message = { id: `answer ${index}`, role: 'assistant', content } as const;
        await chat.append([{ type: 'message.appended', message }]);
      }
      report({ type: 'agentEnded', outcome: 'completed', stopReason: 'stop' });
    },
  });
  const store = createNodeChatStore({ workspaceRoot });
  const launcher = new AgentLauncher({ store, engines: { qiv: engine } });
  const message = { id: 'm', role: 'user', content: 'Hello' } as const;
  const configuration = { model: { modelId: 'played', providerKind: 'anthropic' } };
  const payload = { chatId: 'long', runId: 'r', message, trigger: 'submit', configuration };
  await launcher.execute({ type: 'start', commandId: 'c', payload });
  // Follows the run before the launcher closes, so that the answers are written by then.
  await launcher.followRuns('long', ['r'], new AbortController().signal);
  await launcher.close();
}
