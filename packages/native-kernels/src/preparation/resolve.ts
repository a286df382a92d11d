/*
 * Decides which declared variant of a dependency a host gets and which closure belongs to it. The
 * choice is made from the manifest and the host's indicators without touching the disk, and ends
 * either in a variant with its closure key or in a refusal whose message can be shown to the user.
 * Refusals are returned and not thrown, so callers have to look at the status first.
 */
import type { DependencyVariant, PreparationPlugin, PreparationRefusal } from '../contract.ts';
import { targetKey } from '../manifest/target.ts';
import { closureIntegrityOf, closureKeyOf } from '../store/integrity.ts';
import type { HostIndicators } from '../variants/host-indicators.ts';
import { hostKey, selectVariant, type VariantOptions } from '../variants/select-variant.ts';

/** A variant with the name of the closure that is built from it. */
export interface KeyedVariant {
  readonly variant: DependencyVariant;
  readonly closureIntegrity: string;
  readonly key: string;
}

export type Resolution =
  | ({ readonly status: 'selected' } & KeyedVariant)
  | ({ readonly status: 'blocked' } & PreparationRefusal);

type DeclaringPlugin = Pick<PreparationPlugin, 'package' | 'deployment'>;

/** All variants of a dependency, whatever host they are for. */
export function declaredVariants(
  { package: owner, deployment }: DeclaringPlugin,
  dependency: string,
): KeyedVariant[] {
  // The dependency must be declared in the deployment; an unknown name fails here with a
  // TypeError.
  return deployment.dependencies[dependency]!.map((variant) => {
    const closureIntegrity = closureIntegrityOf({
      package: owner,
      dependency,
      files: variant.files,
    });
    return { variant, closureIntegrity, key: closureKeyOf(closureIntegrity)! };
  });
}

/** Chooses what this host needs of a dependency, or tells why there is nothing for it. */
export function resolveDependency(
  plugin: DeclaringPlugin,
  dependency: string,
  host: HostIndicators | undefined,
  selection: Pick<VariantOptions, 'target' | 'emulation'>,
): Resolution {
  const { package: owner, deployment } = plugin;
  // Without indicators there is nothing to compare variants with, so the message names the
  // platform from the process itself.
  if (!host) {
    const message = `Qiv has no native runtime for ${process.platform}-${process.arch}; ${owner} cannot run on this machine.`;
    return blocked(message, { axis: 'os' });
  }
  const variants = deployment.dependencies[dependency]!;
  // Has to come before the selection, which could otherwise give a more general reason. A single
  // native variant is enough to refuse; a dependency without any goes on to the normal choice.
  if (host.os === 'win32' && variants.some(({ target }) => target.runtime === 'native')) {
    const message = `Native kernels do not run on Windows yet: Qiv has no Windows sandbox, and no native worker runs unsandboxed. Use macOS or Linux (glibc) for ${owner}.`;
    return blocked(message, { axis: 'os' });
  }
  const found = selectVariant(variants, host, selection);
  if (found.status === 'selected') {
    // Compares objects, not contents, so the selection must hand back the very variant it was
    // given. A copy would not be found, and the result would lack its key.
    const keyed = declaredVariants(plugin, dependency).find(
      ({ variant }) => variant === found.variant,
    )!;
    return { status: 'selected', ...keyed };
  }
  const { axis, nearest } = found;
  const nearestKey = nearest ? targetKey(nearest) : 'none';
  // A forced target gets its own message, so that the user looks at the setting and not at the
  // machine.
  const message =
    selection.target === undefined
      ? `${owner} declares no ${dependency} variant for this host (${hostKey(host)}; failing axis: ${axis}; nearest declared: ${nearestKey}).`
      : `QIV_DEPENDENCY_TARGET=${selection.target} names no ${dependency} variant that ${owner} declares for this host (failing axis: ${axis}; nearest declared: ${nearestKey}).`;
  return blocked(message, { axis, ...(nearest && { nearest }) });
}

/** What a preparation downloads when nothing of it is there. */
export function downloadBytes({ files }: DependencyVariant): number {
  // Adds up the packed lengths, not the unpacked ones; a variant without files gives 0.
  return files.reduce((sum, { byteLength }) => sum + byteLength, 0);
}

function blocked(message: string, detail: unknown): Resolution {
  return { status: 'blocked', reason: 'unsupported-target', message, detail };
}
