import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, messageOf } from '@zorlen/core';
import type { ModelList } from '@zorlen/page-channels';

/** The models that the person has listed, read anew each time. */
export async function listModels(userData: string, hasGateway: boolean): Promise<ModelList> {
  const path = join(userData, 'models.json');
  try {
    const [{ modelSelectionSchema }, text] = await Promise.all([
      import('@zorlen/agent-host/contract'),
      readFile(path, 'utf8'),
    ]);
    const { data: models, error } = modelSelectionSchema.array().safeParse(JSON.parse(text));
    if (models) return { models, path, hasGateway };
    const [{ path: place, message }] = error.issues as [(typeof error.issues)[0]];
    const fault = [place.join('.'), message].filter(Boolean).join(': ');
    const problem = `${path} isn’t a list of models: ${fault}`;
    return { models: [], path, problem, hasGateway };
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return { models: [], path, hasGateway };
    return { models: [], path, problem: `${path} can’t be read: ${messageOf(error)}`, hasGateway };
  }
}
