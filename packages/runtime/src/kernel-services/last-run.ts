/**
 * Keeps what each model gave when it last ran again to be shown or exported more finely or coarsely. People export one
 * model in several formats, all of which want the same fineness.
 */
export function createLastRuns<Result>() {
  const lastRuns = new WeakMap<object, { readonly fineness: string; readonly result: Result }>();

  /** Runs the program, unless its last run was as fine. */
  return async (program: object, fineness: string, run: () => Promise<Result>): Promise<Result> => {
    const last = lastRuns.get(program);
    if (last?.fineness === fineness) return last.result;
    lastRuns.delete(program); // makes room for the next one
    const result = await run();
    lastRuns.set(program, { fineness, result });
    return result;
  };
}
