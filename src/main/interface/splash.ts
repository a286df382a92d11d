import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createSerialQueue } from '@zorlen/core';
import type { Shell } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { folderHasSameFiles } from '@zorlen/filesystem/same-files';
import { splashChannel } from '@zorlen/page-channels';
import type { KeptSplash } from '@zorlen/page-channels';
import { z } from 'zod';
import type { ProjectRootRegistry } from '../admission/roots.ts';

export interface SplashOptions {
  readonly shell: Pick<Shell, 'on' | 'showSplash'>;
  readonly registry: Pick<ProjectRootRegistry, 'isTrusted'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  /** Where the picture is kept. */
  readonly path: string;
}

export interface KeepSplashOptions extends Omit<SplashOptions, 'registry'> {
  /** Whether the program is still that of the start. Another one may show models wrongly. */
  isProgramUnchanged(): Promise<boolean>;
}

/** Keeps the picture of the model that pages showed last, for the next start. */
export function keepSplash({ shell, log, path, isProgramUnchanged }: KeepSplashOptions): void {
  const inOrder = createSerialQueue();
  shell.on(splashChannel, (_page, payload) => {
    const { data } = keptSplash.safeParse(payload);
    const keep = async () => {
      if (data && (await isProgramUnchanged())) {
        await writeFileAtomic(path, JSON.stringify(data), 0o600);
      } else {
        await rm(path, { force: true });
      }
    };
    inOrder(keep).catch((error: unknown) => log.log('warn', 'main.splash-not-kept', error));
  });
}

const MAX_MODEL_BYTES = 64 * 1024 * 1024; // this thread, which all else waits for, reads them in 50 ms

/** Shows the picture until the page is there, as long as the model would look the same today. */
export async function showSplash({ shell, registry, log, path }: SplashOptions): Promise<void> {
  try {
    const text = await readFile(path, 'utf8').catch(() => undefined);
    if (text === undefined) return; // no model was shown last
    const { root, files, picture } = keptSplash.parse(JSON.parse(text));
    // The services host, which serves all other reads, starts while the window is there already.
    if (!registry.isTrusted(root) || (await sizeOf(root, files)) > MAX_MODEL_BYTES) return;
    if (await folderHasSameFiles(root, files)) await shell.showSplash(picture);
  } catch (error) {
    log.log('warn', 'main.splash-not-shown', error); // the window is blank until its page is there
  }
}

async function sizeOf(root: string, files: KeptSplash['files']): Promise<number> {
  const sizes = Object.keys(files).map((path) =>
    stat(join(root, path)).then(
      ({ size }) => size,
      () => 0, // it was missing before too, or the comparison will tell
    ),
  );
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

const length = z.number().nonnegative();
const size = { width: length, height: length };
const digest = z.union([z.literal('missing'), z.templateLiteral(['sha256:', z.string()])]);
const keptSplash = z.object({
  root: z.string(),
  files: z.record(z.string(), digest),
  picture: z.object({
    image: z.string().regex(/^data:image\/webp;base64,[\w+/]+=*$/),
    place: z.object({ x: z.number(), y: z.number(), ...size }),
    window: z.object(size),
    isDark: z.boolean(),
    ground: z.string(),
  }),
}) satisfies z.ZodType<KeptSplash>;
