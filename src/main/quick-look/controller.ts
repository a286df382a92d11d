/*
 * Shows one file at a time in the system's preview panel, either a project's own file or a
 * converted model that is first written to a private session folder. Requests are checked before
 * the present preview is closed, and disposal removes the session folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import { parseDisplayName, parseUsdz, trustedRealFile } from './checks.ts';

/** The panel in which the system shows one file. */
export interface PreviewPanel {
  show(path: string, displayName: string): void;
  close(): void;
}

export interface QuickLookOptions {
  /** Holds a folder for each controller. */
  readonly temporaryRoot: string;
  readonly window: PreviewPanel;
  readonly registry: Pick<ProjectRootRegistry, 'isTrusted' | 'roots'>;
  readonly maxOutputBytes: number;
}

export interface QuickLookRequest {
  readonly path?: unknown;
  readonly bytes?: unknown;
  readonly displayName?: unknown;
}

export interface QuickLookController {
  previewPath(request: QuickLookRequest): void;
  previewUsdz(request: QuickLookRequest): void;
  close(): void;
  dispose(): void;
}

export const sessionPrefix = 'session-';

/** Shows files of trusted folders, and models that a page has just converted, for one window. */
export function createQuickLookController({
  temporaryRoot,
  window,
  registry,
  maxOutputBytes,
}: QuickLookOptions): QuickLookController {
  mkdirSync(temporaryRoot, { recursive: true, mode: 0o700 });
  const folder = mkdtempSync(join(temporaryRoot, sessionPrefix));
  // The written model that is on show. It stays undefined for a project's file, so closing never
  // deletes a file of the person's.
  let generated: string | undefined;
  let isDisposed = false;

  const refuseWhenDisposed = () => {
    if (isDisposed) throw new Error('Quick Look controller is disposed');
  };
  const close = () => {
    window.close();
    if (generated !== undefined) rmSync(generated, { force: true });
    generated = undefined;
  };

  return {
    previewPath({ path, displayName }) {
      refuseWhenDisposed();
      const file = trustedRealFile(path, registry);
      const name = parseDisplayName(displayName, basename(file));
      // Comes after both checks, so a refused request leaves the present preview open.
      close();
      window.show(file, name);
    },
    previewUsdz(request) {
      refuseWhenDisposed();
      const { bytes, displayName } = parseUsdz(request, maxOutputBytes);
      // Gives the ending one spelling: 'Arm.USDZ' becomes 'Arm.usdz', and '.usdz' alone becomes
      // 'model.usdz'.
      const output = join(folder, `${displayName.replace(/\.usdz$/i, '') || 'model'}.usdz`);
      close();
      if (dirname(output) !== folder) {
        throw new Error('Quick Look generated path escaped its session directory');
      }
      // Fails if the file exists. Showing a model of the same name twice works because close has
      // removed the first.
      writeFileSync(output, bytes, { flag: 'wx' });
      generated = output;
      window.show(output, displayName);
    },
    close,
    // May be called repeatedly. Afterwards both previews throw, while close is still allowed.
    dispose() {
      if (isDisposed) return;
      close();
      isDisposed = true;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
