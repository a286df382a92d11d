import { PreparationError } from '../contract.ts';
import type { VerifyReport } from './repair.ts';

/** Throws for a closure that a repair has left damaged, as it does without a network. */
export function assertRepaired({ package: owner, dependency, status, files }: VerifyReport): void {
  if (status !== 'stale') return;
  const message = `The ${dependency} closure of ${owner} is damaged (${files[0]}), and no source this host may use without the network can repair it.`;
  throw new PreparationError('DOWNLOAD_FAILED', message);
}
