// Prints what a turn of four model calls costs in a chat on the disk, beside the same turn of the agent loop alone,
// and how soon the first letters are told.

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runAgentLoopContinue } from '@earendil-works/pi-agent-core';
import { createInitialSystemMessage } from '@earendil-works/pi-ai';
import { streamSimple } from '@earendil-works/pi-ai/api/anthropic-messages';
import { getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { startModelServer, thickerPlate } from '@zorlen/model-server';
import { decisionsInMemory } from '@zorlen/types/testing';
import { AgentLauncher } from '../channel/launcher.ts';
import { gatewayModelFor } from '../gateway/model-record.ts';
import { createNodeChatStore } from '../store/chat-store.ts';
import { createAgentEngine } from './agent-engine.ts';
import { fileTools } from './fixtures/file-tools.ts';
import { createAgentTools } from './loop-tools.ts';

const ROUNDS = 30;
const WISH = 'make the plate 5 mm thicker';

/**
 * Set anew at each model request, so after a turn of four calls it holds the time of the last one.
 * Whoever wants the first must read it while the turn is still running.
 */
let firstByteAt = 0;
const server = await startModelServer([
  (request) => {
    firstByteAt = performance.now();
    return thickerPlate(request);
  },
]);
const transport = { baseUrl: server.url, auth: { type: 'key', value: 'any' } } as const;
const selection = { modelId: 'm', providerKind: 'anthropic', contextWindow: 100_000 };
/**
 * Both kinds of turn get these definitions and the one registry, so their times differ by the host
 * around the loop and not by the tools.
 */
const definitions = getProviderFacingToolInputSchemas();
const files: Record<string, string> = {};
const registry = fileTools(files);

const folder = await mkdtemp(join(tmpdir(), 'qiv-turns-'));
const launcher = new AgentLauncher({
  store: createNodeChatStore({ workspaceRoot: folder }),
  engines: {
    qiv: createAgentEngine({
      transport: () => transport,
      release: '1',
      definitions,
      tools: registry,
      decisions: decisionsInMemory(),
      secret: 'known here',
    }) as never,
  },
});

/**
 * Drops the loop's events and gives it no store, which leaves the model calls and the tools as the
 * cost.
 */
async function loopAlone(): Promise<void> {
  const model = gatewayModelFor({ request: selection, transport });
  const tools = createAgentTools({
    definitions: definitions.map(({ toolName: name, schema: inputSchema, ...tool }) => {
      return { name, inputSchema, ...tool, isUsable: true };
    }),
    registry,
    runId: 'run',
  });
  const declared = tools.map(({ name, description, parameters }) => {
    return { name, description, parameters };
  });
  // The wish already ends the list, because the loop is continued from its messages and gets no
  // prompt of its own.
  const messages = [
    createInitialSystemMessage('Be brief.', declared)!,
    { role: 'user', content: WISH, timestamp: 0 } as const,
  ];
  await runAgentLoopContinue(
    { messages, tools },
    { model, convertToLlm: (all) => all as never, apiKey: 'any' },
    () => undefined,
    undefined,
    streamSimple as never,
  );
}

async function turnInChat(runId: string): Promise<number> {
  const stop = new AbortController();
  const events = launcher.liveEvents(runId, stop.signal)[Symbol.asyncIterator]();
  // Asked for before the command is sent, and subtracted as soon as the event arrives. Subtracting
  // after the turn would measure from a later request.
  const firstLetters = events.next().then(() => performance.now() - firstByteAt);
  const begun = performance.now();
  const { status, message } = await launcher.execute({
    type: 'start',
    commandId: runId,
    payload: {
      chatId: runId,
      runId,
      message: { id: 'words', role: 'user', content: WISH },
      trigger: 'submit',
      configuration: { model: selection },
    },
  });
  if (status !== 'applied') throw new Error(message);
  // Covers only the time until the command is answered. The turn itself goes on until `followRuns`
  // settles.
  started.push(performance.now() - begun);
  await launcher.followRuns(runId, [runId], stop.signal);
  // Ends the live events only now, since `followRuns` listens to the same signal.
  stop.abort();
  return firstLetters;
}

const alone: number[] = [];
const inChat: number[] = [];
const letters: number[] = [];
const started: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  alone.push(await time(loopAlone));
  // One turn fills three lists: `turnInChat` adds to `started`, its result goes to `letters`, and
  // `time` gives the whole. A new id each round keeps earlier turns out of the chat's log.
  inChat.push(await time(async () => letters.push(await turnInChat(`chat-${round}`))));
}
report('a turn of the loop alone', alone);
report('the same turn in a chat', inChat);
report('  of which until the start is answered', started);
report('from the model’s first byte to the first letters', letters);

await launcher.close();
await server.close();
await rm(folder, { recursive: true });

async function time(work: () => Promise<unknown>): Promise<number> {
  // Both kinds of turn edit this one plate. Without the reset, the 10 left by the turn before
  // would pass the check below even if nothing was done.
  files['plate.scad'] = 'thickness = 5;';
  const start = performance.now();
  await work();
  if (files['plate.scad'] !== 'thickness = 10;') throw new Error('The plate is as it was.');
  return performance.now() - start;
}

function report(what: string, times: readonly number[]): void {
  const [first] = times;
  // `toSorted` copies, so `times` stays in the order of the rounds. With 30 rounds the index is
  // 15, the upper of the two middle values.
  const median = times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!;
  console.log(`${median.toFixed(1).padStart(7)} ms  ${what} (${first!.toFixed(0)} ms at first)`);
}
