// Stands between all machines of a project's revisions: keeps one for each checkout and each concern, passes on what
// they have to know of each other, and tells pages how everything stands.

import type { CheckoutRecord, CheckoutStatusChanged } from './facts.ts';
import type { BranchVerb } from './project-children.ts';
import { answerCut, routeCut } from './project-cuts.ts';
import { pinTo, selectedViewOf, switchTo } from './project-selection.ts';
import { admitHeldBack, admitTurn, noteTurn, passToTurn } from './project-turns.ts';
import {
  emit,
  send,
  stay,
  type ProjectDecision,
  type ProjectEffect,
  type ProjectEvent,
  type ProjectState,
} from './project-state.ts';
import { absentFacets, selectRevisionStatus } from './project-status.ts';

/**
 * There is one of each of these for a project, so openProject opens them with an empty id.
 * Checkout and resolution machines come and go with their records instead, through keepCheckouts
 * and keepResolutions.
 */
const lasting = ['branch', 'restore', 'publish', 'sync', 'remote', 'checkouts'] as const;

/**
 * Starts without checkouts. They arrive with registryChanged, where noteRegistry falls back to the
 * live checkout if the selected one isn't listed.
 */
export function openProject(projectId: string): ProjectDecision {
  const state: ProjectState = {
    projectId,
    checkouts: [],
    reports: new Map(),
    selectedCheckoutId: undefined,
    follow: 'live',
    registrySettled: false,
    restoringCheckoutId: undefined,
    turns: new Map(),
    branches: [],
    conflicts: [],
    resolutions: new Map(),
    facets: absentFacets,
    listing: 'settled',
  };
  return stay(
    state,
    ...lasting.map(
      (child) => ({ type: 'open', child, id: '', subject: undefined }) satisfies ProjectEffect,
    ),
  );
}

/**
 * Lets react work out the next state, then compares before and after to derive the rest: machines
 * to open or close, the read of branches and conflicts, the place the restore machine works on,
 * and the status for pages. A handler in react therefore changes the state and leaves these
 * effects to this function. The effects of react come first, and the status comes last.
 */
export function decideProject(before: ProjectState, event: ProjectEvent): ProjectDecision {
  const { state, effects } = react(before, event);
  // A read starts in the same decision that marked it due. The value 'running and due' doesn't
  // match here, so a second read waits until listingAfter has turned it into 'due'.
  const isListing = state.listing === 'due';
  const after = isListing ? { ...state, listing: 'running' as const } : state;
  const all = [...effects, ...keepCheckouts(before, after), ...keepResolutions(before, after)];
  if (isListing) all.push({ type: 'run', step: 'readLines', input: undefined });

  const place = placeOf(after);
  // Selection and branch change through different events, so the restore machine is told by
  // comparing places here, not by each handler.
  if (!isEqual(place, placeOf(before))) all.push(send('restore', { type: 'selected', ...place }));
  const status = selectRevisionStatus(after);
  if (!isEqual(status, selectRevisionStatus(before))) all.push({ type: 'show', status });
  return { state: after, effects: all };
}

/**
 * Compares by JSON text, so keys must come in the same order and undefined fields count as absent.
 * A Map turns into '{}' whatever it holds, so this suits plain data only.
 */
const isEqual = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

function placeOf(state: ProjectState) {
  const view = selectedViewOf(state);
  return { checkoutId: state.selectedCheckoutId, branch: view?.branch };
}

function react(state: ProjectState, event: ProjectEvent): ProjectDecision {
  switch (event.type) {
    case 'cut':
      return stay(state, ...routeCut(state, event));
    case 'nothingToSave':
    case 'revisionMinted':
    case 'casLost':
    case 'cutFailed':
    case 'cutCancelled':
      // The answer is routed from the event alone, without the state.
      return stay(state, ...answerCut(event));
    case 'checkoutStatusChanged':
      return noteStatus(state, event);
    case 'changed': {
      // The id becomes the address, and the rest of the event, its type included, is the message.
      const { checkoutId: id, ...message } = event;
      return stay(state, { type: 'send', to: 'checkout', id, message });
    }

    case 'addCheckout': {
      const { type: _, ...operation } = event;
      const message = { type: 'operation', operation: { kind: 'add', ...operation } } as const;
      return stay(state, send('checkouts', message));
    }
    case 'removeCheckout': {
      const { requestId, checkoutId: id } = event;
      const operation = { kind: 'remove', requestId, id } as const;
      return stay(state, send('checkouts', { type: 'operation', operation }));
    }
    case 'registryChanged':
      return noteRegistry(state, event.checkouts);
    case 'checkoutAdded':
    case 'checkoutRemoved':
      return stay(state, send('branch', event), emit(event));
    case 'checkoutFailed': {
      const { requestId, reason, code } = event;
      const failed = { type: 'operationFailed', requestId, reason, code } as const;
      // A failed operation settles the registry too, just as a list from noteRegistry does.
      return stay({ ...state, registrySettled: true }, emit(event), send('branch', failed));
    }
    case 'checkoutChanged': {
      // Whoever asks for something next has to find it there, so it isn't only read again.
      const { type: _, checkoutId: id, ...head } = event;
      const message = { type: 'headMoved', head } as const;
      const moved = { type: 'send', to: 'checkout', id, message } as const;
      return stay(relisted(state), moved, send('checkouts', { type: 'open' }));
    }

    case 'admitTurn':
      return admitTurn(state, event);
    case 'turnCompleted':
    case 'turnAbandoned':
    case 'acknowledge':
      return passToTurn(state, event);
    case 'leaseWritten':
    case 'turnPlaced':
    case 'turnCutRefused':
    case 'turnRefused':
    case 'turnSettled':
    case 'turnRetired':
    case 'acknowledgeRefused':
      return noteTurn(state, event);

    case 'pinTo':
      return pinTo(state, event.checkoutId);
    case 'switch':
      return switchTo(state, event);
    case 'branch':
      return stay(state, send('branch', placeVerb(state, event.event)));
    case 'restore': {
      const { selectedCheckoutId, restoringCheckoutId, facets } = state;
      // While a restore is busy, its checkout stays the one noted. If it began in A and the person
      // then selects B, further restore events still belong to A; once it is no longer busy, the
      // next one takes B.
      const where = facets.restore.busy ? restoringCheckoutId : selectedCheckoutId;
      return stay({ ...state, restoringCheckoutId: where }, send('restore', event.event));
    }
    case 'remote':
      return stay(state, send('remote', event.event));
    case 'publish':
      return stay(state, send('publish', event.event));
    case 'resolution': {
      const { revisionId: id, event: message } = event;
      return stay(state, { type: 'send', to: 'resolution', id, message });
    }

    case 'branchMerged': // which may be what an agent has decided about a conflict
      return stay(relisted(state), emit(event), send('sync', { type: 'conflictResolved' }));
    case 'conflictResolved': {
      // Its branch has moved, also where no checkout stands on it, and with it one side of the others.
      const { revisionId, branch } = event;
      // Conflicts into the same branch now compare against an outdated side. If r1 and r2 both go
      // into main and r1 is resolved, r2 reloads; r1 itself is left out, and so is a conflict into
      // another branch.
      const others = state.conflicts.filter(
        (one) => one.into === branch && one.revisionId !== revisionId,
      );
      return stay(
        relisted(state),
        emit(event),
        send('checkouts', { type: 'open' }),
        send('sync', { type: 'conflictResolved' }),
        ...reloadsOf(others),
      );
    }
    case 'mergeConflicted':
      return stay(relisted(state));
    case 'readBranches': // a terminal's Git may also have taken a folder to another one
      return stay(relisted(state), send('checkouts', { type: 'open' }));
    case 'conflictsChanged':
      // Reloads just the conflicts that still lack a computer's name; the others have nothing to
      // gain from a later log.
      return stay(relisted(state), ...reloadsOf(state.conflicts.filter(hasUnknownComputer(state))));
    case 'sync':
      return stay(relisted(state), send('sync', event.event));

    case 'remoteConnected': {
      const { name, automaticPush, kind } = event;
      const hasFeed = kind === 'qiv';
      // Pages get the whole event through emit, while the sync machine gets this shorter message.
      const connected = { type: 'remoteConnected', name, automaticPush, hasFeed } as const;
      return stay(relisted(state), emit(event), send('sync', connected));
    }
    case 'remoteDisconnected':
      return stay(relisted(state), emit(event), send('sync', event));
    case 'syncNow':
      return stay(state, send('sync', event));
    case 'pushSettled':
      // Both machines hear of every settled push and compare its pushId with their own, so a push
      // that neither of them began changes nothing in them.
      return stay(relisted(state), send('remote', event), send('publish', event), emit(event));
    case 'quotaRefused':
      return stay(state, send('remote', event));
    case 'resolutionChanged': {
      const { value } = event;
      // The map is copied because decideProject still compares against the state before. A later
      // value for the same revision replaces the earlier one.
      const resolutions = new Map(state.resolutions).set(value.revisionId, value);
      return stay({ ...state, resolutions });
    }
    case 'conflictMaterialized':
    case 'conflictMaterializationFailed':
    case 'turnRequested':
      return stay(state, emit(event));
    case 'facetChanged':
      // A facet can be what held a turn back, so the new value has to be in the state before
      // admitHeldBack looks at it.
      return admitHeldBack({
        ...state,
        facets: { ...state.facets, [event.facet]: event.value },
      });

    case 'done':
      // The listing comes last so that nothing in the output can override it. If something changed
      // during the read, it becomes 'due' and decideProject reads once more.
      return stay({ ...state, ...event.output, listing: listingAfter(state) });
    case 'failed':
      // What was read before stays in place. A failed read isn't repeated by itself, only if
      // another was asked for while it ran.
      return stay({ ...state, listing: listingAfter(state) });
    default:
      // Toasts of the machines go out unchanged; other events without a case of their own have no
      // effect.
      return event.type.startsWith('toast.') ? stay(state, emit(event)) : stay(state);
  }
}

/**
 * Keeps the latest report of each checkout and works out who has to hear of it. The report is
 * emitted even if neither head nor branch has moved; the rest happens only after a move.
 */
function noteStatus(state: ProjectState, report: CheckoutStatusChanged): ProjectDecision {
  const { checkoutId, branch, headRevisionId } = report;
  const last = state.reports.get(checkoutId);
  // Without an earlier report, one that has a head or a branch counts as a move.
  const hasMoved = last?.headRevisionId !== headRevisionId || last?.branch !== branch;
  const noted = { ...state, reports: new Map(state.reports).set(checkoutId, report) };
  if (!hasMoved) return stay(noted, emit(report));
  const isLive = state.checkouts.some(({ id, kind }) => id === checkoutId && kind === 'live');
  // The sync machine follows the branch of the live checkout alone, and a first report that names
  // a branch is told as well.
  const isElsewhere = isLive && branch !== undefined && branch !== last?.branch;
  const stands = { type: 'branchChanged', checkoutId, branch: branch ?? '' } as const;
  // A conflict has this branch as one side, so it is stale once the head there moves. A first
  // report only says where things already stood, so it reloads nothing.
  const reloads = reloadsOf(
    state.conflicts.filter(({ into }) => last?.headRevisionId !== undefined && into === branch),
  );
  const told = isElsewhere ? [send('sync', stands)] : [];
  // Here something has moved, so an unchanged branch means a new head on the same line. From r1 to
  // r2 on main, the restore machine hears of r2; from main to another branch it gets no
  // lineMinted.
  const isOnLine = checkoutId === state.selectedCheckoutId && last?.branch === branch;
  if (isOnLine && headRevisionId !== undefined) {
    told.push(send('restore', { type: 'lineMinted', revisionId: headRevisionId }));
  }
  return stay(relisted(noted), emit(report), ...told, ...reloads);
}

function reloadsOf(conflicts: ProjectState['conflicts']) {
  return conflicts.map(
    ({ revisionId: id }) => ({ type: 'send', to: 'resolution', id, message: reload }) as const,
  );
}

const reload = { type: 'reload' } as const;

/** The log that names a computer can arrive later than what was changed there. */
function hasUnknownComputer({ resolutions }: ProjectState) {
  return ({ revisionId }: ProjectState['conflicts'][number]): boolean =>
    resolutions.get(revisionId)?.computers?.some(({ computer }) => computer === undefined) === true;
}

/**
 * Takes over the new list, drops reports of checkouts that are no longer in it, and sees to it
 * that the selection points into the list.
 */
function noteRegistry(state: ProjectState, checkouts: readonly CheckoutRecord[]): ProjectDecision {
  const live = checkouts.find(({ kind }) => kind === 'live');
  const isSelectedThere = checkouts.some(({ id }) => id === state.selectedCheckoutId);
  const reports = new Map(
    [...state.reports].filter(([id]) => checkouts.some((one) => one.id === id)),
  );
  const noted = { ...relisted(state), checkouts, reports, registrySettled: true };
  // What wasn't saved while an agent worked there is to be saved now.
  const freed = checkouts.flatMap(({ id, leaseRunIds }) => {
    // Freed means that the last record had leases and this one has none, as from ['a'] to []. From
    // ['a', 'b'] to ['b'] it isn't free yet, and a checkout that is new in the list was never seen
    // as held. Emitting its report again gives listeners a reason to act although nothing moved.
    const before = state.checkouts.find((one) => one.id === id);
    const report = reports.get(id);
    const isFree = leaseRunIds.length === 0 && before && before.leaseRunIds.length > 0;
    return isFree && report ? [emit(report)] : [];
  });
  // If the selected checkout is gone, or none was selected, the live one takes its place and is
  // followed again. Without a live one, nothing is selected. However many checkouts were freed,
  // the sync machine is told once.
  return stay(
    isSelectedThere ? noted : { ...noted, selectedCheckoutId: live?.id, follow: 'live' },
    ...freed,
    ...(freed.length > 0 ? [send('sync', { type: 'checkoutFreed' })] : []),
  );
}

/** Each checkout in the registry has a machine. One whose record moved elsewhere reads its head again. */
function keepCheckouts(before: ProjectState, after: ProjectState): ProjectEffect[] {
  // An untouched list is the same array, so most events end here. Whoever changes the checkouts
  // has to build a new array, or no machine is opened or closed.
  if (before.checkouts === after.checkouts) return [];
  const known = new Map(before.checkouts.map((checkout) => [checkout.id, checkout]));
  const effects = after.checkouts.flatMap((checkout): ProjectEffect[] => {
    const { id } = checkout;
    const last = known.get(id);
    // What is left in the map after the loop has no record any more and is closed below.
    known.delete(id);
    if (!last) return [{ type: 'open', child: 'checkout', id, subject: { checkoutId: id } }];
    const report = before.reports.get(id);
    // A record that merely catches up with the machine's own report is no news. From r1 to r2 in
    // the record, a report of r2 sends nothing, while a report that still says r1 sends headMoved.
    const isElsewhere = (field: 'headRevisionId' | 'branch') =>
      checkout[field] !== last[field] && checkout[field] !== report?.[field];
    return isElsewhere('headRevisionId') || isElsewhere('branch')
      ? [{ type: 'send', to: 'checkout', id, message: { type: 'headMoved' } }]
      : [];
  });
  // The message goes before the close, while there is still a machine to take it.
  const gone = [...known.keys()].flatMap((id): ProjectEffect[] => [
    { type: 'send', to: 'checkout', id, message: { type: 'gone' } },
    { type: 'close', child: 'checkout', id },
  ]);
  return [...effects, ...gone];
}

/** Each conflict has a machine. Where one is listed twice, the last record counts. */
function keepResolutions(before: ProjectState, after: ProjectState): ProjectEffect[] {
  // As with checkouts, the same array means that nothing was read anew.
  if (before.conflicts === after.conflicts) return [];
  const known = new Set(before.conflicts.map(({ revisionId }) => revisionId));
  // Setting a key again replaces its value, which is how the last record wins. A conflict known
  // before gets no effect here, even if its record differs.
  const listed = new Map(after.conflicts.map((conflict) => [conflict.revisionId, conflict]));
  const child = 'resolution';
  return [
    ...[...known]
      .filter((id) => !listed.has(id))
      .map((id) => ({ type: 'close', child, id }) as const),
    ...[...listed]
      .filter(([id]) => !known.has(id))
      .map(([id, subject]) => ({ type: 'open', child, id, subject }) as const),
  ];
}

/**
 * Adds what the branch machine can't know by itself: the selected checkout, and for a merge the
 * branch to merge into. Verbs other than create and merge pass unchanged.
 */
function placeVerb(
  state: ProjectState,
  verb: Exclude<BranchVerb, { readonly type: 'switch' }>,
): BranchVerb {
  const { selectedCheckoutId: checkoutId } = state;
  if (verb.type === 'create') {
    // Without a report for the selection, the checkout counts as not detached.
    const isDetached = state.reports.get(checkoutId ?? '')?.waitFor?.kind === 'detached';
    return { ...verb, checkoutId, isDetached };
  }
  return verb.type === 'merge'
    ? { ...verb, checkoutId, into: selectedViewOf(state)?.branch }
    : verb;
}

/** Branches and conflicts are to be read again. */
function relisted(state: ProjectState): ProjectState {
  // Changes during a read collapse into one further read: three of them while one is running still
  // leave 'running and due', hence a single read afterwards. Both running values have to match, or
  // the second change would set 'due' and start a read beside the first.
  const isRunning = state.listing.startsWith('running');
  return { ...state, listing: isRunning ? 'running and due' : 'due' };
}

/**
 * Counterpart of relisted for the end of a read, failed or not.
 */
function listingAfter({ listing }: ProjectState): ProjectState['listing'] {
  return listing === 'running and due' ? 'due' : 'settled';
}
