import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelSelection } from '@zorlen/agent-host/contract';
import { codeOf, createKeyedQueue, isEqual, isPlainRecord, messageOf } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { ModelList } from '@zorlen/page-channels';

/** An entry that the person has saved with a provider counts only there. Others were written by hand. */
type StoredModel = ModelSelection & { readonly server?: unknown };

/** The models that the person has listed, read anew each time. */
export async function listModels(
  userData: string,
  hasGateway: boolean,
  server?: string,
): Promise<ModelList> {
  const path = join(userData, 'models.json');
  try {
    const stored = await readStored(path);
    const own = stored.filter((model) => model.server === undefined || model.server === server);
    const models = await Promise.all(own.map(completed));
    return { models, path, hasGateway };
  } catch (error) {
    return { models: [], path, problem: messageOf(error), hasGateway };
  }
}

const alone = createKeyedQueue();

/** Adds a model to the list, or changes what is said of it there. */
export function keepModel(userData: string, model: ModelSelection, server: string): Promise<void> {
  const path = join(userData, 'models.json');
  return alone(path, async () => {
    const stored = await readStored(path);
    const isSame = (one: StoredModel) =>
      one.modelId === model.modelId && (one.server === undefined || one.server === server);
    const same = stored.filter(isSame);
    // Somebody may have written the model down more than once, to have it think more or less.
    const isKnown =
      same.length === 1 || same.some((one) => isEqual(one.reasoning, model.reasoning));
    const next = stored.map((one) => {
      if (!isSame(one)) return one;
      const { reasoning: _, ...others } = { ...one, ...model };
      const thought = same.length === 1 ? model.reasoning : one.reasoning;
      return { ...others, ...(thought && { reasoning: thought }) };
    });
    if (!isKnown) next.push({ ...model, server });
    await writeFileAtomic(path, `${JSON.stringify(next, null, 2)}\n`);
  });
}

/** Returns the entries with all that they hold. An error tells people what is wrong with the file. */
async function readStored(path: string): Promise<readonly StoredModel[]> {
  let entries: unknown;
  try {
    entries = JSON.parse(await readFile(path, 'utf8'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return [];
    throw new Error(`${path} can’t be read: ${messageOf(error)}`, { cause: error });
  }
  const { modelSelectionSchema } = await import('@zorlen/agent-host/contract');
  const { error } = modelSelectionSchema.array().safeParse(entries);
  if (!error) return (entries as readonly unknown[]).filter(isPlainRecord) as never;
  const [{ path: place, message }] = error.issues as [(typeof error.issues)[0]];
  const fault = [place.join('.'), message].filter(Boolean).join(': ');
  throw new Error(`${path} isn’t a list of models: ${fault}`);
}

/** Tells what a model can take where the person doesn't: without its window, nothing can be asked of it. */
async function completed(stored: StoredModel): Promise<ModelSelection> {
  const { server: _, ...model } = stored;
  if (model.contextWindow !== undefined && model.maxTokens !== undefined) return model;
  const [{ completeLimits, findModel }, { knownModelsOf }] = await Promise.all([
    import('@zorlen/agent-host/contract'),
    import('@zorlen/agent-host/provider-setup'),
  ]);
  const models = await knownModelsOf(model.providerKind, '');
  const known = findModel(models, model.modelId);
  const { contextWindow, maxTokens } = completeLimits({ ...known, ...model });
  // A longer answer than usual may be refused, so it is only asked for where the model is known.
  return { ...model, contextWindow, ...(known && { maxTokens }) };
}
