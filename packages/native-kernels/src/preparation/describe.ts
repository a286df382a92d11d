/*
 * Sums up one dependency for a listing, from two questions to the same states: what is sealed
 * here, and what would be chosen today. The sealed closure's receipt wins for integrity and
 * target; today's choice fills them in when nothing is sealed, and gives the download size in both
 * cases. Nothing is downloaded or built for it.
 */
import type { PreparationPlugin, VariantTarget } from '../contract.ts';
import { receiptReader, type ClosureStates } from './closure-states.ts';
import { downloadBytes } from './resolve.ts';

export interface DependencyDescription {
  readonly package: string;
  readonly dependency: string;
  readonly state: 'ready' | 'stale' | 'absent' | 'unsupported';
  readonly closureIntegrity?: string;
  readonly target?: VariantTarget;
  /** What a preparation downloads at most. */
  readonly byteLength?: number;
  readonly betterVariantAvailable?: VariantTarget;
}

export async function describeDependency(
  states: ClosureStates,
  plugin: PreparationPlugin,
  dependency: string,
): Promise<DependencyDescription> {
  const found = await states.ofDependency(plugin, dependency, receiptReader);
  const resolution = await states.resolve(plugin, dependency);
  const named = { package: plugin.package, dependency };
  // This is false when no variant can be chosen, and spreading false adds no field.
  const size = 'key' in resolution && { byteLength: downloadBytes(resolution.variant) };
  if ('view' in found) {
    const { status: state, better, view } = found;
    const { closureIntegrity, target } = view;
    const description = { ...named, state, closureIntegrity, target, ...size };
    return better ? { ...description, betterVariantAvailable: better } : description;
  }
  // Neither a sealed closure nor a variant to prepare is left here, so only the names are told.
  if (!('key' in resolution)) return { ...named, state: 'unsupported' };
  const { closureIntegrity, variant } = resolution;
  return { ...named, state: 'absent', closureIntegrity, target: variant.target, ...size };
}
