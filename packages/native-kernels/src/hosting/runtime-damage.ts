import { basename } from 'node:path';
import type { RuntimeDamage } from '../session/hosting.ts';
import { readReceipt } from '../store/closures.ts';
import { storeLayout } from '../store/layout.ts';
import { verifyClosureTree } from '../store/tree.ts';

/** Compares a runtime with what was prepared, file by file. Nothing when all is well. */
export async function findRuntimeDamage(
  store: string,
  runtimePath: string,
  signal: AbortSignal,
): Promise<RuntimeDamage | undefined> {
  const receipt = await readReceipt(storeLayout(store), basename(runtimePath));
  const remedy = 'Repair the runtime from the list of problems, or run `qiv prepare --verify`.';
  if (!receipt) return { files: ['receipt.json'], remedy };
  const { changed, extra } = await verifyClosureTree(receipt, signal);
  const files = [...changed.map(({ path }) => path), ...extra].toSorted();
  return files.length > 0 ? { files, remedy } : undefined;
}
