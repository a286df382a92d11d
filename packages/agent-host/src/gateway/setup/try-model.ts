import { DocumentSentinels } from '../../context/documents.ts';
import { failureAmong, type RunFailure } from '../../contract/failure-diagnostic.ts';
import type { ModelSelection } from '../../contract/run-configuration.ts';
import type { ModelGatewayTransport } from '../model-request.ts';
import { callModel } from '../transport.ts';
import type { ProviderProblem } from './provider.ts';

/** A server on this computer may first have to load the model. */
const PATIENCE_MILLISECONDS = 300_000;

/** The agent can do nothing without tools, and some models refuse them. */
const anyTool = {
  name: 'note',
  description: 'Notes a text.',
  inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
};

/** Has the model begin an answer, just as the agent will ask it. Returns what keeps it from that. */
export async function tryModel({
  transport,
  model,
  release,
}: {
  readonly transport: ModelGatewayTransport;
  readonly model: ModelSelection;
  readonly release: string;
}): Promise<ProviderProblem | undefined> {
  const enough = new AbortController();
  const { events } = await callModel({
    transport,
    request: {
      ...model,
      systemPrompt: 'Answer with one word.',
      messages: [{ id: 'trial', role: 'user', content: 'Hello' }],
      tools: [anyTool],
      documents: {},
      sentinels: new DocumentSentinels(),
    },
    chatId: 'trial',
    release,
    signal: AbortSignal.any([enough.signal, AbortSignal.timeout(PATIENCE_MILLISECONDS)]),
  });
  try {
    for await (const event of events) {
      if (event.type === 'start') continue; // some servers fail only after it
      if (event.type !== 'error') return undefined;
      const { diagnostics, errorMessage = 'The server gave no answer in time.' } = event.error;
      const failure = failureAmong(diagnostics) ?? { code: '', message: errorMessage };
      return problemOf(failure, { transport, model });
    }
    return { at: 'model', message: 'The server ended its answer before it began.' };
  } finally {
    enough.abort();
  }
}

function problemOf(
  { status, message }: RunFailure,
  {
    transport: { baseUrl, auth },
    model: { modelId, providerKind },
  }: { readonly transport: ModelGatewayTransport; readonly model: ModelSelection },
): ProviderProblem {
  const told = `The server says: ${message}`;
  if (status === 401 || status === 403 || /\bapi[ -]?key\b/i.test(message)) {
    return {
      at: 'key',
      message: `${auth ? 'This key isn’t taken.' : 'A key is missing.'} ${told}`,
    };
  }
  if (status === undefined) {
    return { at: 'address', message: `${baseUrl} broke off the answer: ${message}` };
  }
  if (status === 404) {
    const other =
      providerKind === 'other'
        ? ''
        : ' If this isn’t the provider’s own server, choose “Another server”.';
    return { at: 'model', message: `“${modelId}” isn’t found there. ${told}${other}` };
  }
  return { at: 'model', message: `“${modelId}” can’t answer. ${told}` };
}
