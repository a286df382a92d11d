/*
 * Takes a selection of dependencies to sealed closures in the store, with a receipt for each. All
 * dependencies are resolved first, then closures that exist are reused, and only the rest are
 * checked for sources, admitted and built. Being blocked is returned as an outcome, while other
 * failures are thrown. A closure is linked to this installation before it is relied on, because an
 * unlinked one may be collected.
 */
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { locallyAvailable } from '../acquisition/candidates.ts';
import { PreparationError, type DependencyFile, type PreparationState } from '../contract.ts';
import { readReceipt, writeReceipt, type StoredReceipt } from '../store/closures.ts';
import type { StoreLayout } from '../store/layout.ts';
import { linkEntryOf, writeLink } from '../store/links.ts';
import { createStaging } from '../store/staging.ts';
import { buildClosure, SealRefused, type AttemptTools, type ClosurePlan } from './build-closure.ts';
import { admit, tellFullDisk } from './capacity.ts';
import { assertRepaired } from './assert-repaired.ts';
import type { AttemptProgress } from './progress.ts';
import { verifyReceipt } from './repair.ts';
import type { Resolution } from './resolve.ts';
import type { NormalizedSelection } from './selection.ts';
import type { AcquisitionSources } from './unpack-files.ts';

export interface AttemptInput {
  readonly attemptId: string;
  readonly selection: NormalizedSelection;
  readonly layout: StoreLayout;
  readonly hostPath: string;
  readonly qivVersion: string;
  readonly progress: AttemptProgress;
  readonly signal: AbortSignal;
  resolve(dependency: string): Promise<Resolution>;
  sourcesIn(staging: string): AcquisitionSources;
}

/**
 * Failure and abort have no place here, since runAttempt throws for them.
 */
type Outcome = Extract<PreparationState, { status: 'ready' | 'blocked' }>;

/** Makes the closures of a selection ready, and does again only what isn't there yet. */
export async function runAttempt(input: AttemptInput): Promise<Outcome> {
  const { attemptId, selection, layout, qivVersion, progress, signal } = input;
  const { plugin } = selection;
  const plans: ClosurePlan[] = [];
  // The first dependency that can't be resolved ends the attempt before a staging folder exists,
  // so nothing has to be cleaned up.
  for (const dependency of selection.dependencies) {
    // The resolution's own status is dropped, since the spread below would otherwise overwrite
    // "blocked". Whether there is a key tells a usable resolution from a refused one.
    const { status: _, ...resolution } = await input.resolve(dependency);
    if (!('key' in resolution)) return { status: 'blocked', attemptId, ...resolution };
    plans.push({ ...resolution, plugin, dependency, qivVersion });
  }

  const staging = await createStaging(layout, attemptId);
  try {
    const tools = { sources: input.sourcesIn(staging), progress, signal };
    const receipts = new Map<string, StoredReceipt>();
    const work: ClosurePlan[] = [];
    for (const plan of plans) {
      const receipt = await reuseSealed(plan, input, tools);
      if (receipt) receipts.set(plan.dependency, receipt);
      else work.push(plan);
    }
    // Covers only the closures still to be built: if one of three is already there, the files of
    // the other two are checked, admitted and counted.
    const files = work.flatMap(({ variant }) => variant.files);
    if (tools.sources.offline) await assertLocal(files, tools);
    if (files.length > 0) await admit(plugin.package, files, layout);
    progress.expect(files);
    for (const plan of work) {
      // The closure is used before it is sealed, since one that nobody uses may be collected at any time.
      const receipt = await buildClosure(plan, tools, () => use(plan, input));
      receipts.set(plan.dependency, receipt);
    }
    return { status: 'ready', attemptId, receipts: Object.fromEntries(receipts) };
  } catch (error) {
    // Comes first because an abort can surface as an error from whichever step it interrupts. The
    // caller then gets the signal's reason, not a story about a refusal or a full disk.
    signal.throwIfAborted();
    if (error instanceof SealRefused) return { status: 'blocked', attemptId, ...error.refusal };
    throw tellFullDisk(error, plugin.package, layout);
  } finally {
    // A failed removal is swallowed, since an error thrown in finally would replace the result or
    // the error on its way out.
    await rm(staging, { recursive: true, force: true }).catch(() => undefined); // it is collected later
  }
}

/** Makes a closure this installation's. */
function use({ plugin, dependency, key }: ClosurePlan, { layout, hostPath }: AttemptInput) {
  return writeLink(layout, hostPath, { [linkEntryOf(plugin.package, dependency)]: key });
}

/** The closure that is there already. One that another version of Qiv has sealed is checked first. */
async function reuseSealed(
  plan: ClosurePlan,
  input: AttemptInput,
  tools: AttemptTools,
): Promise<StoredReceipt | undefined> {
  const { layout, qivVersion } = input;
  const isThere = await stat(join(layout.closures, plan.key)).then(
    () => true,
    () => false,
  );
  if (!isThere) return undefined;
  await use(plan, input); // before it is looked at, so that it isn't collected meanwhile
  const receipt = await readReceipt(layout, plan.key);
  // Without a receipt the closure counts as not there, and the plan is built anew. One sealed by
  // this same version is taken as it is, without a check of its files.
  if (!receipt || receipt.qivVersion === qivVersion) return receipt;

  // Throws if the closure is still stale after the repair, so the new version is stamped only on
  // one that got past this.
  assertRepaired(await verifyReceipt({ plan, receipt, tools, repair: true }));
  // Read again, since the repair may have written a newer receipt; the earlier one serves if there
  // is none. The root is taken out before writing and put back only in the returned value.
  const { root, ...verified } = (await readReceipt(layout, plan.key)) ?? receipt;
  const stamped = { ...verified, qivVersion, preparedAt: new Date().toISOString() };
  await writeReceipt(root, stamped);
  return { ...stamped, root };
}

/** Tells all that is missing at once, before anything is unpacked. */
async function assertLocal(
  files: readonly DependencyFile[],
  { sources, signal }: AttemptTools,
): Promise<void> {
  // This is only a look at what is available, so it must not move the progress that people see.
  const ignore = () => undefined;
  const context = { ...sources, signal, onPhase: ignore, onBytes: ignore };
  const missing: string[] = [];
  // Goes through the whole list before throwing, so that two missing files are named in one
  // message and not in two attempts.
  for (const file of files) {
    if (!(await locallyAvailable(file, context))) missing.push(file.name);
  }
  if (missing.length === 0) return;
  const message = `No source this host may use without the network has ${missing.join(', ')}.`;
  throw new PreparationError('DOWNLOAD_FAILED', message);
}
