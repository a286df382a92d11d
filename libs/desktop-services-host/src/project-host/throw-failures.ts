/** Throws one failure as it is, and several together. */
export function throwFailures(
  message: string,
  results: readonly PromiseSettledResult<unknown>[],
): void {
  const failures = results.flatMap((result) =>
    result.status === 'rejected' ? [result.reason as unknown] : [],
  );
  if (failures.length > 1) throw new AggregateError(failures, message);
  if (failures.length === 1) throw failures[0];
}
