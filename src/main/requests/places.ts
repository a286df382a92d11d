import { readFile } from 'node:fs/promises';
import { codeOf, createSerialQueue, isPlainRecord } from '@zorlen/core';
import type { Shell } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { changePlaces, placesChannel, toPlace, toPlaces } from '@zorlen/page-channels';
import type { KeptPlaces, PlacesChange } from '@zorlen/page-channels';
import type { ProjectRootRegistry } from '../admission/roots.ts';

export interface PlacesOptions {
  readonly shell: Pick<Shell, 'handle'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly path: string;
  readonly registry: Pick<ProjectRootRegistry, 'roots'>;
  /** Open without anyone choosing it, so that it is no project to come back to. */
  readonly homeRoot: string;
  readonly retryMilliseconds?: number;
}

/**
 * Keeps what the person has worked on. The browser's own storage wouldn't do: it begins anew where it can't be opened, as
 * on a full disk.
 */
export function answerPlaces({
  shell,
  log,
  path,
  registry,
  homeRoot,
  retryMilliseconds = 30_000,
}: PlacesOptions): void {
  const inOrder = createSerialQueue();
  // The first versions kept no list of projects, only the folders that the person chose, the latest last.
  const chosen = registry.roots().filter((root) => root !== homeRoot);
  const fromBefore: KeptPlaces = { recent: chosen.toReversed().map((root) => ({ root })) };
  let places: KeptPlaces | undefined;
  let retry: NodeJS.Timeout | undefined;
  const reading = readPlaces(path).then(
    (read) => (places = read),
    (error: unknown) => log.log('warn', 'main.places-unread', error),
  );

  const write = async (): Promise<void> => {
    clearTimeout(retry);
    try {
      await writeFileAtomic(path, JSON.stringify(places), 0o600);
    } catch (error) {
      log.log('warn', 'main.places-not-kept', error);
      retry = setTimeout(() => void inOrder(write).catch(() => {}), retryMilliseconds).unref();
      if (codeOf(error) === 'ENOSPC') throw new Error('The disk is full.', { cause: error });
      throw error;
    }
  };

  shell.handle(placesChannel, async (_page, request) => {
    await reading;
    const change = toChange(request);
    if (change) {
      places = changePlaces(places ?? fromBefore, change);
      await inOrder(write);
    }
    return places;
  });
}

async function readPlaces(path: string): Promise<KeptPlaces | undefined> {
  try {
    return toPlaces(JSON.parse(await readFile(path, 'utf8')));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

function toChange(request: unknown): PlacesChange | undefined {
  if (!isPlainRecord(request)) return undefined;
  const { close, forget } = request;
  if (close === true) return { close };
  if (typeof forget === 'string') return { forget };
  const keep = toPlace(request['keep']);
  return keep && { keep };
}
