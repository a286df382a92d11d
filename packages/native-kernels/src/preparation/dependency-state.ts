import type { PreparationPlugin, PreparationRefusal, VariantTarget } from '../contract.ts';
import { linkEntryOf, type LinkedClosures } from '../store/links.ts';
import { declaredVariants, type Resolution } from './resolve.ts';

/** A closure that lies in the store, as a reader of the store sees it. */
export interface Sealed<View> {
  readonly view: View;
  readonly qivVersion: string;
}

export type DependencyState<View> =
  | {
      /** "stale" closures were last checked by another version of Qiv. */
      readonly status: 'ready' | 'stale';
      readonly key: string;
      readonly view: View;
      /** What would be chosen today, if that is something else. */
      readonly better?: VariantTarget;
    }
  | { readonly status: 'absent' }
  | { readonly status: 'unsupported'; readonly refusal: PreparationRefusal };

interface StateSource<View> {
  readonly plugin: PreparationPlugin;
  readonly dependency: string;
  readonly qivVersion: string;
  /** What this installation uses. */
  readonly linked: LinkedClosures;
  read(key: string): Promise<Sealed<View> | undefined>;
  /** Not asked when the closure in use is all that matters. */
  resolve(): Promise<Resolution>;
  readonly wantsBetter: boolean;
}

/** A closure in use stays in use, also after an update of the system would have another one chosen. */
export async function dependencyState<View>({
  plugin,
  dependency,
  qivVersion,
  linked,
  read,
  resolve,
  wantsBetter,
}: StateSource<View>): Promise<DependencyState<View>> {
  const stateOf = (key: string, sealed: Sealed<View>) =>
    ({
      status: sealed.qivVersion === qivVersion ? 'ready' : 'stale',
      key,
      view: sealed.view,
    }) as const;

  const key = linked[linkEntryOf(plugin.package, dependency)];
  const isDeclared = declaredVariants(plugin, dependency).some((one) => one.key === key);
  const inUse = key !== undefined && isDeclared ? await read(key) : undefined;
  if (key !== undefined && inUse) {
    const state = stateOf(key, inUse);
    if (!wantsBetter) return state;
    const today = await resolve();
    if (today.status === 'blocked' || today.key === key) return state;
    return { ...state, better: today.variant.target };
  }
  const resolution = await resolve();
  if (resolution.status === 'blocked') {
    const { status: _, ...refusal } = resolution;
    return { status: 'unsupported', refusal };
  }
  const sealed = await read(resolution.key);
  return sealed ? stateOf(resolution.key, sealed) : { status: 'absent' };
}
