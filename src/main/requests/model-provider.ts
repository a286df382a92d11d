import type { Shell } from '@zorlen/desktop-shell';
import {
  findModelsChannel,
  readProviderChannel,
  saveProviderChannel,
  type FoundModels,
  type ProviderProblem,
  type ProviderSetup,
} from '@zorlen/page-channels';
import { z } from 'zod';
import { version } from '../../version.ts';
import type { ServicesBroker } from '../brokers/services/services.ts';
import type { ModelProvider } from '../model-provider.ts';
import { keepModel } from './list-models.ts';

const MAX_CHARACTERS = 4096; // of an address or a key

const ANSWER_MILLISECONDS = 10_000; // of the services host

const text = z.string().trim().min(1).max(MAX_CHARACTERS);
const providerRequest = z.object({ providerKind: text, address: z.string(), key: text.optional() });
const tokens = z.int().positive();
const saveRequest = providerRequest.extend({
  model: z.object({
    modelId: text,
    contextWindow: tokens,
    maxTokens: tokens,
    input: z.array(z.enum(['text', 'image'])),
    reasoning: z.object({ effort: text.optional(), budgetTokens: tokens.optional() }).optional(),
  }),
});

export interface ModelProviderRequestOptions {
  readonly shell: Pick<Shell, 'handle'>;
  readonly provider: ModelProvider;
  /** The folder with the list of models. */
  readonly authorityDirectory: string;
  readonly publishConfiguration: () => Promise<void>;
  readonly services: Pick<ServicesBroker, 'askTerminalSessions'>;
}

/** Has the person set up who answers the agent's model calls. Keys come from the page, and none goes back there. */
export function answerModelProviderRequests({
  shell,
  provider,
  authorityDirectory,
  publishConfiguration,
  services,
}: ModelProviderRequestOptions): void {
  /** The provider as the page names it, with the key that is kept for its server unless there is a new one. */
  const complete = async ({ key, ...asked }: z.infer<typeof providerRequest>) => {
    const { withProtocol } = await import('@zorlen/agent-host/provider-setup');
    const typed = withProtocol(asked.address); // a key is kept for the whole address
    const { address = typed } = provider.isFixed ? provider.described()! : {};
    return {
      ...asked,
      address,
      key: (!provider.isFixed && key) || (await provider.keyFor(address)),
    };
  };

  shell.handle(readProviderChannel, async (): Promise<ProviderSetup> => {
    await provider.ready;
    const { usualAddresses } = await import('@zorlen/agent-host/known-models'); // each page asks for them
    const { providerKind, address = '' } = provider.described() ?? {};
    return {
      address,
      isFixed: provider.isFixed,
      hasKey: provider.gateway()?.key !== undefined,
      usualAddresses: await usualAddresses(),
      ...(providerKind !== undefined && { providerKind }),
    };
  });

  shell.handle(findModelsChannel, async (_page, payload): Promise<FoundModels> => {
    const { findModels } = await import('@zorlen/agent-host/provider-setup');
    const found = await findModels(await complete(providerRequest.parse(payload)));
    return 'at' in found ? { problem: found } : { models: found.models, known: found.known };
  });

  let latest: object | undefined; // what the person wants to have tried now
  shell.handle(
    saveProviderChannel,
    async (_page, payload): Promise<ProviderProblem | undefined> => {
      const asking = (latest = {});
      if (payload === undefined || payload === null) return undefined;
      const { findModels, fitToServer, tryModel } =
        await import('@zorlen/agent-host/provider-setup');
      const { model: wanted, ...asked } = saveRequest.parse(payload);
      const { key, ...named } = await complete(asked);
      const found = await findModels({ ...named, key });
      if ('at' in found) return found;
      const { baseUrl, callsAtRoot } = found;
      const place = { baseUrl, ...(callsAtRoot && { callsAtRoot }) };
      const { providerKind } = named;
      const auth = key === undefined ? undefined : ({ type: 'key', value: key } as const);
      const transport = { ...place, auth };
      const trial = { transport, model: { ...wanted, providerKind }, release: version };
      const problem = await tryModel(trial);
      if (problem && problem.at !== 'model') return problem;
      // The model may have failed because it reads too little, and then the server tells no way out.
      const limits = await fitToServer(wanted, transport);
      if ('at' in limits) return limits;
      if (problem) return problem;
      if (asking !== latest) return { at: 'model', message: 'This was given up.' };
      const model = { ...wanted, ...limits, providerKind };
      await keepModel(authorityDirectory, model, new URL(baseUrl).origin);
      await provider.save({ ...named, ...place, key });
      await publishConfiguration();
      // The page speaks directly with the services host, which answers us in order: now it knows the provider, too.
      await services.askTerminalSessions(ANSWER_MILLISECONDS).catch(() => undefined);
      return undefined;
    },
  );
}
