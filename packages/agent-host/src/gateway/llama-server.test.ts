/*
 * Sends the tool declarations to a running llama.cpp server, once in the form of each provider
 * kind, and checks that the request gets past its handling of tools. The Python package is
 * installed while the module loads, because skipIf needs the outcome before the hooks run. Then
 * beforeAll starts the server and takes its address from the first line it prints, and afterAll
 * ends it before the folder goes.
 */
import { execFile, spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { promisify } from 'node:util';
import { getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { failureAmong } from '../contract/failure-diagnostic.ts';
import { asked, providerKinds } from './fixtures/ask.ts';
import { randomModel } from './fixtures/random-model.ts';
import { callModel } from './transport.ts';

/** A release that is strict with the schemas of tools: it makes a grammar of them. */
const server = 'xllamacpp==2026.7.10068';

const folder = mkdtempSync(join(tmpdir(), 'llama-'));
const install = `-I -m pip install --quiet --no-deps --disable-pip-version-check ${server} --target`;
/**
 * Where the install fails, the tests are skipped, but in CI the error stands and fails the file.
 * The folder is appended after the split, so a path with blanks stays one argument.
 */
const isInstalled = await promisify(execFile)('python3', [...install.split(' '), folder]).then(
  () => true,
  (error: unknown) => {
    if (process.env['CI']) throw error;
    return false;
  },
);

let address: string;
let end: () => Promise<unknown>;

beforeAll(async () => {
  if (!isInstalled) return;
  const model = join(folder, 'random.gguf');
  writeFileSync(model, randomModel());
  const script = join(import.meta.dirname, 'fixtures', 'llama-server.py');
  const program = spawn('python3', ['-I', script, folder, model], {
    stdio: ['pipe', 'pipe', 'ignore'], // it prints each grammar that it refuses
  });
  // Listens from the start, so that end() also resolves when the program has closed long before.
  const ended = new Promise((resolve) => program.once('close', resolve));
  end = () => {
    program.stdin.end();
    return ended;
  };
  // If the output closes before a line comes, the loop falls through to the error below.
  for await (const line of createInterface(program.stdout)) {
    address = line;
    return;
  }
  throw new Error('The server has ended.');
});

afterAll(async () => {
  // Nothing was assigned to end where the install failed.
  await end?.();
  rmSync(folder, { recursive: true });
});

test.skipIf(!isInstalled).each(providerKinds)(
  'a server of llama.cpp takes all tools in the form of %s',
  async (providerKind) => {
    const tools = getProviderFacingToolInputSchemas({ testingEnabled: true }).map(
      ({ toolName: name, description, schema: inputSchema }) => ({
        name,
        description,
        inputSchema,
      }),
    );
    const enough = new AbortController();
    const { events } = await callModel({
      transport: { baseUrl: address },
      request: asked({ providerKind, tools, maxTokens: 1 }),
      chatId: 'chat',
      release: '1.0.0',
      signal: enough.signal,
    });
    for await (const event of events) {
      // The start event tells nothing of the outcome, so the first event after it decides. Without
      // a failure in its diagnostics, it counts as 200.
      if (event.type === 'start') continue;
      const failure = event.type === 'error' ? failureAmong(event.error.diagnostics) : undefined;
      // Random words may end as another failure.
      expect(failure ?? { status: 200 }).toMatchObject({ status: expect.toSatisfy(isTaken) });
      break;
    }
    enough.abort();
  },
);

/**
 * A refused schema that comes back as 400 fails the test, while a 500 passes.
 */
const isTaken = (status: number) => status === 200 || status >= 500;
