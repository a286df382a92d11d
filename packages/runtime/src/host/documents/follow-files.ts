import { setTimeout as wait } from 'node:timers/promises';
import { createSerialQueue, messageOf, parentPathOf } from '@zorlen/core';
import { entryPathOf } from '../sources/geometry-file.ts';
import { modelReadsOf } from '../sources/model-reads.ts';
import type { FileHashes } from '../sources/source-caches.ts';
import { currentHashes } from '../sources/source-revisions.ts';
import type { DocumentWork } from './document-work.ts';
import type { Evaluations } from './evaluate.ts';
import type { DocumentRecord } from './records.ts';

/**
 * Evaluates documents again when files that they were made from have changed. It only decides whether: what is
 * kept of the files is brought up to date by the evaluation, in its turn.
 */
export function followFiles(
  { state, services, watch, completion }: FollowingParts,
  { scheduleDocumentEvaluation }: Evaluations,
): void {
  const { sources, documents } = state;
  const inOrder = createSerialQueue();
  const heard = new Set<string>();
  let hearings = 0;

  const evaluateAgain = (document: DocumentRecord): void => {
    document.inputs = document.committedInputs;
    scheduleDocumentEvaluation(document, { trustsWatch: true });
  };

  /** What a person has chosen is mostly shown or being built already when it is saved. */
  const follow = async (document: DocumentRecord, changed: readonly string[]): Promise<void> => {
    const { inputs, committedInputs } = document;
    const unaffected = await Promise.all(
      [inputs, committedInputs].map((given) => completion.isUnaffected(given, changed)),
    );
    if (unaffected.every(Boolean) || document.closed) return;
    if (document.inputs === inputs && !willSeeChanges(document)) evaluateAgain(document);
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
    const following = [...documents.values()].map((document) => {
      const listed = modelReadsOf(sources, entryPathOf(document.file));
      const changed = document.watch ? changedPathsOf(document, listed, current) : [];
      return changed.length > 0 && follow(document, changed);
    });
    await Promise.all(following);
  };

  watch.changes.subscribe(({ paths, written }) => {
    if (written) {
      for (const document of documents.values()) {
        const { watchPaths } = document;
        const isConcerned = document !== written.by && paths.some((path) => watchPaths.has(path));
        if (document.watch && isConcerned && !willSeeChanges(document)) evaluateAgain(document);
      }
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

type FollowingParts = Pick<DocumentWork, 'state' | 'services' | 'watch' | 'completion'>;

/** An evaluation waits, and reads the files when it begins. */
function willSeeChanges({ pending }: DocumentRecord): boolean {
  return pending?.hasBegun === false;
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

/** A file that is new is one if it lies in a folder that the model reads. */
function changedPathsOf(
  { watchPaths }: DocumentRecord,
  readByModel: readonly string[],
  current: FileHashes,
): readonly string[] {
  const changed = [...current].filter(([path, hash]) =>
    watchPaths.has(path)
      ? watchPaths.get(path) !== hash
      : hash !== 'missing' && readByModel.includes(parentPathOf(path)),
  );
  return changed.map(([path]) => path);
}
