import { isPlainRecord, type JsonObject } from '@zorlen/core';
import type { PackageIssue } from './package-issue.ts';
import type { PackageLock } from './project-packages.ts';

/** What a kernel's library would be in the project's lock file. */
interface BuiltinIdentity {
  readonly name: string;
  /** The version that runs, or an alias: "npm:@scope/name@1.2.3". */
  readonly spec: string;
}

export function readBuiltinIdentity(value: JsonObject | undefined): BuiltinIdentity | undefined {
  const { name, spec } = value ?? {};
  return typeof name === 'string' && typeof spec === 'string' ? { name, spec } : undefined;
}

/** Tells when the project has locked another version than the one that its models run with. */
export function compareWithLock(
  { name, spec }: BuiltinIdentity,
  { packages }: PackageLock,
): PackageIssue | undefined {
  const path = `node_modules/${name}`;
  const row = packages[path];
  if (!isPlainRecord(row)) return undefined;
  const [, expectedName = name, expectedVersion = spec] = /^npm:(.+)@([^@]+)$/.exec(spec) ?? [];
  const { name: lockedName = name, version: lockedVersion = '?' } = row;
  if (lockedName === expectedName && lockedVersion === expectedVersion) return undefined;
  return {
    code: 'package-version-mismatch',
    message:
      `package-lock.json has ${String(lockedName)}@${String(lockedVersion)} but Qiv runs ${spec}. ` +
      `Set "${name}": "${spec}" in package.json dependencies and run Install so the lock matches the kernel.`,
    name,
    path,
  };
}
