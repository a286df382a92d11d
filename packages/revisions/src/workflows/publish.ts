// Publishes a version: it gets its name, the cloud gets the revision, and then a link to it.

import type { Decision, RunStep, StepDone, StepEvent } from '@zorlen/core';
import type { PublishFacet } from '../channel/status.ts';
import type { VersionTag } from '../contract/provenance.ts';
import type { PublishDraft, PublishEffects } from './effects.ts';
import type { PushOutcome, RevisionFact, Tell } from './facts.ts';

/**
 * A publication starts with the first message and later waits for the second. Pushes begun
 * elsewhere settle here as well, so the pushId decides whether one matters.
 */
export type PublishMessage =
  | { readonly type: 'publish'; readonly requestId: string; readonly draft: PublishDraft }
  | { readonly type: 'pushSettled'; readonly pushId: string; readonly outcome: PushOutcome };

export type PublishEvent = PublishMessage | StepEvent<PublishEffects>;
export type PublishEffect = Tell<RevisionFact> | RunStep<PublishEffects>;

/**
 * Filled in step by step: the revision and version come from readVersions or tagVersion, the
 * pushId from beginBackup. The later steps rely on that order.
 */
interface RunningPublication {
  readonly requestId: string;
  readonly draft: PublishDraft;
  readonly revisionId?: string;
  readonly version?: VersionTag;
  readonly pushId?: string;
}

export interface PublishState {
  readonly phase: PublishFacet['phase'];
  /**
   * Set while a publication is under way. Success and failure both leave it out, and that is what
   * lets the next one begin.
   */
  readonly running?: RunningPublication | undefined;
  readonly shareUrl?: string | undefined;
  readonly error?: string | undefined;
}

export type PublishDecision = Decision<PublishState, PublishEffect>;

export function openPublish(): PublishDecision {
  return stay({ phase: 'idle' });
}

/**
 * Tells the project of a new facet only if pages would see a difference. From readVersions to
 * tagVersion the phase stays 'reading', so nothing is told although the running publication has
 * changed.
 */
export function decidePublish(state: PublishState, event: PublishEvent): PublishDecision {
  const { state: next, effects } = react(state, event);
  const value = publishFacetOf(next);
  if (JSON.stringify(value) === JSON.stringify(publishFacetOf(state))) {
    return { state: next, effects };
  }
  return stay(next, ...effects, tell({ type: 'facetChanged', facet: 'publish', value }));
}

/**
 * Fields without a value are left out, not set to undefined, and nothing of the running
 * publication shows except its phase.
 */
export function publishFacetOf({ phase, shareUrl, error }: PublishState): PublishFacet {
  return {
    phase,
    ...(shareUrl !== undefined && { shareUrl }),
    ...(error !== undefined && { error }),
  };
}

const stay = (state: PublishState, ...effects: readonly PublishEffect[]): PublishDecision => ({
  state,
  effects,
});
const tell = (fact: RevisionFact): PublishEffect => ({ type: 'tell', fact });

function react(state: PublishState, event: PublishEvent): PublishDecision {
  const { running } = state;
  switch (event.type) {
    case 'publish': {
      const { requestId, draft } = event;
      // One publication at a time. The refusal carries the new request's id, and the running one
      // goes on untouched.
      if (running) {
        const message = 'Another version is just being published.';
        return stay(state, tell({ type: 'toast.error', requestId, message }));
      }
      return stay(
        { phase: 'reading', running: { requestId, draft } },
        { type: 'run', step: 'readVersions', input: undefined },
      );
    }
    case 'pushSettled':
      // Until beginBackup is done there is no pushId to match, and without a running publication
      // there is none either, so such pushes are ignored.
      return running?.pushId === event.pushId
        ? backedUp(state, running, event.outcome)
        : stay(state);
    case 'failed':
      // A step that ends without a running publication is dropped.
      return running ? fail(running, event.reason) : stay(state);
    case 'done':
      return running ? finish(running, event) : stay(state);
  }
}

function finish(running: RunningPublication, event: StepDone<PublishEffects>): PublishDecision {
  const { draft, requestId } = running;
  switch (event.step) {
    case 'readVersions': {
      const { head, tags } = event.output;
      // Without a requested number nothing is found, and the revision is chosen below. With one, a
      // missing tag ends the publication; nothing else is published in its place.
      const version = tags.find(({ number }) => number === draft.version);
      if (draft.version !== undefined && !version) {
        return fail(running, `V${draft.version} isn’t on this device yet. Try again once it is.`);
      }
      // The requested version decides first, then a revision named in the draft, then the current
      // head.
      const revisionId = version?.revisionId ?? draft.revisionId ?? head;
      if (revisionId === undefined) {
        return fail(running, 'This project has nothing to publish yet. Save it first.');
      }
      const named = tags.filter((tag) => tag.revisionId === revisionId);
      const same = version ?? named.find(({ name }) => name === draft.name);
      const [first] = named;
      // A name the person chose mustn't be replaced silently. If the revision is already V3
      // “Launch” and the draft says “Beta”, this fails; an automatic name gives way, and V3 is
      // published.
      if (first && !same && !draft.isAutoNamed) {
        return fail(
          running,
          `This entry is already V${first.number} “${first.name}”. Publish it as is, or save a new entry first.`,
        );
      }
      const known = same ?? first;
      // An existing tag is reused, so publishing the same entry twice doesn't number it again.
      // tagVersion runs only for a revision without any tag.
      if (known) return backUp({ ...running, revisionId, version: known });
      return stay(
        { phase: 'reading', running: { ...running, revisionId } },
        { type: 'run', step: 'tagVersion', input: { revisionId, name: draft.name } },
      );
    }
    case 'tagVersion':
      return backUp({ ...running, version: event.output.tag });
    case 'beginBackup': {
      const { pushId, remote } = event.output;
      const push = { type: 'syncNow', pushId, remote } as const;
      // No step runs from here on. decideProject passes syncNow to the sync machine, and
      // pushSettled with this pushId takes the publication further.
      return stay({ phase: 'backingUp', running: { ...running, pushId } }, tell(push));
    }
    case 'publish': {
      const { publicationId, url, visibility } = event.output;
      // Both ways into backUp set the version first, so it is there by now.
      const { name, number } = running.version!;
      const published = {
        type: 'toast.published',
        requestId,
        publicationId,
        url,
        tag: `v${number}`,
        name,
        visibility,
      } as const;
      // The new state has no running publication, so another can start while the link stays
      // visible.
      return stay({ phase: 'success', shareUrl: url }, tell(published));
    }
  }
}

/**
 * Reached with a reused tag as well as with a new one, always with revision and version set.
 */
function backUp(running: RunningPublication): PublishDecision {
  return stay(
    { phase: 'backingUp', running },
    { type: 'run', step: 'beginBackup', input: undefined },
  );
}

/**
 * The link is made only after the cloud has the revision, so any outcome but 'backedUp' ends the
 * publication with an error.
 */
function backedUp(
  state: PublishState,
  running: RunningPublication,
  outcome: PushOutcome,
): PublishDecision {
  if (outcome === 'conflicted') {
    return fail(
      running,
      'This project changed here and somewhere else. Choose what to keep, then publish again.',
    );
  }
  // Every outcome other than a conflict or a finished backup gets this one message.
  if (outcome !== 'backedUp') {
    return fail(
      running,
      'This project isn’t backed up to the cloud yet. Publish again when you’re back online.',
    );
  }
  const { draft, revisionId = '', version } = running;
  const { projectName, entryPath, description, visibility, defaultVisibility } = draft;
  // Optional fields are passed only if the draft sets them, so the step can tell “not given” from
  // a value.
  const input = {
    projectName,
    tag: `v${version!.number}`,
    revisionId,
    entryPath,
    ...(description !== undefined && { description }),
    ...(visibility !== undefined && { visibility }),
    ...(defaultVisibility !== undefined && { defaultVisibility }),
  };
  // The running publication stays in the state, because finish still needs its request and version
  // for the toast.
  return stay({ ...state, phase: 'publishing' }, { type: 'run', step: 'publish', input });
}

/**
 * Starts from a fresh state: the running publication ends and an earlier link disappears. The same
 * text goes to the facet and to the toast.
 */
function fail({ requestId }: RunningPublication, message: string): PublishDecision {
  return stay(
    { phase: 'error', error: message },
    tell({ type: 'toast.error', requestId, message }),
  );
}
