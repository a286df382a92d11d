/*
 * Loads transcoders, settles which of them owns each edge, and starts one when it is first asked
 * for. Loading goes through the registrations in order and fills a map that callers hold, while
 * starting runs once for each loaded transcoder and yields the context that its implementation
 * works with. What has started is listed apart from what is loaded, and disposal works from that
 * list.
 */
import { messageOf } from '@zorlen/core';
import type { TranscoderRegistration } from '../../contracts/registrations.ts';
import type { TranscoderEdge, TranscoderImplementation } from '../../contracts/transcoder.ts';
import { resolveRuntimePluginDefinition } from '../../plugins/plugin-capabilities.ts';
import type { LoadedTranscoder, PluginLoading, RuntimeServices } from '../parts.ts';
import { withinSpan } from '../spans.ts';
import { createImplementationAssets } from './implementation-assets.ts';
import { disposeEach, parseOptions, type StartedPlugin } from './plugin-registrations.ts';
import { createSharedWork } from './shared-work.ts';

export interface Transcoders extends Pick<
  PluginLoading,
  'transcoders' | 'initializeTranscoder' | 'dispose'
> {
  /** These transcoders take the place of all earlier ones. One that can't be loaded is logged and left out. */
  load(registrations: readonly TranscoderRegistration[]): Promise<void>;
}

export function createTranscoders(
  services: Pick<RuntimeServices, 'logger' | 'tracer'>,
): Transcoders {
  // Handed out as it is, so it has to be cleared and filled in place: another map would never
  // reach those who hold this one.
  const transcoders = new Map<string, LoadedTranscoder>();
  let started: readonly StartedPlugin[] = [];
  // The key is the loaded object and not its id, so a transcoder that is loaded again under the
  // same id also starts again.
  const starts = createSharedWork<LoadedTranscoder, unknown>();
  const assets = createImplementationAssets();

  const start = async (transcoder: LoadedTranscoder) => {
    const { id, implementation, options, implementationAssets } = transcoder;
    const loader = assets.createLoader(id, implementationAssets);
    // Assets are verified before the implementation sees them, unless it asks for them on use; a
    // failed check then keeps it from initializing.
    if (implementation.implementationAssetLoading !== 'on-use') {
      await assets.verify(id, implementationAssets);
    }
    const { logger, tracer } = services;
    const context = await implementation.initialize?.(options, {
      logger,
      tracer,
      implementationAssets: loader,
    });
    // Noted once initialize has succeeded, so that disposal isn't asked to end something that
    // never began.
    started = [...started, { id, implementation, context }];
    return context;
  };

  return {
    transcoders,

    async load(registrations) {
      // The started list stays as it is, so transcoders from an earlier load are still disposed of
      // in the end.
      transcoders.clear();
      const { logger, tracer } = services;
      const span = tracer.startSpan('kernel.load-transcoders', { count: registrations.length });
      for (const registration of registrations) {
        const { id } = registration;
        // Just the transcoders that did load claim edges. If the first of two with the same edge
        // fails, the second keeps it. This is why they load one after another.
        const claimed = [...transcoders.values()].flatMap(({ edges }) => edges);
        try {
          const transcoder = await withinSpan(tracer, 'kernel.load-transcoder', { id }, () =>
            loadTranscoder(registration, claimed),
          );
          transcoders.set(id, transcoder);
          logger.debug(`Registered transcoder: ${id} with ${transcoder.edges.length} edge(s)`);
        } catch (error) {
          logger.error(`Failed to load transcoder ${id}: ${messageOf(error)}`);
        }
      }
      span.end();
    },

    initializeTranscoder: (transcoder) => starts.once(transcoder, () => start(transcoder)),

    async dispose() {
      // Taken aside before the state is emptied, which happens ahead of the wait, so nothing of
      // the old state is handed out meanwhile.
      const plugins = started;
      transcoders.clear();
      started = [];
      starts.clear();
      assets.clear();
      await disposeEach('Transcoder', plugins, services.logger);
    },
  };
}

/** An edge belongs to the first transcoder that has it. */
async function loadTranscoder(
  registration: TranscoderRegistration,
  claimed: readonly TranscoderEdge[],
): Promise<LoadedTranscoder> {
  const implementation = await resolveRuntimePluginDefinition<TranscoderImplementation>(
    'transcoder',
    registration,
  );
  // If a→b is claimed and this one has a→b and a→c, it is left with a→c. It stays registered even
  // if no edge remains.
  return {
    id: registration.id,
    implementation,
    options: await parseOptions(implementation.optionsSchema, registration.options),
    edges: implementation.edges.filter(
      ({ from, to }) => !claimed.some((edge) => edge.from === from && edge.to === to),
    ),
    implementationAssets: implementation.implementationAssets ?? [],
  };
}
