import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { renameOver } from '@zorlen/filesystem/atomic-write';
import { OfflineMiss } from '../acquisition/acquire.ts';
import { PreparationError, type DependencyFile } from '../contract.ts';
import { readReceipt, type StoredReceipt } from '../store/closures.ts';
import { launchIndexPath } from '../store/layout.ts';
import { verifyClosureTree, type TreeDamage } from '../store/tree.ts';
import { completeClosure, type AttemptTools, type ClosurePlan } from './build-closure.ts';
import { unpackFiles } from './unpack-files.ts';

export interface VerifyReport {
  readonly package: string;
  readonly dependency: string;
  readonly closureIntegrity?: string;
  readonly status: 'intact' | 'stale' | 'repaired' | 'absent';
  /** What has to be unpacked again. */
  readonly dependencyFiles: readonly string[];
  /** The paths that were changed or added: the first of them. */
  readonly files: readonly string[];
}

const REPORTED_FILES = 20;
// A folder that was replaced by a link hides what lies behind it, until the link is gone.
const MOST_ROUNDS = 3;

interface Verification {
  /** Undefined for a closure that the package doesn't declare any more. */
  readonly plan: ClosurePlan | undefined;
  readonly receipt: StoredReceipt;
  readonly tools: AttemptTools;
  readonly repair: boolean;
}

/** Compares a closure with its receipt and, where that is wanted and possible, makes it whole again. */
export async function verifyReceipt({
  plan,
  receipt,
  tools,
  repair,
}: Verification): Promise<VerifyReport> {
  const { package: owner, dependency, closureIntegrity } = receipt;
  const found = await verifyClosureTree(receipt, tools.signal);
  const files = plan ? filesToUnpack(plan, found) : [];
  const report = (status: VerifyReport['status']): VerifyReport => ({
    package: owner,
    dependency,
    closureIntegrity,
    status,
    dependencyFiles: files.map(({ name }) => name),
    files: [...found.changed.map(({ path }) => path), ...found.extra]
      .toSorted()
      .slice(0, REPORTED_FILES),
  });
  if (isIntact(found)) return report('intact');
  if (!repair || !plan) return report('stale');
  try {
    await repairClosure(plan, receipt, found, tools);
    return report('repaired');
  } catch (error) {
    if (error instanceof OfflineMiss) return report('stale');
    throw error;
  }
}

async function repairClosure(
  plan: ClosurePlan,
  sealed: StoredReceipt,
  found: TreeDamage,
  tools: AttemptTools,
): Promise<void> {
  let damage = found;
  let receipt = sealed;
  for (let round = 0; round < MOST_ROUNDS; round += 1) {
    await mendClosure(plan, receipt, damage, tools);
    receipt = (await readReceipt(tools.sources.layout, plan.key)) ?? receipt;
    damage = await verifyClosureTree(receipt, tools.signal);
    if (isIntact(damage)) return;
  }
  const message = `The ${plan.dependency} closure of ${plan.plugin.package} at ${sealed.root} changes while it is repaired. Close what uses it, then try again.`;
  throw new PreparationError('EXTRACTION_REFUSED', message);
}

/** Files are replaced by renames: a worker that runs keeps those that it has open. */
async function mendClosure(
  plan: ClosurePlan,
  { root, files: rows }: StoredReceipt,
  damage: TreeDamage,
  { sources, progress, signal }: AttemptTools,
): Promise<void> {
  const placeOf = (folder: string, path: string) => join(folder, ...path.split('/'));
  const remove = (path: string) => rm(placeOf(root, path), { recursive: true, force: true });
  for (const path of damage.extra) await remove(path);

  const files = filesToUnpack(plan, damage);
  const changed = new Set(damage.changed.map(({ path }) => path));
  if (files.length > 0) {
    progress.expect(files);
    const aside = join(sources.staging, `repair-${randomUuid()}`);
    await mkdir(aside);
    const unpacked = await unpackFiles({ files, root: aside, sources, progress, signal });
    for (const { path } of unpacked.filter((row) => changed.has(row.path))) {
      signal.throwIfAborted();
      await remove(path);
      await mkdir(dirname(placeOf(root, path)), { recursive: true });
      await renameOver(placeOf(aside, path), placeOf(root, path));
    }
  }

  progress.enter('sealing');
  const unpacked = rows.filter(({ dependencyFile }) => dependencyFile !== undefined);
  const added = rows.filter(
    ({ dependencyFile, path }) => dependencyFile === undefined && path !== launchIndexPath,
  );
  const isAddedChanged = added.some(({ path }) => changed.has(path));
  const needsSeal = plan.plugin.seal !== undefined && (isAddedChanged || files.length > 0);
  await completeClosure(plan, { root, unpacked, signal, ...(!needsSeal && { added }) });
}

/** The files that mend the damage, in the order of the variant. */
function filesToUnpack({ plugin, variant }: ClosurePlan, damage: TreeDamage): DependencyFile[] {
  const changed = damage.changed.filter(({ path }) => path !== launchIndexPath);
  const names = new Set(changed.map(({ dependencyFile }) => dependencyFile));
  // Nobody could make again what the package has added, so it is all made again.
  const isLost = names.has(undefined) && !plugin.seal;
  return variant.files.filter(({ name }) => isLost || names.has(name));
}

function isIntact({ changed, extra }: TreeDamage): boolean {
  return changed.length === 0 && extra.length === 0;
}
