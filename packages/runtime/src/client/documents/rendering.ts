/*
 * Turns a delivered rendering into one whose content is in hand. Content that isn't a string yet
 * is fetched through the callback first; only then is the artifact checked against its media type,
 * and a failed check becomes an error that carries that type. A failed rendering skips both steps.
 */
import { CodedError, messageOf } from '@zorlen/core';
import { asKnownArtifact, type RuntimeArtifact } from '../../contracts/content/artifacts.ts';
import type {
  DeliveredRendering,
  RenderedEvent,
} from '../../contracts/document-protocol/notifications.ts';
import type { TakeBytes } from '../transports/runtime-transport.ts';

/** What a host rendered isn't what its media type promises. */
export class ArtifactContentInvalidError extends CodedError {
  readonly mimeType: string;

  constructor(mimeType: string, cause: unknown) {
    super(
      'ARTIFACT_CONTENT_INVALID',
      `The host rendered no valid ${mimeType}: ${messageOf(cause)}`,
      { cause },
    );
    this.mimeType = mimeType;
  }
}

/** A rendering with its bytes; one that failed has none. */
export async function takeRendering(
  event: DeliveredRendering,
  takeBytes: TakeBytes,
): Promise<RenderedEvent> {
  if (!event.success) return event;
  const { content } = event.artifact;
  const artifact = {
    ...event.artifact,
    content: typeof content === 'string' ? content : await takeBytes(content),
  };
  return { ...event, artifact: checkedArtifact(artifact) };
}

function checkedArtifact(artifact: RuntimeArtifact): RuntimeArtifact {
  try {
    // When asKnownArtifact answers null or undefined, the artifact passes through as it came; only
    // a throw counts as invalid content.
    return asKnownArtifact(artifact) ?? artifact;
  } catch (error) {
    throw new ArtifactContentInvalidError(artifact.mimeType, error);
  }
}
