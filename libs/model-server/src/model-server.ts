import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { setImmediate, setTimeout as wait } from 'node:timers/promises';
import {
  isRecording,
  isRefusal,
  type Answer,
  type Fault,
  type Recording,
  type Refusal,
  type Reply,
} from './answers.ts';
import { unpairedCallOf, type Body, type ModelRequest } from './model-request.ts';
import { PlayedAccount, type Charge, type PlayedBilling } from './billing.ts';
import { answerResearch, type PlayedWeb } from './web-research.ts';
import { anthropicMessages } from './wires/anthropic-messages.ts';
import { openAiCompletions, unknownFieldOf } from './wires/openai-completions.ts';
import { openAiResponses } from './wires/openai-responses.ts';
import type { Wire } from './wires/wire.ts';

/** Decides by what the request holds. The first rule that answers counts. */
export type Rule = (request: ModelRequest) => Answer | undefined | Promise<Answer | undefined>;

export interface ModelServer {
  /** What a gateway's address would be. */
  readonly url: string;
  readonly requests: readonly ModelRequest[];
  /** What the billing service knows, by the attempt ids of the calls. */
  readonly charges: ReadonlyMap<string, Charge>;
  /** How many answers are still being sent. */
  readonly open: number;
  close(): Promise<void>;
}

const wires = [anthropicMessages, openAiResponses, openAiCompletions];
const CHARACTERS_A_TOKEN = 4;

export interface ModelServerOptions {
  readonly port?: number;
  /** The path below which calls are taken, in place of "/v1". */
  readonly path?: string;
  /** The only key that is taken. */
  readonly key?: string;
  /** The models as the provider lists them. Without them there is no list. */
  readonly models?: readonly object[];
  /** What it answers at other paths, as JSON. */
  readonly facts?: Readonly<Record<string, object>>;
  /** Refuses chat completions with fields that some providers don't know. */
  readonly isStrict?: boolean;
  /** The most tokens of a request. Longer ones are refused in the provider's words. */
  readonly contextWindow?: number;
  /** What an image or a document counts for. Providers count the pixels of an image, not its bytes. */
  readonly fileTokens?: number;
  /** Without it there is no web research. */
  readonly web?: PlayedWeb;
  /** Without it nobody pays for the calls. */
  readonly billing?: PlayedBilling;
}

/** Starts a server that listens on this computer alone. */
export async function startModelServer(
  rules: readonly Rule[],
  {
    port = 0,
    path: root = '/v1',
    key,
    models,
    facts = {},
    isStrict = false,
    contextWindow = Infinity,
    fileTokens = 1500,
    web,
    billing,
  }: ModelServerOptions = {},
): Promise<ModelServer> {
  const requests: ModelRequest[] = [];
  const answering = new Set<ServerResponse>();
  let ids = 0;
  const newId = () => String((ids += 1));

  const read = (wire: Wire, { headers }: IncomingMessage, body: Body): ModelRequest => {
    const request = { wire: wire.name, model: body.model, headers, body, ...wire.read(body) };
    const unpaired = unpairedCallOf(request.messages);
    if (unpaired === undefined) return request;
    throw new Error(`The call ${unpaired} and its result must follow each other.`);
  };

  const decide = async (request: ModelRequest): Promise<Answer> => {
    for (const rule of rules) {
      const answer = await rule(request);
      if (answer) return answer;
    }
    return { text: 'I have no rule for that.' };
  };

  const account = billing && new PlayedAccount(billing);

  const stream = async (wire: Wire, reply: Reply, request: ModelRequest, to: ServerResponse) => {
    const events = wire.write(reply, {
      model: request.model,
      newId,
      inputTokens: tokensOf(request.body, fileTokens),
      outputTokens: tokensOf(reply, fileTokens),
    });
    to.writeHead(200, { 'content-type': 'text/event-stream' });
    let sent = 0;
    for (const event of events) {
      if (reply.fault?.after === sent) return breakOff(reply.fault.type, to);
      to.write(event);
      sent += 1;
      if (reply.pause) await wait(reply.pause);
      if (to.destroyed) return;
    }
    to.end();
  };

  const answer = async (wire: Wire, message: IncomingMessage, response: ServerResponse) => {
    const body = (await json(message)) as Body;
    const unknown = isStrict ? unknownFieldOf(body) : undefined;
    if (unknown !== undefined) {
      const text = `Invalid JSON payload received. Unknown name "${unknown}": Cannot find field.`;
      const error = { code: 400, message: text, status: 'INVALID_ARGUMENT' };
      return respond({ status: 400, body: [{ error }] }, response);
    }
    let request: ModelRequest;
    try {
      request = read(wire, message, body);
    } catch (error) {
      return respond({ status: 400, body: wire.refuse((error as Error).message) }, response);
    }
    const charge = account?.begin(message, response);
    if (charge === 'refused') return;
    if (charge) response.once('finish', charge.end);
    requests.push(request);
    const tokens = tokensOf(body, fileTokens);
    if (tokens > contextWindow) {
      const refusal = { status: 400, body: wire.refuse(wire.tooLong(tokens, contextWindow)) };
      return respond(refusal, response);
    }
    const given = await decide(request);
    if (isRefusal(given)) respond(given, response);
    else if (isRecording(given)) await replay(given, response);
    else await stream(wire, given, request, response);
  };

  const answerOthers = async (path: string, message: IncomingMessage, to: ServerResponse) => {
    if (account && (await account.answer(path, message, to))) return;
    const research = web && (await answerResearch(web, path, message));
    if (research) respond({ status: 200, body: research }, to);
    else respond({ status: 404, body: `Nothing is at ${path}.` }, to);
  };

  const server = createServer((message, response) => {
    const path = new URL(message.url!, 'http://localhost').pathname;
    const wire = wires.find((one) => one.path.replace(/^\/v1/, root) === path);
    answering.add(response);
    response.once('close', () => answering.delete(response));
    if (key !== undefined && keyOf(message) !== key) {
      const error = { type: 'invalid_request_error', message: 'Incorrect API key provided.' };
      return respond({ status: 401, body: { error } }, response);
    }
    if (Object.hasOwn(facts, path)) return respond({ status: 200, body: facts[path]! }, response);
    if (models && path === `${root}/models`) {
      return respond({ status: 200, body: { object: 'list', data: models } }, response);
    }
    const answered = wire ? answer(wire, message, response) : answerOthers(path, message, response);
    answered.catch((error: unknown) => response.destroy(error as Error));
  });
  server.keepAliveTimeout = 0; // else a slow client may send on a connection that is just being closed
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    charges: account?.charges ?? new Map(),
    get open() {
      return answering.size;
    },
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

function keyOf({ headers }: IncomingMessage): unknown {
  return headers['x-api-key'] ?? headers.authorization?.replace('Bearer ', '');
}

function respond({ status, headers, body }: Refusal, response: ServerResponse): void {
  const isText = typeof body === 'string';
  const type = isText ? 'text/html' : 'application/json';
  response.writeHead(status, { 'content-type': type, ...headers });
  response.end(isText ? body : JSON.stringify(body));
}

async function replay({ stream, pieceBytes }: Recording, response: ServerResponse): Promise<void> {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const bytes = Buffer.from(stream);
  const length = pieceBytes ?? bytes.length;
  for (let start = 0; start < bytes.length && !response.destroyed; start += length) {
    response.write(bytes.subarray(start, start + length));
    await setImmediate(); // so that the pieces leave one by one
  }
  response.end();
}

function breakOff(fault: Fault['type'], response: ServerResponse): void {
  if (fault === 'cut') response.write(':\n\n', () => response.destroy()); // once all before it is sent
  else if (fault !== 'stall') response.end(fault.event);
}

function tokensOf(value: object, fileTokens: number): number {
  const text = JSON.stringify(value, (_, member: unknown) =>
    isFile(member) ? ' '.repeat(fileTokens * CHARACTERS_A_TOKEN) : member,
  );
  const ideographs = text.match(/\p{Script=Han}/gu)?.length ?? 0; // a token each
  return Math.ceil((text.length - ideographs) / CHARACTERS_A_TOKEN) + ideographs;
}

/** Long base64, with or without the beginning of a data URL. */
function isFile(value: unknown): boolean {
  return typeof value === 'string' && /^(?:data:[^,]*,)?[\w+/]{1000}/.test(value);
}
