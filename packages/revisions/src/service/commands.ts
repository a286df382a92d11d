/*
 * Turns what a page asks for into the event for the project machine. One switch on the request
 * type picks the outer event, and the fields are picked or renamed where the inner event wants
 * others. Nothing is sent from here: the caller gets the event, or undefined.
 */
import type { RevisionRequest } from '../channel/requests.ts';
import type { ProjectEvent } from '../workflows/project-state.ts';

/** What the project machine is told when a page asks for something. Nothing where the request only reads. */
export function commandOf(request: RevisionRequest): ProjectEvent | undefined {
  switch (request.type) {
    case 'pinTo':
    case 'readBranches':
      return request;
    case 'createBranch':
      // The type comes after the spread, so 'create' replaces 'createBranch' while the other
      // fields of the request go along unchanged.
      return branch({ ...request, type: 'create' });
    case 'mergeBranch':
      return branch({ ...request, type: 'merge' });
    case 'renameBranch':
      return branch({ ...request, type: 'rename' });
    case 'discardBranch':
      return branch({ ...request, type: 'discard' });
    case 'restore': {
      const { revisionId: target, paths } = request;
      return { type: 'restore', event: { type: 'restore', target, paths } };
    }
    case 'undoRestore':
    case 'undo':
      return { type: 'restore', event: request };
    case 'undoMerge': {
      // The names change their part here: with revisionId B and before A, the target is A, and B
      // is the head that is expected.
      const { revisionId: expectHead, before: target } = request;
      return { type: 'restore', event: { type: 'undoMerge', target, expectHead } };
    }
    case 'chooseSide': {
      const { revisionId, path, side, content } = request;
      return { type: 'resolution', revisionId, event: { type: 'choose', path, side, content } };
    }
    case 'resolveWithAgent':
      return { type: 'resolution', revisionId: request.revisionId, event: { type: 'askAgent' } };
    case 'finishConflict':
      return { type: 'resolution', revisionId: request.revisionId, event: { type: 'finish' } };
    case 'connect':
    case 'disconnect':
      return { type: 'remote', event: request };
    case 'retryRemote':
      return { type: 'sync', event: { type: 'retry' } };
    case 'settleRewrite':
      return { type: 'sync', event: request };
    case 'publish':
      return { type: 'publish', event: request };
    // A new request type ends up here without a compile error, so one that changes something needs
    // its own case above.
    default:
      return undefined;
  }
}

type BranchCommand = Extract<ProjectEvent, { readonly type: 'branch' }>;

function branch(event: BranchCommand['event']): BranchCommand {
  return { type: 'branch', event };
}
