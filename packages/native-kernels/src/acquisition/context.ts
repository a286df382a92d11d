import type { PreparationPhase } from '../contract.ts';
import type { StoreLayout } from '../store/layout.ts';
import type { SeedIndex } from './seed-index.ts';
import type { Mirror } from './settings.ts';

/** What one attempt gets its files with. */
export interface AcquisitionContext {
  readonly layout: StoreLayout;
  /** The folder of the attempt. */
  readonly staging: string;
  readonly seed?: string;
  readonly mirror?: Mirror;
  readonly offline: boolean;
  /** The folder of the kernel's package, for files that it ships. */
  readonly directory?: string;
  readonly fetch: typeof globalThis.fetch;
  readonly signal: AbortSignal;
  onPhase(phase: PreparationPhase): void;
  /** So many bytes have just been received. */
  onBytes(count: number): void;
  /** The indexes of seeds and mirrors, by their place. Each is loaded once. */
  readonly indexes: Map<string, Promise<SeedIndex>>;
}
