/*
 * Turns a requested text edit into a function from snapshot to result: either the whole new
 * content or a refusal, with nothing written. The search has two tiers, and the folded one is
 * tried only when no exact occurrence exists. Whichever tier finds spans hands them to planAtTier,
 * which settles ambiguity, overlaps and line breaks. An expected digest closes the second tier.
 */
import type { TextEdit } from '@zorlen/filesystem';
import { foldedSpans } from './folding.ts';
import { refuse } from './refusal.ts';
import { occurrencesOf, replaceSpans, splice, withoutOverlaps, type Span } from './spans.ts';
import type { Plan, PlanResult, TextSnapshot } from './text-snapshot.ts';

/**
 * Plans to replace a quoted text: as it stands, else as it reads. An edit of bytes that somebody has reviewed
 * replaces nothing but what was quoted, character for character.
 */
export function createExactReplacementPlan({
  oldString,
  newString,
  replaceAll,
  expectedDigest,
}: Omit<TextEdit, 'targetFile'>): Plan {
  const isReviewed = expectedDigest !== undefined;
  return (snapshot) => {
    // A lone surrogate would be encoded as U+FFFD, so the bytes would no longer hold the text that
    // was asked for.
    if (!oldString.isWellFormed() || !newString.isWellFormed()) {
      return refuse('validationError', 'oldString and newString must be well-formed UTF-16.');
    }
    if (oldString === '') return refuse('validationError', 'oldString must not be empty.');
    const edit = { snapshot, newString, replaceAll };
    const exact = occurrencesOf(snapshot.content, oldString);
    if (exact.length > 0) return planAtTier({ ...edit, spans: exact, literal: isReviewed });
    if (isReviewed) {
      const message = 'Reviewed literal context was not found. Read and review the file again.';
      return refuse('editConflict', message);
    }
    // A quote of nothing but zero-width characters folds to an empty needle, finds no spans and
    // ends as contextNotFound.
    const loose = foldedSpans(snapshot.content, oldString);
    if (loose.length > 0) return planAtTier({ ...edit, spans: loose, literal: false });
    return refuse(
      'contextNotFound',
      'oldString was not found. Read the file again and copy a larger exact context.',
    );
  };
}

interface TierPlan extends Pick<TextEdit, 'newString' | 'replaceAll'> {
  readonly snapshot: TextSnapshot;
  readonly spans: readonly Span[];
  /** Keeps the line breaks of the new text. */
  readonly literal: boolean;
}

function planAtTier({ snapshot, spans, newString, replaceAll, literal }: TierPlan): PlanResult {
  if (spans.length > 1 && !replaceAll) {
    return refuse(
      'ambiguousMatch',
      `oldString matched ${spans.length} locations. Include more context or set replaceAll.`,
    );
  }
  // Ambiguity is judged before overlaps go: "aa" in "aaa" has two spans and is refused without
  // replaceAll; with it, only the first is replaced and occurrences is 1.
  const selected = withoutOverlaps(spans);
  const replace = literal ? splice : replaceSpans;
  const content = replace(snapshot.content, selected, newString);
  return { ok: true, content, occurrences: selected.length };
}
