import { isPlainRecord } from '@zorlen/core';
import type { CapabilityFactory, KernelRegistration } from '@zorlen/runtime';
import type { NativeDeployment } from '../contract.ts';

const deploymentSlot = Symbol('native-deployment');

/**
 * Ties a kernel to what is prepared for it. Each registration is compared with the package's manifest: a kernel that
 * isn't declared there could never be prepared.
 */
export function withNativeDeployment<Options, Registration extends KernelRegistration>(
  factory: CapabilityFactory<Options, Registration>,
  deployment: NativeDeployment,
): CapabilityFactory<Options, Registration> {
  const bound: CapabilityFactory<Options, Registration> = (...options) => {
    const registration = factory(...options);
    assertDeclared(registration, deployment);
    return Object.defineProperty(registration, deploymentSlot, { value: deployment });
  };
  // Plug-ins read marks off their factories.
  const { prototype: _, ...marks } = Object.getOwnPropertyDescriptors(
    factory,
  ) as PropertyDescriptorMap;
  return Object.defineProperties(bound, marks);
}

function assertDeclared(
  { id, extensions }: KernelRegistration,
  deployment: NativeDeployment,
): void {
  const declared = manifestExtensions(deployment, id);
  if (!declared) {
    throw new TypeError(`${deployment.package}'s qiv-plugin.json declares no kernel '${id}'.`);
  }
  const missing = extensions.filter((extension) => !declared.includes(extension));
  if (missing.length === 0) return;
  const list = missing.map((extension) => `'${extension}'`).join(', ');
  throw new TypeError(
    `${deployment.package}'s qiv-plugin.json does not declare kernel '${id}' for ${list}.`,
  );
}

/** Reads only what it needs of the manifest, which is checked when something is to be prepared. */
export function manifestExtensions(
  deployment: Pick<NativeDeployment, 'manifest'>,
  kernel: string,
): readonly string[] | undefined {
  return kernelMember<string>(deployment, kernel, 'extensions');
}

/** The names of what a kernel needs, the one that it starts from first. */
export function manifestRequires(
  deployment: Pick<NativeDeployment, 'manifest'>,
  kernel: string,
): readonly string[] {
  return kernelMember<string>(deployment, kernel, 'requires') ?? [];
}

function kernelMember<Item>(
  { manifest }: Pick<NativeDeployment, 'manifest'>,
  kernel: string,
  member: string,
): readonly Item[] | undefined {
  const kernels = isPlainRecord(manifest) ? manifest['kernels'] : undefined;
  if (!isPlainRecord(kernels) || !Object.hasOwn(kernels, kernel)) return undefined;
  const entry = kernels[kernel];
  const value = isPlainRecord(entry) ? entry[member] : undefined;
  return Array.isArray(value) ? value : undefined;
}
