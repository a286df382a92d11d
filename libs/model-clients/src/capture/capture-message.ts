/*
 * Words what accompanies a picture, and explains failures of pictures with a cut. captureMessage
 * joins the sentences of a saved view, the section and the pose, in that order.
 * withSectionGuidance wraps the export and rewrites its errors when a section was asked for.
 */
import type { CaptureRequest } from '@zorlen/chat';
import { codeOf } from '@zorlen/core';
import type { Pose } from '../mechanism/evaluate-pose-request.ts';
import { describeSection } from './section-planes.ts';

/** Tells the model what it sees. */
export function captureMessage({
  section,
  pose,
  sentences = [],
}: {
  readonly section?: CaptureRequest['section'];
  readonly pose?: Pose | undefined;
  readonly sentences?: readonly string[] | undefined;
}): { readonly message?: string } {
  const all = [
    ...sentences,
    ...(section ? [describeSection(section)] : []),
    ...(pose ? [describePose(pose)] : []),
  ];
  // With nothing to tell, the object is empty, so spreading it into the answer adds no message
  // key.
  return all.length > 0 ? { message: all.join(' ') } : {};
}

function describePose({ coordinates, atLimit }: Pose): string {
  // Six significant digits, turned back into a number to drop trailing zeros: 1.23456789 becomes
  // 1.23457, and 100.000 becomes 100.
  const values = Object.entries(coordinates).map(
    ([id, value]) => `${id} ${Number(value.toPrecision(6))}`,
  );
  const limits = atLimit.length > 0 ? `; at a limit: ${atLimit.join(', ')}` : '';
  return `Posed: ${values.join(', ') || 'no degrees of freedom'}${limits}.`;
}

/** Tells why a cut may have failed, and what to do instead. */
export async function withSectionGuidance<Result>(
  section: CaptureRequest['section'],
  capture: () => Promise<Result>,
): Promise<Result> {
  if (!section) return capture();
  try {
    // Awaited so that a rejection lands in the catch below.
    return await capture();
  } catch (cause) {
    if (codeOf(cause) === 'RESULT_TOO_LARGE') throw cause; // with or without a cut
    const reason = cause instanceof Error ? cause.message : String(cause);
    throw new Error(
      `The ${section.plane} section at ${section.offset} m could not be rendered: ${reason}. ` +
        'A section caps the cut, which needs a closed mesh without degenerate triangles; capture without section to inspect the outside, or measure the interior with test_model.',
      { cause },
    );
  }
}
