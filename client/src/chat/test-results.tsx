/*
 * Splits the output of a test run into requirements that are not met, not decided and met, and
 * renders each group as a list, next to a one-line outcome for the whole run. The lists are
 * filtered down to plain records first, so malformed entries vanish instead of breaking the
 * rendering. Totals come from the counts in the output, as the lists can be shorter than the run.
 */
import {
  countsOf,
  formatTestModelCounts,
  isUndecidedFailure,
  summarizeTestModelOutput,
} from '@zorlen/chat/contract';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';

/** Which requirements a run of geometric tests found wanting, and by how much. */
export function TestResults({ output }: { readonly output: PlainRecord }) {
  const rows = rowsIn(output.failures);
  // This filter and the next use one predicate both ways, so a row of `failures` lands in exactly
  // one of the two lists.
  const failed = rows.filter((row) => !isUndecidedFailure(row));
  const undecided = rows.filter(isUndecidedFailure);
  const passed = rowsIn(output.tests).filter(({ status }) => status === 'passed');
  // With 12 counted as passed and 10 such rows in `tests`, this is 2, and the line below reads "2
  // more are met."
  const more = countsOf(output).passed - passed.length; // long lists come cut off
  // An output without this field counts as 0, which hides the line.
  const omitted = Number(output.omittedFailures ?? 0);
  return (
    <div class="requirements">
      <Rows title="Not met" kind="failed" rows={failed} />
      <Rows title="Not decided" kind="undecided" rows={undecided} />
      {omitted > 0 && <p>{omitted} more are not shown.</p>}
      <Rows title="Met" kind="passed" rows={passed} />
      {passed.length > 0 && more > 0 && (
        <p>{more === 1 ? '1 more is met.' : `${more} more are met.`}</p>
      )}
    </div>
  );
}

/**
 * Undecided rows count as open too, as the unsplit list is looked at. Anything but an array counts
 * as nothing open.
 */
export function hasOpenRequirements({ failures }: PlainRecord): boolean {
  return Array.isArray(failures) && failures.length > 0;
}

/** Sums up a test run in a few words, for the line of the call. */
export function TestOutcome({ output }: { readonly output: PlainRecord }) {
  const { counts, decided, failedIds } = summarizeTestModelOutput(output);
  // A failure outweighs `decided`, so a run with one failed test never reads as passed.
  const kind =
    failedIds.length > 0 || counts.failed > 0 ? 'failed' : decided ? 'passed' : 'undecided';
  return <span class={`tests ${kind}`}>{formatTestModelCounts(counts)}</span>;
}

interface RowsProps {
  readonly title: string;
  readonly kind: string;
  readonly rows: readonly PlainRecord[];
}

function Rows({ title, kind, rows }: RowsProps) {
  if (rows.length === 0) return null;
  return (
    <section>
      <h3>{title}</h3>
      <ul class={kind}>
        {rows.map((row) => (
          <li key={String(row.id)}>
            {String(row.requirement)}
            {typeof row.reason === 'string' && <p>{row.reason}</p>}
          </li>
        ))}
      </ul>
    </section>
  );
}

function rowsIn(list: unknown): PlainRecord[] {
  return Array.isArray(list) ? list.filter(isPlainRecord) : [];
}
