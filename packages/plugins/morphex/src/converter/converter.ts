import { untilAborted } from '@zorlen/core';
import { runThreadTask } from '@zorlen/runtime/kernel-services';
import type { EngineLocator } from '../engines/engine-locator.ts';
import { findLosses } from './losses.ts';

export interface NamedFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Converts files of exact shapes between formats. */
export interface MorphexConverter {
  convert(file: NamedFile, settings: ConverterSettings): Promise<Conversion>;
}

export interface ConverterSettings {
  readonly from: string;
  /** The writer of the target format. */
  readonly to: string;
  /** Fails rather than lose anything. */
  readonly strict: boolean;
  readonly signal: AbortSignal;
}

export interface Conversion {
  readonly files: readonly { readonly bytes: Uint8Array }[];
  /** What the new file lacks. */
  readonly losses: readonly string[];
}

export interface ConversionStep {
  readonly from: string;
  readonly source: Uint8Array;
  readonly to: string;
}

/** What the threads are given. They answer with the bytes of the new file. */
export interface ConversionData extends ConversionStep {
  readonly engine: WebAssembly.Module;
}

/** Works with the engines that the locator finds, which it keeps. */
export function createConverter(locate: EngineLocator): MorphexConverter {
  const engines = new Map<string, Promise<WebAssembly.Module>>();
  const loadEngine = (id: string) =>
    engines.getOrInsertComputed(id, async () => {
      try {
        return await WebAssembly.compileStreaming(locate(id));
      } catch (error) {
        engines.delete(id); // its host may be there the next time
        throw error;
      }
    });

  return {
    async convert({ bytes }, { from, to, strict, signal }) {
      const losses = findLosses(bytes, from);
      if (strict && losses.length > 0) {
        throw new Error(`The ${to.toUpperCase()} file would lack ${losses.join(' and ')}.`);
      }
      const run = async (engineId: string, thread: string, step: ConversionStep) => {
        const engine = await untilAborted(loadEngine(engineId), signal);
        return runThreadTask(new URL(thread, import.meta.url), {
          workerData: { engine, ...step } satisfies ConversionData,
          signal,
          hear: (written) => written as Uint8Array,
        });
      };
      let [format, source] = [from, bytes];
      if (format === 'iges') {
        source = await run('iges', 'iges-thread.ts', { from, source, to });
        format = 'brep';
      }
      if (format !== to) {
        source = await run('opencascade', 'exchange-thread.ts', { from: format, source, to });
      }
      return { files: [{ bytes: source }], losses };
    },
  };
}
