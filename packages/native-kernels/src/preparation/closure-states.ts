import { randomUuid } from '@zorlen/core';
import type {
  LaunchView,
  PreparationPlugin,
  PreparationRefusal,
  VariantTarget,
} from '../contract.ts';
import { readLaunch, readReceipt, type StoredReceipt } from '../store/closures.ts';
import type { StoreLayout } from '../store/layout.ts';
import { linkEntryOf, readLink, writeLink } from '../store/links.ts';
import { detectHostIndicators, type HostIndicators } from '../variants/host-indicators.ts';
import type { VariantOptions } from '../variants/select-variant.ts';
import { declaredVariants, resolveDependency, type Resolution } from './resolve.ts';
import type { NormalizedSelection } from './selection.ts';

/** What is known of a dependency on this computer. The view is as much as the reader wants of its closure. */
export type DependencyState<View> =
  | SealedState<View>
  | { readonly status: 'absent' }
  | { readonly status: 'unsupported'; readonly refusal: PreparationRefusal };

export interface SealedState<View> {
  /** "stale" closures were last checked by another version of Qiv. */
  readonly status: 'ready' | 'stale';
  readonly key: string;
  readonly view: View;
  /** What would be chosen today, if that is something else. */
  readonly better?: VariantTarget;
}

export type SelectionState<View> =
  | {
      readonly status: 'ready';
      readonly closures: readonly (readonly [dependency: string, SealedState<View>])[];
    }
  | { readonly status: 'idle' }
  | ({ readonly status: 'blocked'; readonly attemptId: string } & PreparationRefusal);

/** How much of a closure is read. */
interface Reader<View> {
  /** Whether it is to be found out what would be chosen today. */
  readonly wantsBetter: boolean;
  read(
    layout: StoreLayout,
    key: string,
  ): Promise<{ readonly view: View; readonly qivVersion: string } | undefined>;
}

/** Reads so little that each start of the application can ask. */
export const launchReader: Reader<LaunchView> = {
  wantsBetter: false,
  async read(layout, key) {
    const sealed = await readLaunch(layout, key);
    return sealed && { view: sealed.launch, qivVersion: sealed.qivVersion };
  },
};

export const receiptReader: Reader<StoredReceipt> = {
  wantsBetter: true,
  async read(layout, key) {
    const receipt = await readReceipt(layout, key);
    return receipt && { view: receipt, qivVersion: receipt.qivVersion };
  },
};

interface ClosureStatesOptions {
  readonly layout: StoreLayout;
  readonly hostPath: string;
  readonly qivVersion: string;
  readonly indicators: HostIndicators | undefined;
  readonly selection: Pick<VariantOptions, 'target' | 'emulation'>;
}

/** Knows which closures this installation uses, and which it would choose. */
export class ClosureStates {
  readonly #options: ClosureStatesOptions;
  #host: Promise<HostIndicators | undefined> | undefined;

  constructor(options: ClosureStatesOptions) {
    this.#options = options;
  }

  async resolve(plugin: PreparationPlugin, dependency: string): Promise<Resolution> {
    const { indicators, selection } = this.#options;
    this.#host ??= indicators ? Promise.resolve(indicators) : detectHostIndicators();
    return resolveDependency(plugin, dependency, await this.#host, selection);
  }

  async ofSelection<View>(
    { plugin, dependencies }: NormalizedSelection,
    reader: Reader<View>,
  ): Promise<SelectionState<View>> {
    const closures: (readonly [string, SealedState<View>])[] = [];
    for (const dependency of dependencies) {
      const state = await this.ofDependency(plugin, dependency, reader);
      if (state.status === 'unsupported') {
        return { status: 'blocked', attemptId: randomUuid(), ...state.refusal };
      }
      if (state.status === 'ready') closures.push([dependency, state]);
    }
    if (closures.length < dependencies.length) return { status: 'idle' };
    const { layout, hostPath } = this.#options;
    const used = closures.map(([name, { key }]) => [linkEntryOf(plugin.package, name), key]);
    await writeLink(layout, hostPath, Object.fromEntries(used));
    return { status: 'ready', closures };
  }

  /** A closure in use stays in use, also after an update of the system would have another one chosen. */
  async ofDependency<View>(
    plugin: PreparationPlugin,
    dependency: string,
    { wantsBetter, read }: Reader<View>,
  ): Promise<DependencyState<View>> {
    const { layout, hostPath, qivVersion } = this.#options;
    const sealedState = async (key: string): Promise<SealedState<View> | undefined> => {
      const sealed = await read(layout, key);
      const status = sealed?.qivVersion === qivVersion ? 'ready' : 'stale';
      return sealed && { status, key, view: sealed.view };
    };

    const linked = (await readLink(layout, hostPath))[linkEntryOf(plugin.package, dependency)];
    const declared = declaredVariants(plugin, dependency).find(({ key }) => key === linked);
    const inUse = declared && (await sealedState(declared.key));
    if (inUse && !wantsBetter) return inUse;
    const today = await this.resolve(plugin, dependency);
    if (inUse) {
      const isBetter = today.status === 'selected' && today.key !== inUse.key;
      return isBetter ? { ...inUse, better: today.variant.target } : inUse;
    }
    if (today.status === 'selected') return (await sealedState(today.key)) ?? { status: 'absent' };
    const { status: _, ...refusal } = today;
    return { status: 'unsupported', refusal };
  }
}
