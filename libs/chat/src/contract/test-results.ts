/*
 * Turns the loosely typed output of a test run into counts, a line of text and the paths of loaded
 * models. The summary takes its numbers from countsOf and its two lists of ids from the `failures`
 * rows, which isUndecidedFailure divides. Counts, lists and texts pass through small type checks,
 * so a missing or mistyped one becomes 0, an empty list or undefined. No state is kept between
 * calls.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';

// What a run of geometric tests has found out, for people. Runs of older versions lie in chats: whatever is missing
// counts as empty.

export interface TestCounts {
  readonly passed: number;
  readonly failed: number;
  readonly inconclusive: number;
  readonly unsupported: number;
  readonly notRun: number;
  readonly skipped: number;
  /**
   * Read from the output rather than added up, so it need not equal the sum of the other counts.
   */
  readonly total: number;
}

export interface TestSummary {
  readonly line: string;
  readonly counts: TestCounts;
  /** Whether every test was decided. */
  readonly decided: boolean;
  readonly failedIds: readonly string[];
  readonly undecided: readonly { readonly id: string; readonly reason: string }[];
}

/**
 * Takes the numbers of `accounting` as they are when that record exists. Otherwise it counts rows
 * by their status and combines them with the outer `passed` and `total`.
 */
export function countsOf(output: PlainRecord): TestCounts {
  const { accounting, tests, failures } = output;
  const count = (record: PlainRecord, key: string) => {
    const value = record[key];
    return typeof value === 'number' ? value : 0;
  };
  if (isPlainRecord(accounting)) {
    return {
      passed: count(accounting, 'passed'),
      failed: count(accounting, 'failed'),
      inconclusive: count(accounting, 'inconclusive'),
      unsupported: count(accounting, 'unsupported'),
      notRun: count(accounting, 'notRun'),
      skipped: count(accounting, 'skipped'),
      total: count(accounting, 'selected'),
    };
  }
  // The list of tests wins over the failures, even when it is empty. Entries that aren't records
  // are dropped.
  const statuses = recordsIn(Array.isArray(tests) ? tests : failures).map(({ status }) => status);
  const having = (status: string) => statuses.filter((one) => one === status).length;
  const [passed, total] = [count(output, 'passed'), count(output, 'total')];
  const open = {
    inconclusive: having('inconclusive'),
    unsupported: having('unsupported'),
    notRun: having('not-run'),
  };
  const others = passed + open.inconclusive + open.unsupported + open.notRun;
  // Rows of `tests` can be counted directly. With failures alone, the failed ones are what
  // remains: a total of 10 with 6 passed, 1 inconclusive and 1 not run leaves 2. The lower bound
  // matters when the total is missing: 0 - 3 would otherwise tell of -3 failures.
  const failed = Array.isArray(tests) ? having('failed') : Math.max(0, total - others);
  return { passed, failed, ...open, skipped: having('skipped'), total };
}

/** Writes the counts for people, such as "3 passed, 1 failed, 2 skipped". */
export function formatTestModelCounts(counts: TestCounts): string {
  const { passed, failed, inconclusive, unsupported, notRun, skipped } = counts;
  const others = [
    [inconclusive, 'inconclusive'],
    [unsupported, 'unsupported'],
    [notRun, 'not run'],
    [skipped, 'skipped'],
  ] as const;
  // Passed and failed are told even at 0, the other counts only above it.
  const told = others.filter(([count]) => count > 0).map(([count, word]) => `${count} ${word}`);
  return [`${passed} passed`, `${failed} failed`, ...told].join(', ');
}

const headlines: Readonly<Record<string, string>> = {
  passed: 'All requirements are met',
  failed: 'Some requirements are not met',
  inconclusive: 'Not everything could be decided',
  unsupported: 'Some requirements can’t be tested here',
  'not-run': 'No test ran',
};

export function summarizeTestModelOutput(output: PlainRecord): TestSummary {
  const counts = countsOf(output);
  const rows = recordsIn(output['failures']);
  // The same predicate, once as it is and once negated, puts each row in exactly one of the two
  // lists.
  const undecided = rows.filter(isUndecidedFailure).map((row) => ({
    id: idOf(row),
    reason: textIn(row, 'category') ?? textIn(row, 'status') ?? 'undecided',
  }));
  const failedIds = rows.filter((row) => !isUndecidedFailure(row)).map(idOf);
  const { omittedFailures, timeout, runStatus } = output;
  // A timeout record without a budget is treated as no timeout, both in the line and in `decided`.
  const budget = isPlainRecord(timeout) ? timeout['budget'] : undefined;
  const headline = headlines[String(runStatus)] ?? 'The tests ran';
  // A part that doesn't apply is false and is filtered out below. Each later part brings its own
  // leading space, so they are joined with nothing between.
  const line = [
    `${headline}: ${formatTestModelCounts(counts)}.`,
    failedIds.length > 0 && ` Failed: ${failedIds.join(', ')}.`,
    undecided.length > 0 &&
      ` Undecided: ${undecided.map(({ id, reason }) => `${id} (${reason})`).join(', ')}.`,
    typeof omittedFailures === 'number' &&
      omittedFailures > 0 &&
      ` ${omittedFailures} more non-passing rows are in the full report.`,
    budget !== undefined && ` The run budget of ${String(budget)} ms expired.`,
  ];
  // Skipped tests aren't counted as open: a run with 3 passed and 2 skipped can still be decided.
  const open = counts.inconclusive + counts.unsupported + counts.notRun;
  return {
    line: line.filter((part) => part !== false).join(''),
    counts,
    decided: open === 0 && budget === undefined && undecided.length === 0,
    failedIds,
    undecided,
  };
}

/** Whether a requirement was neither met nor missed. The model is at fault only where its geometry is, or it has none. */
export function isUndecidedFailure(row: PlainRecord): boolean {
  // The category is asked first and settles the matter: a row with category 'timeout' and status
  // 'failed' is undecided. The status counts only without a category, and a row with neither is a
  // failure.
  const category = textIn(row, 'category');
  if (category !== undefined) return category !== 'geometry' && category !== 'model-load';
  const status = textIn(row, 'status');
  return status !== undefined && status !== 'failed';
}

/** The models that the tests have loaded, by their paths. For whoever shows them beside a result. */
export function testModelLoadedModels(output: PlainRecord): string[] {
  const paths = recordsIn(output['lineage']).flatMap(({ lineage }) =>
    recordsIn(isPlainRecord(lineage) ? lineage['loads'] : undefined).flatMap((load) => {
      const { status, evidence } = load;
      return status === 'complete' && isPlainRecord(evidence) ? loadedPathOf(evidence) : '';
    }),
  );
  // A Set keeps the order in which its values first came, so the models stand in the order of
  // their first load.
  return Array.from(new Set(paths.filter((path) => path !== '')));
}

/**
 * The entry of a source revision comes first and is returned without the root folder. The empty
 * string means that no path is known, and the caller filters it out.
 */
function loadedPathOf({ sourceRevision, sourcePath, rootDir }: PlainRecord): string {
  const entry = isPlainRecord(sourceRevision) ? sourceRevision['entry'] : undefined;
  if (typeof entry === 'string') return withoutStart(entry);
  if (typeof sourcePath !== 'string') return '';
  const path = withoutStart(sourcePath);
  const root = typeof rootDir === 'string' ? withoutStart(rootDir).replace(/\/+$/, '') : '';
  // The root is put in front only where the path doesn't have it yet: 'models' and 'part.kcl' give
  // 'models/part.kcl', which itself would stay. The slash in the comparison keeps 'models2/a' from
  // passing as a path within 'models'.
  return root === '' || root === '.' || path.startsWith(`${root}/`) ? path : `${root}/${path}`;
}

/**
 * './a' and '/a' become 'a', while '../a' stays. A lone '.' stays too, which is why the root is
 * also compared with '.'.
 */
const withoutStart = (path: string) => path.replace(/^\.?\/+/, '');

function recordsIn(list: unknown): PlainRecord[] {
  return Array.isArray(list) ? list.filter(isPlainRecord) : [];
}

function idOf(row: PlainRecord): string {
  return (textIn(row, 'id') ?? '').trim();
}

function textIn(record: PlainRecord, key: string): string | undefined {
  const value = record[key];
  return typeof value === 'string' ? value : undefined;
}
