import type { ComputeMode } from '@zorlen/types';

/** What a client's transport lends its host when it initialises it. */
export interface RuntimeMemoryHandle {
  readonly devtoolsTelemetry?: boolean;
  /** Modules that were compiled before the host started, by asset URL. */
  readonly compiledWasmModules?: ReadonlyMap<string, WebAssembly.Module>;
  /** Holds the document abort word (`documentAbortBytes`). */
  readonly signalBuffer?: SharedArrayBuffer;
  readonly fileSystemPort?: MessagePort;
  readonly computeStorePort?: MessagePort;
  readonly computeBindingMode?: ComputeMode;
  /** The host shall keep little of what it computed in memory. */
  readonly computeMemoryConstrained?: boolean;
}
