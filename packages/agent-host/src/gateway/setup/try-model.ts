import { getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { DocumentSentinels } from '../../context/documents.ts';
import { failureAmong, type RunFailure } from '../../contract/failure-diagnostic.ts';
import type { ModelSelection } from '../../contract/run-configuration.ts';
import type { ModelGatewayTransport } from '../model-request.ts';
import { isOnThisComputer, LONGEST_READING } from '../own-server.ts';
import { callModel } from '../transport.ts';
import type { ProviderProblem } from './provider.ts';

/** Milliseconds for a server elsewhere, which may first have to load the model. */
const PATIENCE = 300_000;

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
  const patience = isOnThisComputer(transport.baseUrl) ? LONGEST_READING : PATIENCE;
  const { events } = await callModel({
    transport,
    request: {
      ...model,
      systemPrompt: 'Answer with one word.',
      messages: [{ id: 'trial', role: 'user', content: 'Hello' }],
      tools: agentsTools(),
      documents: {},
      sentinels: new DocumentSentinels(),
    },
    chatId: 'trial',
    release,
    signal: AbortSignal.any([enough.signal, AbortSignal.timeout(patience)]),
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

/** The agent can do nothing without its tools. Some models refuse all, and some servers a single one for its input. */
function agentsTools() {
  const tools = getProviderFacingToolInputSchemas({ testingEnabled: true });
  return tools.map(({ toolName: name, description, schema: inputSchema }) => {
    return { name, description, inputSchema };
  });
}

/** Some servers refuse a key with a status of its own. The second is what LiteLLM says without a list of keys. */
const wrongKey = /\bapi[ -]?key\b|no connected db/i;

function problemOf(
  { status, message }: RunFailure,
  {
    transport: { baseUrl, auth },
    model: { modelId, providerKind },
  }: { readonly transport: ModelGatewayTransport; readonly model: ModelSelection },
): ProviderProblem {
  const told = `The server says: ${message}`;
  if (status === 401 || status === 403 || wrongKey.test(message)) {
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
