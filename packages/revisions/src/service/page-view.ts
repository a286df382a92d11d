import { Topic } from '@zorlen/core';
import type { RevisionChannelFrame, RevisionEvent, RevisionStatus } from '../channel/status.ts';
import type { CloudService } from '../cloud/service.ts';
import type { Captures } from '../saving/captures.ts';
import type { StayingFiles } from '../saving/staying-files.ts';
import { shownCheckoutIdOf } from '../workflows/project-selection.ts';
import type { EmittedFact } from '../workflows/project-state.ts';
import { selectRevisionStatus } from '../workflows/project-status.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import type { LargeFiles } from './large-files.ts';

export interface PageViewOptions {
  readonly project: Pick<RunningProject, 'facts' | 'state' | 'statuses'>;
  readonly captures: Pick<Captures, 'unsavedIn'>;
  readonly stayingFiles: Pick<StayingFiles, 'statusOf'>;
  readonly largeFiles: Pick<LargeFiles, 'progress' | 'statusOf'>;
  readonly cloud: Pick<CloudService, 'isAvailable'>;
}

export type PageView = ReturnType<typeof createPageView>;

/** What pages see of a project, and hear of it from now on. */
export function createPageView(options: PageViewOptions) {
  const { project, captures, stayingFiles, largeFiles, cloud } = options;
  const frames = new Topic<RevisionChannelFrame>({ name: 'revision frames' });

  const withFiles = (status: RevisionStatus): RevisionStatus =>
    withRoutes({
      ...status,
      ...largeFiles.statusOf(status.checkoutId),
      ...captures.unsavedIn(status.checkoutId),
      ...stayingFiles.statusOf(status.checkoutId),
      ...(cloud.isAvailable() && { cloud: true }),
    });
  const status = () => withFiles(selectRevisionStatus(project.state));
  const tellStatus = () => frames.emit({ kind: 'status', value: status() });
  const tell = (event: RevisionEvent) => frames.emit({ kind: 'event', value: event });

  /** A save may find ignored files, and the machines don't know of these. */
  let toldOfIgnored = '{}';
  const tellOfIgnored = (checkoutId: string) => {
    const now = JSON.stringify(stayingFiles.statusOf(checkoutId));
    if (now === toldOfIgnored || checkoutId !== shownCheckoutIdOf(project.state)) return;
    toldOfIgnored = now;
    tellStatus();
  };

  project.facts.subscribe((fact) => {
    if (fact.type === 'checkoutStatusChanged') tellOfIgnored(fact.checkoutId);
    if (isForPages(fact)) tell({ ...fact });
  });
  project.statuses.subscribe((changed) =>
    frames.emit({ kind: 'status', value: withFiles(changed) }),
  );
  largeFiles.progress.subscribe(tellStatus);

  return {
    frames,
    get status() {
      return status();
    },
    /** Tells the status anew, where something in it has changed that the machines don't know of. */
    tellStatus,
    tell,
  };
}

function isForPages({ type }: EmittedFact): boolean {
  switch (type) {
    case 'checkoutStatusChanged': // the status has it
      return false;
    // Whoever asked for the save hears these.
    case 'revisionMinted':
    case 'nothingToSave':
    case 'casLost':
    case 'cutFailed':
    case 'cutCancelled':
    // These are for the placement of turns.
    case 'turnPlaced':
    case 'turnRefused':
    case 'turnCutRefused':
    case 'turnSettled':
    case 'turnRetired':
    case 'acknowledgeRefused':
      return false;
    default:
      return true;
  }
}

/** The status as pages get it: they never learn folders. */
function withRoutes(status: RevisionStatus): RevisionStatus {
  const { projectId, liveCheckoutId, checkoutId, branches } = status;
  const routeOf = (id: string | undefined) => {
    if (id === undefined) return {};
    return {
      checkoutRoot: id === liveCheckoutId ? `/projects/${projectId}` : `/checkouts/${id}`,
    };
  };
  return {
    ...status,
    ...routeOf(checkoutId),
    branches: branches.map((branch) => ({ ...branch, ...routeOf(branch.checkoutId) })),
  };
}
