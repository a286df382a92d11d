/*
 * Lets tests call a plug-in's transcoders without a host. Starting resolves and initializes them
 * together and keeps each with its context; the function it returns then picks one by the formats
 * of the request. Both steps hand over the same silent services.
 */
import {
  resolveRuntimePluginDefinition,
  type ExportFile,
  type PluginInstance,
  type TranscoderImplementation,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { afterAll, expect } from 'vitest';

export type Transcode = (request: TranscodeRequest) => Promise<TranscodeResult>;

/** Runs the transcoders of a plug-in as a kernel host does, one call at a time. They end with the test file. */
export async function startTranscoders(plugin: PluginInstance): Promise<Transcode> {
  const transcoders = await Promise.all(
    plugin.capabilities.transcoders.map(async (registration) => {
      const implementation = await resolveRuntimePluginDefinition<TranscoderImplementation>(
        'transcoder',
        registration,
      );
      // A transcoder without initialize runs with an undefined context. One that loads an asset
      // gets a rejection with the asset's id as its message.
      const context = await implementation.initialize?.(undefined, {
        ...services,
        implementationAssets: { load: async (id) => Promise.reject(new Error(id)) },
      });
      afterAll(() => implementation.onDispose?.(context));
      return { implementation, context };
    }),
  );
  return async ({ options = {}, ...request }) => {
    for (const { implementation, context } of transcoders) {
      // The first transcoder with a matching edge takes the request, so the plug-in's order
      // decides between two.
      const edge = implementation.edges.find(
        ({ from, to }) => from === request.from && to === request.to,
      );
      if (!edge) continue;
      // Only what the schema returns is passed on; for an edge without a schema the transcoder
      // gets {}, whatever the caller gave.
      const admitted = edge.optionsSchema?.parse(options) as TranscodeRequest['options'];
      return implementation.transcode({ ...request, options: admitted ?? {} }, services, context);
    }
    throw new Error(`No transcoder for ${request.from} → ${request.to}`);
  };
}

/** The files of a conversion that has to succeed. */
export function filesOf(result: TranscodeResult): readonly ExportFile[] {
  // Fails the test for an unsuccessful result, so the empty list below only satisfies the types.
  expect(result).toMatchObject({ success: true });
  return result.success ? result.data : [];
}

const ignore = () => undefined;
const services = {
  logger: {
    trace: ignore,
    debug: ignore,
    log: ignore,
    warn: ignore,
    error: ignore,
    custom: ignore,
  },
  tracer: { startSpan: () => ({ end: ignore }) },
  signal: new AbortController().signal,
};
