import type { z } from 'zod';
import type { BundlerDefinition, BundlerImplementation } from '../contracts/bundler.ts';
import type { KernelDefinition } from '../contracts/kernel.ts';
import type { MiddlewareDefinition, MiddlewareImplementation } from '../contracts/middleware.ts';
import type {
  BundlerRegistration,
  CapabilityRegistration,
  KernelRegistration,
  TranscoderRegistration,
} from '../contracts/registrations.ts';
import type { TranscoderDefinition, TranscoderImplementation } from '../contracts/transcoder.ts';
import { validateRuntimeContentDeclarations } from './content/content-request.ts';
import {
  attachRuntimePluginDefinition,
  attachRuntimePluginFactoryOptions,
  type CapabilityFactory,
} from './plugin-capabilities.ts';

/** The registration tells all that the definition states. The operations are loaded at the first use. */
export function defineKernel<OptionsSchema extends z.ZodType = z.ZodNever>(
  definition: KernelDefinition<OptionsSchema>,
): CapabilityFactory<z.input<OptionsSchema>, KernelRegistration> {
  const { operations, ...facts } = definition;
  return createFactory('Kernel', definition, (registration) =>
    attachRuntimePluginDefinition({ ...facts, ...registration }, operations),
  );
}

export function defineMiddlewareV2<OptionsSchema extends z.ZodType = z.ZodNever>(
  definition: MiddlewareDefinition<OptionsSchema>,
): CapabilityFactory<z.input<OptionsSchema>> {
  const { id, permissions, ...rest } = definition;
  const { views = {}, exports = {} } = definition.content ?? {};
  validateRuntimeContentDeclarations(id, [
    ...Object.entries(views).map(([type, keys]) => [`content.views.${type}`, keys] as const),
    ...Object.entries(exports).map(
      ([format, keys]) => [`content.exports.${format}`, keys] as const,
    ),
  ]);
  if (definition.mutates === false && definition.resolve !== undefined) {
    throw new Error(`Middleware "${id}" cannot declare resolve when mutates is false.`);
  }
  const implementation: MiddlewareImplementation<OptionsSchema> = { version: '1', ...rest };
  return createFactory('Middleware', { id, permissions, ...rest }, (registration) =>
    attachRuntimePluginDefinition(registration, () => implementation),
  );
}

export function defineBundler<OptionsSchema extends z.ZodType = z.ZodNever, Context = unknown>(
  definition: BundlerDefinition<OptionsSchema, Context>,
): CapabilityFactory<z.input<OptionsSchema>, BundlerRegistration> {
  const { id, permissions, extensions: declared, ...rest } = definition;
  return createFactory('Bundler', { id, permissions, ...rest }, (registration, options) => {
    const extensions = typeof declared === 'function' ? declared(options) : declared;
    const implementation: BundlerImplementation<OptionsSchema, Context> = { ...rest, extensions };
    return attachRuntimePluginDefinition({ ...registration, extensions }, () => implementation);
  });
}

export function defineTranscoder<OptionsSchema extends z.ZodType = z.ZodNever, Context = unknown>(
  definition: TranscoderDefinition<OptionsSchema, Context>,
): CapabilityFactory<z.input<OptionsSchema>, TranscoderRegistration> {
  const { id, permissions, ...rest } = definition;
  const implementation: TranscoderImplementation<OptionsSchema, Context> = rest;
  validateRuntimeContentDeclarations(
    id,
    definition.edges.map(({ content }, index) => [`edges.${index}.content`, content]),
  );
  const edges = definition.edges.map(({ from, to }) => ({ from, to }));
  return createFactory('Transcoder', { id, permissions, ...rest }, (registration) =>
    attachRuntimePluginDefinition({ ...registration, edges }, () => implementation),
  );
}

interface CapabilityDefinition {
  readonly id: string;
  readonly permissions?: unknown;
  readonly optionsSchema?: z.ZodType;
}

/** Options are accepted exactly when there is a schema for them; the host checks them with it. */
function createFactory<Options, Registration extends CapabilityRegistration>(
  role: string,
  { id, permissions, optionsSchema }: CapabilityDefinition,
  complete: (registration: CapabilityRegistration, options: Options | undefined) => Registration,
): CapabilityFactory<Options, Registration> {
  const acceptsOptions = optionsSchema !== undefined;
  const factory: CapabilityFactory<Options, Registration> = (options) => {
    if (options !== undefined && !acceptsOptions) {
      throw new TypeError(`${role} "${id}" does not accept options.`);
    }
    const registration = {
      id,
      ...(permissions !== undefined && { permissions }),
      ...(options !== undefined && { options }),
    };
    return complete(registration, options);
  };
  return attachRuntimePluginFactoryOptions(factory, acceptsOptions);
}
