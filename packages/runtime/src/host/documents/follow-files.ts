import { setTimeout as wait } from 'node:timers/promises';
import { createSerialQueue, messageOf } from '@zorlen/core';
import { currentHashes } from '../sources/source-revisions.ts';
import type { DocumentRecord, FileHashes } from '../state.ts';
import type { DocumentWork } from './document-work.ts';
import type { Evaluations } from './evaluate.ts';

/**
 * Evaluates documents again when files that they were made from have changed. It only decides whether: what is
 * kept of the files is brought up to date by the evaluation, in its turn.
 */
export function followFiles(
  { state, services, watch }: Pick<DocumentWork, 'state' | 'services' | 'watch'>,
  { scheduleDocumentEvaluation }: Evaluations,
): void {
  const { sources, documents } = state;
  const inOrder = createSerialQueue();
  const heard = new Set<string>();
  let hearings = 0;

  const scheduleWatchedDocuments = (isConcerned: (document: DocumentRecord) => boolean): void => {
    for (const document of documents.values()) {
      const willSeeIt = document.pending?.hasBegun === false;
      if (!document.watch || willSeeIt || !isConcerned(document)) continue;
      document.inputs = document.committedInputs;
      scheduleDocumentEvaluation(document, { trustsWatch: true });
    }
  };

  const routeHeardPaths = async (): Promise<void> => {
    if (heard.size === 0) return; // an earlier turn took them along
    await untilQuiet(() => hearings);
    const paths = [...heard];
    heard.clear();
    const current = await currentHashes(services.filesystem, paths);
    for (const [path, hash] of current) {
      const isKnown = sources.watchedPaths.has(path) && sources.fileHashCache.get(path) === hash;
      if (isKnown && !heard.has(path)) sources.confirmedPaths.add(path);
    }
    scheduleWatchedDocuments(({ watchPaths }) => isOutdated(watchPaths, current));
  };

  watch.changes.subscribe(({ paths, written }) => {
    if (written) {
      const isNamed = ({ watchPaths }: DocumentRecord) =>
        paths.some((path) => watchPaths.has(path));
      scheduleWatchedDocuments((document) => document !== written.by && isNamed(document));
      return;
    }
    hearings += 1;
    for (const path of paths) heard.add(path);
    inOrder(routeHeardPaths).catch((error: unknown) => {
      const data = { error: messageOf(error) };
      services.logger.warn('A change of project files could not be followed', { data });
    });
  });
}

/** Milliseconds. Editors write in several steps, and a change of branch comes in hundreds. */
const quietPeriod = 10;
const longestWait = 200;

async function untilQuiet(countHearings: () => number): Promise<void> {
  const start = performance.now();
  let before: number;
  do {
    before = countHearings();
    await wait(quietPeriod);
  } while (countHearings() !== before && performance.now() - start < longestWait);
}

function isOutdated(known: FileHashes, current: FileHashes): boolean {
  return [...current].some(([path, hash]) => known.has(path) && known.get(path) !== hash);
}
