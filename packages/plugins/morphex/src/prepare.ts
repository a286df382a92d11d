import { builtInOcctBuild, secondOcctWasmUrl } from '@zorlen/opencascade';
import { createConverter } from './converter/converter.ts';
import { digests } from './converter/digests.ts';
import { MorphexError } from './engines/engine-errors.ts';
import { createEngineLocator, createFileLocator } from './engines/engine-locator.ts';
import type { MorphexContext } from './transcode.ts';

const builtInEngines = {
  opencascade: builtInOcctBuild('single').wasmUrl,
  iges: secondOcctWasmUrl,
};

/**
 * Takes the engines from the host that the environment names, else those that the application brings. Nothing is
 * fetched before the first conversion.
 */
export function prepareMorphex(environment: NodeJS.ProcessEnv): MorphexContext {
  const { QIV_MORPHEX_ENGINES: baseUrl, QIV_MORPHEX_LAYOUT: layout } = environment;
  try {
    const locate = baseUrl
      ? createEngineLocator({ engines: { baseUrl, layout }, digests })
      : createFileLocator({ files: builtInEngines, digests });
    return { morphex: createConverter(locate) };
  } catch (error) {
    if (error instanceof MorphexError) return { unprepared: error.issue };
    throw error;
  }
}
