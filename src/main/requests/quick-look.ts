/*
 * Answers requests for a native file preview, with one controller for each window that asks. A
 * request passes the platform check and then goes by its `action` and `bytes` to closing, to a
 * preview of a path or to one of USDZ bytes. What is thrown on the way is logged and becomes a
 * refusal, so the page gets an answer instead of a rejected request.
 */
import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { quickLookChannel } from '@zorlen/page-channels';
import type { QuickLookAnswer } from '@zorlen/page-channels';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import { createQuickLookController } from '../quick-look/controller.ts';
import type { QuickLookController } from '../quick-look/controller.ts';
import { removeStaleQuickLookSessions } from '../quick-look/stale-sessions.ts';

export interface QuickLookRequestOptions {
  readonly shell: Pick<Shell, 'handle' | 'system'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly registry: Pick<ProjectRootRegistry, 'isTrusted' | 'roots'>;
  /** The application's own data. */
  readonly authorityDirectory: string;
  readonly platform?: NodeJS.Platform;
}

const MAX_USDZ_BYTES = 256 * 1024 * 1024;

/** Lets pages show files in the preview panel of macOS. */
export function answerQuickLook({
  shell,
  log,
  registry,
  authorityDirectory,
  platform = process.platform,
}: QuickLookRequestOptions): void {
  const temporaryRoot = join(authorityDirectory, 'quick-look');
  // This comes before any controller is made here, so no session of theirs can be taken for a
  // stale one.
  if (platform === 'darwin') removeStaleQuickLookSessions(temporaryRoot);
  const controllers = new Map<ShellWindow, QuickLookController>();
  const controllerOf = (page: ShellWindow): QuickLookController => {
    const known = controllers.get(page);
    if (known) return known;
    let close = () => {};
    const window = {
      // Each preview brings its own way to close it, which replaces the one before. Until the
      // first preview, closing does nothing.
      show: (path: string) => void (close = shell.system.previewFile(path)),
      // The arrow looks `close` up when it is called. Passing `close` itself would keep the first
      // one, which does nothing.
      close: () => close(),
    };
    const controller = createQuickLookController({
      temporaryRoot,
      window,
      registry,
      maxOutputBytes: MAX_USDZ_BYTES,
    });
    controllers.set(page, controller);
    // Without this the map would hold on to closed windows, and their controllers would never be
    // disposed of.
    page.once('closed', () => {
      controllers.delete(page);
      controller.dispose();
    });
    return controller;
  };

  shell.handle(quickLookChannel, (page, request): QuickLookAnswer => {
    if (platform !== 'darwin') {
      return refuse('Quick Look is available only from the trusted macOS desktop renderer.');
    }
    try {
      // A request that is no plain record counts as an empty one and ends in `previewPath` without
      // any fields.
      const { action, ...file } = isPlainRecord(request) ? request : {};
      const controller = controllerOf(page);
      if (action === 'close') controller.close();
      else if (file['bytes'] === undefined) controller.previewPath(file);
      else controller.previewUsdz(file);
      return { success: true };
    } catch (error) {
      log.log('error', 'quick-look.failed', error);
      return refuse(error instanceof Error ? error.message : 'Quick Look failed.');
    }
  });
}

function refuse(error: string): QuickLookAnswer {
  return { success: false, error };
}
