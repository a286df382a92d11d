import type { DependencyVariant, HostArchitecture, VariantTarget } from '../contract.ts';
import { compareVersions, targetFloor, targetKey } from '../manifest/target.ts';
import type { HostIndicators } from './host-indicators.ts';

export interface VariantOptions {
  readonly runtime?: 'browser';
  /** A target's key. Takes its variant whatever this host is. */
  readonly target?: string;
  /** With false, programs for x64 processors aren't taken on others that could translate them. */
  readonly emulation?: boolean;
}

/** What kept a host from all declared variants. */
export type VariantAxis = 'runtime' | 'os' | 'arch' | 'libc' | 'osVersion' | 'libcVersion';

export type VariantSelection =
  | {
      readonly status: 'selected';
      readonly variant: DependencyVariant;
      /** The targets that were considered. */
      readonly candidates: readonly VariantTarget[];
      readonly emulated: boolean;
    }
  | {
      readonly status: 'unsupported';
      readonly axis: VariantAxis;
      /** The declared target that comes nearest. */
      readonly nearest?: VariantTarget;
    };

type NativeTarget = Extract<VariantTarget, { runtime: 'native' }>;
type NativeVariant = DependencyVariant & { readonly target: NativeTarget };

/** The variant of a dependency that this host should run. */
export function selectVariant(
  variants: readonly DependencyVariant[],
  host: HostIndicators,
  { runtime, target: forced, emulation }: VariantOptions = {},
): VariantSelection {
  if (runtime === 'browser') return selectBrowser(variants, host);
  const native = variants.filter(isNative);
  if (native.length === 0) return unsupportedOn('runtime', variants[0]?.target);
  if (forced !== undefined) return selectForced(native, host, forced);

  const own = variantsOf(native, hostKey(host));
  const suitable = own.find((variant) => isFloorSatisfied(variant, host));
  if (suitable) return selected(suitable, own);
  const canEmulate = host.arch === 'arm64' && host.os !== 'linux' && emulation !== false;
  if (canEmulate) {
    const foreign = variantsOf(native, hostKey(host, 'x64'));
    const emulated = foreign.find((variant) => isFloorSatisfied(variant, host));
    if (emulated) return selected(emulated, [...own, ...foreign], true);
  }
  return unsupported(native, host);
}

/** Names the host as targets are named. Where its C library can't be told, no target has this name. */
export function hostKey(host: HostIndicators, arch: HostArchitecture = host.arch): string {
  return host.os === 'linux'
    ? `${host.os}-${arch}-${host.libc ?? 'unknown'}`
    : `${host.os}-${arch}`;
}

function isNative(variant: DependencyVariant): variant is NativeVariant {
  return variant.target.runtime === 'native';
}

/** The variants for one kind of host. Those that need the newest system come first. */
function variantsOf(variants: readonly NativeVariant[], key: string): NativeVariant[] {
  return variants
    .filter(({ target }) => targetKey(target) === key)
    .toSorted((first, second) => compareVersions(floorOf(second), floorOf(first)));
}

const floorOf = ({ target }: NativeVariant) => targetFloor(target) ?? '0';

/** A host that doesn't tell its version is taken to be new enough: the kernel's first start will tell. */
function isFloorSatisfied({ target }: NativeVariant, host: HostIndicators): boolean {
  const floor = targetFloor(target);
  const version = host.os === 'linux' ? host.libcVersion : host.osVersion;
  return floor === undefined || version === undefined || compareVersions(version, floor) >= 0;
}

function selectForced(
  native: readonly NativeVariant[],
  host: HostIndicators,
  key: string,
): VariantSelection {
  const named = variantsOf(native, key);
  if (named.length === 0) {
    const [os, arch, libc] = key.split('-');
    const { libc: _, ...rest } = host;
    return unsupported(native, {
      ...rest,
      os,
      arch,
      ...(libc !== undefined && { libc }),
    } as HostIndicators);
  }
  // Nobody here knows the versions of another machine, so it gets what runs on most.
  const variant =
    key === hostKey(host)
      ? named.find((candidate) => isFloorSatisfied(candidate, host))
      : named.at(-1);
  return variant ? selected(variant, named) : unsupported(native, host);
}

function unsupported(native: readonly NativeVariant[], host: HostIndicators): VariantSelection {
  const ofSystem = native.filter(({ target }) => target.os === host.os);
  if (ofSystem.length === 0) return unsupportedOn('os', native[0]?.target);
  const ofArchitecture = ofSystem.filter(({ target }) => target.arch === host.arch);
  if (ofArchitecture.length === 0) return unsupportedOn('arch', ofSystem[0]?.target);
  const ofLibc = ofArchitecture.filter(
    ({ target }) => target.os !== 'linux' || target.libc === host.libc,
  );
  if (ofLibc.length === 0) return unsupportedOn('libc', ofArchitecture[0]?.target);
  const lowest = ofLibc.toSorted((first, second) =>
    compareVersions(floorOf(first), floorOf(second)),
  )[0];
  return unsupportedOn(host.os === 'linux' ? 'libcVersion' : 'osVersion', lowest?.target);
}

function selectBrowser(
  variants: readonly DependencyVariant[],
  host: HostIndicators,
): VariantSelection {
  const browser = variants.filter(({ target }) => target.runtime === 'browser');
  const withThreads = (threads: boolean) =>
    browser.find(
      ({ target }) => target.runtime === 'browser' && (target.threads ?? false) === threads,
    );
  const threaded = withThreads(true);
  const variant = (host.wasm.threads ? threaded : undefined) ?? withThreads(false);
  return variant ? selected(variant, browser) : unsupportedOn('runtime', threaded?.target);
}

function selected(
  variant: DependencyVariant,
  considered: readonly DependencyVariant[],
  emulated = false,
): VariantSelection {
  const candidates = considered.map(({ target }) => target);
  return { status: 'selected', variant, candidates, emulated };
}

function unsupportedOn(axis: VariantAxis, nearest: VariantTarget | undefined): VariantSelection {
  return { status: 'unsupported', axis, ...(nearest && { nearest }) };
}
