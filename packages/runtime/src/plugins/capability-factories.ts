/*
 * Turns capability definitions into factories, whose calls give registrations with a loader for
 * the implementation attached. The define functions do what is special to their role, and
 * `createFactory` does the rest: it guards the options, gathers id, permissions and options, and
 * lets the `complete` callback finish the registration. Content declarations are checked once, at
 * definition, while the callbacks run at each call of a factory.
 */
import type { z } from 'zod';
import type { BundlerDefinition } from '../contracts/bundler.ts';
import { validateRuntimeContentDeclarations } from '../contracts/content/content-request.ts';
import type { KernelDefinition } from '../contracts/kernel.ts';
import type { MiddlewareContent, MiddlewareDefinition } from '../contracts/middleware.ts';
import type {
  BundlerRegistration,
  CapabilityRegistration,
  KernelRegistration,
  TranscoderRegistration,
} from '../contracts/registrations.ts';
import type { TranscoderDefinition } from '../contracts/transcoder.ts';
import {
  attachRuntimePluginDefinition,
  attachRuntimePluginFactoryOptions,
  type CapabilityFactory,
} from './plugin-capabilities.ts';

/** The registration tells all that the definition states. The operations are loaded at the first use. */
export function defineKernel<OptionsSchema extends z.ZodType = z.ZodNever>(
  definition: KernelDefinition<OptionsSchema>,
): CapabilityFactory<z.input<OptionsSchema>, KernelRegistration> {
  // `operations` is itself the loader and is passed on uncalled; calling it here would undo the
  // late loading.
  const { operations, ...facts } = definition;
  return createFactory('Kernel', definition, (registration) =>
    attachRuntimePluginDefinition({ ...facts, ...registration }, operations),
  );
}

/**
 * Both checks run before the factory is made, so a faulty middleware throws where its module
 * defines it.
 */
export function defineMiddlewareV2<OptionsSchema extends z.ZodType = z.ZodNever>(
  definition: MiddlewareDefinition<OptionsSchema>,
): CapabilityFactory<z.input<OptionsSchema>> {
  const { id, content, mutates, resolve } = definition;
  validateRuntimeContentDeclarations(id, [
    ...declarationsUnder('content.views', content?.views),
    ...declarationsUnder('content.exports', content?.exports),
  ]);
  // Only an explicit false conflicts with `resolve`; leaving `mutates` out does not.
  if (mutates === false && resolve !== undefined) {
    throw new Error(`Middleware "${id}" cannot declare resolve when mutates is false.`);
  }
  // The default version stands first in the spread, so a `version` among the definition's own
  // fields replaces it.
  return createFactory('Middleware', definition, (registration, implementation) =>
    attachRuntimePluginDefinition(registration, () => ({ version: '1', ...implementation })),
  );
}

/**
 * Names each declaration by its path for the messages: key 'glb' under 'content.exports' becomes
 * 'content.exports.glb'. Missing content gives an empty list.
 */
function declarationsUnder(path: string, byKey: MiddlewareContent[keyof MiddlewareContent] = {}) {
  return Object.entries(byKey).map(
    ([key, declaration]) => [`${path}.${key}`, declaration] as const,
  );
}

export function defineBundler<OptionsSchema extends z.ZodType = z.ZodNever, Context = unknown>(
  definition: BundlerDefinition<OptionsSchema, Context>,
): CapabilityFactory<z.input<OptionsSchema>, BundlerRegistration> {
  const { extensions: declared } = definition;
  return createFactory('Bundler', definition, (registration, implementation, options) => {
    // Worked out once per call, so the registration and the loaded definition can't disagree. In
    // the definition the list also replaces a declared function.
    const extensions = typeof declared === 'function' ? declared(options) : declared;
    return attachRuntimePluginDefinition({ ...registration, extensions }, () => ({
      ...implementation,
      extensions,
    }));
  });
}

export function defineTranscoder<OptionsSchema extends z.ZodType = z.ZodNever, Context = unknown>(
  definition: TranscoderDefinition<OptionsSchema, Context>,
): CapabilityFactory<z.input<OptionsSchema>, TranscoderRegistration> {
  validateRuntimeContentDeclarations(
    definition.id,
    definition.edges.map(({ content }, index) => [`edges.${index}.content`, content]),
  );
  // Only the ends of each edge are listed. The definition's own `edges`, with their content, stay
  // in the implementation.
  const edges = definition.edges.map(({ from, to }) => ({ from, to }));
  return createFactory('Transcoder', definition, (registration, implementation) =>
    attachRuntimePluginDefinition({ ...registration, edges }, () => implementation),
  );
}

/**
 * What `createFactory` needs to know of a definition; other fields pass through it untouched.
 */
interface CapabilityDefinition {
  readonly id: string;
  readonly permissions?: unknown;
  readonly optionsSchema?: z.ZodType;
}

/**
 * Options are accepted exactly when there is a schema for them; the host checks them with it. `complete` is
 * given what every registration has, and the definition without it.
 */
function createFactory<
  Definition extends CapabilityDefinition,
  Options,
  Registration extends CapabilityRegistration,
>(
  role: string,
  { id, permissions, ...implementation }: Definition,
  complete: (
    registration: CapabilityRegistration,
    implementation: Omit<Definition, 'id' | 'permissions'>,
    options: Options | undefined,
  ) => Registration,
): CapabilityFactory<Options, Registration> {
  // Settled once per definition, then used both to guard calls and to mark the factory, so that
  // `definePlugin` can refuse options before calling it.
  const acceptsOptions = implementation.optionsSchema !== undefined;
  const factory: CapabilityFactory<Options, Registration> = (options) => {
    if (options !== undefined && !acceptsOptions) {
      throw new TypeError(`${role} "${id}" does not accept options.`);
    }
    // Spreading false adds nothing, so a key that was not given is absent rather than present with
    // undefined.
    const registration = {
      id,
      ...(permissions !== undefined && { permissions }),
      ...(options !== undefined && { options }),
    };
    // The options go on as the caller wrote them: a bundler's `extensions` function sees them
    // before the schema has filled in defaults.
    return complete(registration, implementation, options);
  };
  return attachRuntimePluginFactoryOptions(factory, acceptsOptions);
}
