/*
 * Answers what pages ask about a project's revisions and streams its status to them, even while
 * the project is still opening. A request is checked against the schema, waits for the project,
 * and then goes out as a command or to the method or reader that its type selects. The event
 * stream is handed over at once and fills when the project is there: first the status, then the
 * waiting notices, then later frames. Both ways in share one opening, so a failed attempt is told
 * to the page and a later one may still succeed.
 */
import { CodedError, onAbort } from '@zorlen/core';
import { createPushQueue } from '@zorlen/rpc';
import { inPlainWords, reasonOf } from '../actors/failures.ts';
import {
  revisionRequestSchema,
  type RevisionFileText,
  type RevisionRequest,
  type SaveAnswer,
} from '../channel/requests.ts';
import type { RevisionChannelFrame } from '../channel/status.ts';
import { readFileChange } from '../history/file-change.ts';
import { readHistory, readRevisionGraph, searchHistory } from '../history/listings.ts';
import { readRevisionPlace } from '../history/place.ts';
import { commandOf } from './commands.ts';
import type { ProjectRevisions } from './service.ts';

/** How pages reach the revisions of a project. */
export interface RevisionChannel {
  request(request: unknown): Promise<unknown>;
  /** Begins with what holds now. */
  events(signal: AbortSignal): AsyncIterable<RevisionChannelFrame>;
}

/** Revisions that may not be there yet, such as those on a drive that is away. */
export interface RevisionsOpening {
  /** Fails with what is missing, and tries again the next time. */
  open(): Promise<ProjectRevisions>;
  /** Settles once they are open, however late. */
  readonly opened: Promise<ProjectRevisions>;
}

/** Serves pages from the start on, while the revisions still open. */
export function serveRevisions(opening: RevisionsOpening): RevisionChannel {
  return {
    async request(request) {
      // Parsed before the try, so a malformed request is refused with the schema's own error, even
      // a malformed save, and doesn't try to open the project.
      const asked = revisionRequestSchema.parse(request);
      try {
        await opening.open();
      } catch (error) {
        // A save that can't reach the project gets an ordinary answer with the status "failed", so
        // its caller has one shape to read; other requests reject.
        if (asked.type !== 'save') throw inPlainWords(error);
        return { status: 'failed', reason: reasonOf(error) } satisfies SaveAnswer;
      }
      return answer(await opening.opened, asked);
    },
    events(signal) {
      const queue = createPushQueue<RevisionChannelFrame>();
      onAbort(signal, () => queue.close());
      const follow = async () => {
        // A failed attempt doesn't end the stream. The page gets the reason as an event, and the
        // stream then waits for opened, which settles when a later attempt succeeds.
        const { frames, status, takeNotices } = await opening.open().catch((error: unknown) => {
          const value = { type: 'revisions.unavailable', message: reasonOf(error) };
          queue.push({ kind: 'event', value });
          return opening.opened;
        });
        // Nothing is awaited from here to the subscription, so no other task can slip a frame in
        // between the snapshot and the first frame that is followed.
        queue.push({ kind: 'status', value: status });
        for (const value of takeNotices()) queue.push({ kind: 'event', value });
        onAbort(
          signal,
          frames.subscribe((frame) => queue.push(frame)),
        );
      };
      // Not awaited, so the page holds its stream while the project may still be opening.
      void follow();
      return queue.iterable;
    },
  };
}

async function answer(revisions: ProjectRevisions, request: RevisionRequest): Promise<unknown> {
  const { port } = revisions;
  // Commands come first: a request that commandOf turns into one never reaches the switch.
  const command = commandOf(request);
  if (command) return revisions.send(command);
  switch (request.type) {
    case 'switch':
      return revisions.switchTo(request);
    case 'removeLock':
      return revisions.removeLock(request.since);
    case 'removeCheckout':
      return revisions.removeCheckout(request);
    case 'save':
      return revisions.save('save', request.path);
    case 'fetchLargeFiles':
      return revisions.fetchLargeFiles(request.from);
    case 'adoptLargeFiles':
      return revisions.adoptLargeFiles();
    case 'saveIgnored':
      return revisions.ignoredFiles.save(request.paths);
    case 'decideIgnored':
      return revisions.ignoredFiles.decide(request.stay, request.paths);
    case 'isLeftOut':
      return revisions.isLeftOut(request.path);
    case 'nameVersion':
      return revisions.nameVersion(request);
    case 'signIn':
      return revisions.signIn(request);
    case 'push':
      return revisions.push(request.repositoryUrl);
    case 'lastChange':
      return revisions.lastChange();
    case 'place':
      return readRevisionPlace(port);
    case 'history': {
      // Either field is enough to make it a search, so a request with a path and no search text
      // goes to searchHistory too.
      const isSearch = request.search !== undefined || request.path !== undefined;
      const rows = isSearch ? searchHistory(port, request) : readHistory(port, request);
      return revisions.runChats.addTo(await rows);
    }
    case 'graph':
      // An absent limit is left out of the options, not passed on as undefined. The same goes for
      // from in "changes".
      return readRevisionGraph(port, request.limit === undefined ? {} : { limit: request.limit });
    case 'changes':
      return port.diff(
        request.from === undefined ? { to: request.to } : { from: request.from, to: request.to },
      );
    case 'compareFile':
      return readFileChange(port, { from: request.from, to: request.to }, request.path);
    case 'checkoutOf':
      return revisions.checkoutIdOf(request.branch);
    case 'previewMerge':
      return revisions.previewMerge(request.branch);
    case 'readConflict':
      return revisions.conflicts.readConflict(request.revisionId);
    case 'recordEditorConflict':
      return revisions.conflicts.recordEditorConflict(request);
    case 'cloudProjects':
      return revisions.cloudProjects();
    case 'openRevision':
      return revisions.openRevision(request.revisionId);
    case 'openBranch':
      return revisions.openBranch(request.branch);
    case 'files':
      return filesOf(revisions, request.revisionId, request.paths);
    default:
      // Reached by a type that has neither a command nor a case above.
      throw new CodedError('UNSUPPORTED_OPERATION', `This project can't do "${request.type}" yet.`);
  }
}

/** The files that the revision has, in the order asked. */
async function filesOf(
  { port }: ProjectRevisions,
  revisionId: string,
  paths: readonly string[],
): Promise<RevisionFileText[]> {
  const tree = await port.readTree(revisionId, { paths, largeObjects: 'local' });
  return paths.flatMap((path) => {
    const content = tree?.get(path);
    // A path that the revision lacks drops out, and a missing tree gives an empty list. An empty
    // file stays, with the text '' and 0 bytes, because an empty byte array is truthy.
    return content ? [{ path, text: Buffer.from(content).toString(), bytes: content.length }] : [];
  });
}
