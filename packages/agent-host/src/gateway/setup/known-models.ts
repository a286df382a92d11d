import type { KnownLimits } from '../../contract/run-configuration.ts';
import type { OfferedModel } from './provider.ts';

interface CatalogModel extends KnownLimits {
  readonly id: string;
  readonly baseUrl: string;
}

/** The catalogs that tell of the models of each kind of provider. */
const catalogsOfKind: Readonly<Record<string, readonly string[]>> = {
  anthropic: ['anthropic'],
  openai: ['openai'],
  azure: ['azure'],
  vertexai: ['google-vertex', 'google'],
  together: ['together'],
};

/** Providers that speak chat completions, and whose own lists don't tell how much their models read. */
const catalogsOfOthers = ['cerebras', 'deepseek', 'fireworks', 'moonshotai', 'xai', 'zai'];

/** What is known of a provider's models without asking its server. */
export async function knownModelsOf(
  providerKind: string,
  address: string,
): Promise<readonly OfferedModel[]> {
  const own = catalogsOf(providerKind);
  const models = (await Promise.all((own ?? catalogsOfOthers).map(readCatalog))).flat();
  const host = hostOf(address);
  const offered = own ? models : models.filter(({ baseUrl }) => hostOf(baseUrl) === host);
  return offered.map(({ id: modelId, contextWindow, maxTokens, input }) => {
    return { modelId, contextWindow, maxTokens, input };
  });
}

/** The addresses of providers that have the same one for everybody, by their kinds. */
export async function usualAddresses(): Promise<Readonly<Record<string, string>>> {
  const kinds = ['anthropic', 'openai', 'together'];
  const catalogs = await Promise.all(kinds.map(readCatalog));
  return Object.fromEntries(kinds.map((kind, index) => [kind, catalogs[index]![0]!.baseUrl]));
}

function catalogsOf(providerKind: string): readonly string[] | undefined {
  return Object.hasOwn(catalogsOfKind, providerKind) ? catalogsOfKind[providerKind] : undefined;
}

/** A catalog has its chat models in one export, beside those for pictures and for decisions. */
async function readCatalog(name: string): Promise<readonly CatalogModel[]> {
  const catalog = (await import(`@earendil-works/pi-ai/providers/${name}.models`)) as Readonly<
    Record<string, Readonly<Record<string, CatalogModel>>>
  >;
  const [, models = {}] =
    Object.entries(catalog).find(([key]) => !/_(?:CLASSIFIER|IMAGE)_MODELS$/.test(key)) ?? [];
  return Object.values(models);
}

function hostOf(address: string): string | undefined {
  return URL.parse(address)?.host;
}
