import { createConverter } from './converter/converter.ts';
import { digests } from './converter/digests.ts';
import { enginesNotPrepared, MorphexError } from './engines/engine-errors.ts';
import { createEngineLocator } from './engines/engine-locator.ts';
import type { MorphexContext } from './transcode.ts';

/** Takes the engines' address from the environment. Nothing is fetched before the first conversion. */
export function prepareMorphex(environment: NodeJS.ProcessEnv): MorphexContext {
  const { QIV_MORPHEX_ENGINES: baseUrl, QIV_MORPHEX_LAYOUT: layout } = environment;
  try {
    if (!baseUrl) {
      throw enginesNotPrepared(
        'This conversion needs engines that are not set up here. Start Qiv with QIV_MORPHEX_ENGINES set to the address of their folder.',
      );
    }
    const locate = createEngineLocator({ engines: { baseUrl, layout }, digests });
    return { morphex: createConverter(locate) };
  } catch (error) {
    if (error instanceof MorphexError) return { unprepared: error.issue };
    throw error;
  }
}
