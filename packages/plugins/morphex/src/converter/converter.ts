import { untilAborted } from '@zorlen/core';
import { runThreadTask } from '@zorlen/runtime/kernel-services';
import type { EngineLocator } from '../engines/engine-locator.ts';
import type { ConversionAnswer, ConversionData } from './conversion-thread.ts';

export interface NamedFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Converts files of exact shapes between formats. */
export interface MorphexConverter {
  convert(file: NamedFile, settings: ConverterSettings): Promise<Conversion>;
}

export interface ConverterSettings {
  /** The writer of the target format. */
  readonly to: string;
  /** Fails rather than lose anything. */
  readonly strict: boolean;
  readonly signal: AbortSignal;
}

export interface Conversion {
  readonly files: readonly { readonly bytes: Uint8Array }[];
  /** What the target has no room for. */
  readonly losses: readonly string[];
}

/** Works with the engine that the locator finds, which it keeps. */
export function createConverter(locate: EngineLocator): MorphexConverter {
  let engine: Promise<WebAssembly.Module> | undefined;
  const loadEngine = async (): Promise<WebAssembly.Module> => {
    try {
      return await WebAssembly.compileStreaming(locate('opencascade'));
    } catch (error) {
      engine = undefined; // the host may be there the next time
      throw error;
    }
  };
  return {
    async convert({ bytes }, { to, signal }) {
      engine ??= loadEngine();
      const compiled = await untilAborted(engine, signal);
      const written = await runThreadTask(new URL('conversion-thread.ts', import.meta.url), {
        workerData: { engine: compiled, source: bytes, to } satisfies ConversionData,
        signal,
        hear: (answer) => answer as ConversionAnswer,
      });
      // Shapes are all that a BREP file has, and STEP files have room for them.
      return { files: [{ bytes: written }], losses: [] };
    },
  };
}
