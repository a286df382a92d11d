import type { KernelFacts } from './kernel.ts';
import type { TranscoderEdge } from './transcoder.ts';

/**
 * One capability that a runtime lists, with the options it was invoked with. What it runs is loaded apart,
 * by `resolveRuntimePluginDefinition`.
 */
export interface CapabilityRegistration {
  readonly id: string;
  readonly permissions?: unknown;
  readonly options?: unknown;
}

/** Everything that a host has to know of a kernel before a model needs it. */
export interface KernelRegistration extends CapabilityRegistration, KernelFacts {}

export interface BundlerRegistration extends CapabilityRegistration {
  readonly extensions: readonly string[];
}

export interface TranscoderRegistration extends CapabilityRegistration {
  readonly edges: readonly Pick<TranscoderEdge, 'from' | 'to'>[];
}
