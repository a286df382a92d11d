import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { runSealStep } from '../acquisition/seal-step.ts';
import type { InstalledFile, PreparationPlugin, PreparationRefusal } from '../contract.ts';
import { sealClosure, writeReceipt, type StoredReceipt } from '../store/closures.ts';
import { treeIntegrityOf } from '../store/integrity.ts';
import { writeLaunchIndex } from '../store/launch-index.ts';
import type { AttemptProgress } from './progress.ts';
import type { KeyedVariant } from './resolve.ts';
import { unpackFiles, type AcquisitionSources } from './unpack-files.ts';

/** The package's own step has found that it can't run here. */
export class SealRefused extends Error {
  readonly refusal: PreparationRefusal;

  constructor(refusal: PreparationRefusal) {
    super(refusal.message);
    this.name = 'SealRefused';
    this.refusal = refusal;
  }
}

export interface ClosurePlan extends KeyedVariant {
  readonly plugin: PreparationPlugin;
  readonly dependency: string;
  readonly qivVersion: string;
}

export interface AttemptTools {
  readonly sources: AcquisitionSources;
  readonly progress: AttemptProgress;
  readonly signal: AbortSignal;
}

/** Builds a closure aside and puts it in its place once it is complete. */
export async function buildClosure(
  plan: ClosurePlan,
  { sources, progress, signal }: AttemptTools,
  beforeSealing: () => Promise<void>,
): Promise<StoredReceipt> {
  const root = join(sources.staging, plan.key);
  await mkdir(root);
  const { files } = plan.variant;
  const unpacked = await unpackFiles({ files, root, sources, progress, signal });
  progress.enter('sealing');
  await completeClosure(plan, { root, unpacked, signal });
  signal.throwIfAborted();
  await beforeSealing();
  return sealClosure(sources.layout, root, plan.key);
}

interface UnpackedTree {
  readonly root: string;
  /** The rows of all files that came out of dependency files. */
  readonly unpacked: readonly InstalledFile[];
  /** The rows of what the package has added before, when it needn't try the files again. */
  readonly added?: readonly InstalledFile[];
  readonly signal: AbortSignal;
}

/** Has the package try what was unpacked, and lists all files in the closure's receipt. */
export async function completeClosure(
  { plugin, dependency, variant, closureIntegrity, qivVersion }: ClosurePlan,
  { root, unpacked, added, signal }: UnpackedTree,
): Promise<void> {
  const { target } = variant;
  const tried = added
    ? { rows: added }
    : await runSealStep({ plugin, dependency, target, root, files: unpacked, signal });
  if ('refusal' in tried) throw new SealRefused(tried.refusal);
  const rows = [...unpacked, ...tried.rows];
  const index = await writeLaunchIndex(plugin, { dependency, root, closureIntegrity, files: rows });
  const files = index ? [...rows, index] : rows;
  await writeReceipt(root, {
    qivVersion,
    package: plugin.package,
    dependency,
    closureIntegrity,
    treeIntegrity: treeIntegrityOf(files),
    target,
    files,
    dependencyFiles: variant.files.map(({ name, integrity, byteLength }) => ({
      name,
      integrity,
      byteLength,
    })),
    preparedAt: new Date().toISOString(),
  });
}
