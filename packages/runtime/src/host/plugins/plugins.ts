/*
 * Checks and loads the middleware, bundlers and transcoders that a runtime lists, and gives the
 * host one object through which to reach them. Configuring refuses duplicate ids and edges before
 * anything is loaded, then resolves the middleware, and then has the bundlers and transcoders load
 * in turn. The middleware list is held here and replaced at each configuration, while bundlers and
 * transcoders keep their own state and the object passes calls on to them.
 */
import type { MiddlewareImplementation, ResolvedMiddleware } from '../../contracts/middleware.ts';
import type {
  CapabilityRegistration,
  TranscoderRegistration,
} from '../../contracts/registrations.ts';
import { resolveRuntimePluginDefinition } from '../../plugins/plugin-capabilities.ts';
import type { PluginLoading, RuntimeServices } from '../parts.ts';
import { withinSpan } from '../spans.ts';
import type { WorkerState } from '../state.ts';
import { createBundlers } from './bundlers.ts';
import { assertUniqueIds, parseOptions } from './plugin-registrations.ts';
import { createTranscoders } from './transcoders.ts';

/** Loads what a runtime lists besides its kernels. Bundlers and transcoders start at their first use. */
export function createPluginLoading(
  state: Pick<WorkerState, 'registeredModules'>,
  services: Pick<RuntimeServices, 'logger' | 'tracer' | 'bundlerFilesystem'>,
): PluginLoading {
  const bundlers = createBundlers(state, services);
  const transcoders = createTranscoders(services);
  // Replaced as a whole after all entries have resolved, so a definition that fails leaves the
  // former list in place.
  let middleware: readonly ResolvedMiddleware[] = [];

  return {
    async configureRuntimePlugins(capabilities) {
      assertUniqueIds('middleware', capabilities.middleware);
      assertUniqueIds('bundler', capabilities.bundlers);
      assertUniqueIds('transcoder', capabilities.transcoders);
      assertUniqueTranscoderEdges(capabilities.transcoders);

      const count = capabilities.middleware.length;
      middleware = await withinSpan(services.tracer, 'kernel.load-middleware', { count }, () =>
        Promise.all(capabilities.middleware.map(resolveMiddleware)),
      );
      await bundlers.load(capabilities.bundlers);
      await transcoders.load(capabilities.transcoders);
    },

    // A getter, because configuring assigns another array: a plain property would go on showing
    // the empty first one.
    get middleware() {
      return middleware;
    },

    get startedBundlers() {
      return bundlers.startedBundlers;
    },
    ensureBundlerForExtension: bundlers.ensureBundlerForExtension,
    ensureAnyBundler: bundlers.ensureAnyBundler,

    transcoders: transcoders.transcoders,
    initializeTranscoder: transcoders.initializeTranscoder,

    async dispose() {
      await bundlers.dispose();
      await transcoders.dispose();
    },
  };
}

/**
 * An edge listed twice by one transcoder is refused, but one shared by two is merely warned of,
 * since loading settles whose it is.
 */
function assertUniqueTranscoderEdges(registrations: readonly TranscoderRegistration[]): void {
  const owners = new Map<string, string>();
  for (const { id, edges } of registrations) {
    for (const { from, to } of edges) {
      // The null character keeps pairs apart: without it, "a" and "bc" would have the same key as
      // "ab" and "c".
      const key = `${from}\0${to}`;
      const owner = owners.get(key);
      if (owner === undefined) {
        owners.set(key, id);
      } else if (owner === id) {
        throw new Error(`Duplicate transcoder edge ${from} → ${to} registered twice by "${id}".`);
      } else {
        console.warn(
          `[kernel-worker] transcoder edge ${from} → ${to} from "${id}" is shadowed by "${owner}" (first registration wins).`,
        );
      }
    }
  }
}

async function resolveMiddleware(
  registration: CapabilityRegistration,
): Promise<ResolvedMiddleware> {
  const middleware = await resolveRuntimePluginDefinition<MiddlewareImplementation>(
    'middleware',
    registration,
  );
  // Without a schema, the options of the registration are dropped and the middleware gets an empty
  // object.
  const { optionsSchema, enabled = true } = middleware;
  const options = optionsSchema ? await parseOptions(optionsSchema, registration.options) : {};
  return {
    id: registration.id,
    middleware,
    options: options as ResolvedMiddleware['options'],
    enabled,
  };
}
