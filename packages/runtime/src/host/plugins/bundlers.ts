/*
 * Resolves the registered bundlers and starts one when a model first needs it. `load` fills
 * `loaded`; the two `ensure` methods choose from it and go through `starts`, so that calls for the
 * same bundler share one start. A bundler joins `started` when its start is complete, and
 * `dispose` empties all of this state before it lets the bundlers go.
 */
import type { BundlerImplementation } from '../../contracts/bundler.ts';
import type { BundlerRegistration } from '../../contracts/registrations.ts';
import { resolveRuntimePluginDefinition } from '../../plugins/plugin-capabilities.ts';
import type { PluginLoading, RuntimeServices, StartedBundler } from '../parts.ts';
import { withinSpan } from '../spans.ts';
import type { WorkerState } from '../state.ts';
import { disposeEach, parseOptions } from './plugin-registrations.ts';
import { createSharedWork } from './shared-work.ts';

export interface Bundlers extends Pick<
  PluginLoading,
  'startedBundlers' | 'ensureBundlerForExtension' | 'ensureAnyBundler' | 'dispose'
> {
  /** These bundlers take the place of all earlier ones. Nothing starts yet: what a model needs isn't known. */
  load(registrations: readonly BundlerRegistration[]): Promise<void>;
}

interface LoadedBundler {
  readonly registration: BundlerRegistration;
  readonly implementation: BundlerImplementation;
}

export function createBundlers(
  { registeredModules }: Pick<WorkerState, 'registeredModules'>,
  services: Pick<RuntimeServices, 'logger' | 'tracer' | 'bundlerFilesystem'>,
): Bundlers {
  let loaded: readonly LoadedBundler[] = [];
  let started: readonly StartedBundler[] = [];
  const starts = createSharedWork<LoadedBundler, StartedBundler>();

  const ensureStarted = (bundler: LoadedBundler) =>
    starts.once(bundler, () =>
      withinSpan(services.tracer, 'kernel.bundler-context-init', {}, () => start(bundler)),
    );

  // Modules go in after `initialize`, since `registerModule` needs its context, and before the
  // bundler is listed, so whoever reads `started` finds bundlers that have them. A throw on the
  // way leaves the list as it was.
  const start = async ({ registration, implementation }: LoadedBundler) => {
    const options = await parseOptions(implementation.optionsSchema, registration.options);
    const filesystem = services.bundlerFilesystem;
    const context = await implementation.initialize(options, { filesystem });
    for (const [name, module] of registeredModules) {
      implementation.registerModule({ name, module }, context);
    }
    const bundler = { id: registration.id, implementation, context };
    started = [...started, bundler];
    return bundler;
  };

  return {
    async load(registrations) {
      loaded = await withinSpan(services.tracer, 'kernel.bundler-init', {}, () =>
        Promise.all(registrations.map(loadBundler)),
      );
    },

    get startedBundlers() {
      return started;
    },

    async ensureBundlerForExtension(extension) {
      // The first registration wins: with `ts, js` before `js, css`, a "js" file goes to the first
      // bundler and a "css" file to the second. Extensions are compared as written, without a dot.
      const bundler = loaded.find((some) => some.registration.extensions.includes(extension));
      if (!bundler) throw new Error(`No bundler registered for .${extension} files`);
      return ensureStarted(bundler);
    },

    async ensureAnyBundler() {
      // One that runs already saves a start; else the first registration is started, whatever its
      // extensions.
      const [first] = started;
      if (first) return first;
      const [bundler] = loaded;
      if (!bundler) throw new Error('No bundler is registered that could run code');
      return ensureStarted(bundler);
    },

    async dispose() {
      // The list is taken and the state emptied before the first await, so a call made during the
      // disposal isn't given a bundler that is being let go.
      const bundlers = started;
      loaded = [];
      started = [];
      starts.clear();
      await disposeEach('Bundler', bundlers, services.logger);
    },
  };
}

async function loadBundler(registration: BundlerRegistration): Promise<LoadedBundler> {
  const implementation = await resolveRuntimePluginDefinition<BundlerImplementation>(
    'bundler',
    registration,
  );
  return { registration, implementation };
}
