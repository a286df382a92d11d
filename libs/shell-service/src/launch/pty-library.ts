import { createRequire } from 'node:module';
import type { IPty, IPtyForkOptions } from '@lydell/node-pty';

/** What a terminal needs of the pseudo-terminal library. */
export interface PtyLibrary {
  spawn(file: string, words: string[], options: IPtyForkOptions): IPty;
  /** Absent where the library has no native part for it. */
  readonly native?: {
    open(columns: number, rows: number): { readonly master: number; readonly slave: number };
    resize(descriptor: number, columns: number, rows: number): void;
  };
}

export async function loadPtyLibrary(): Promise<PtyLibrary> {
  const { spawn } = await import('@lydell/node-pty');
  const { requireBinary } = createRequire(import.meta.url)('@lydell/node-pty/requireBinary.js') as {
    requireBinary(file: string): Partial<NonNullable<PtyLibrary['native']>>;
  };
  const { open, resize } = requireBinary('pty.node');
  return { spawn, ...(open && resize && { native: { open, resize } }) };
}
