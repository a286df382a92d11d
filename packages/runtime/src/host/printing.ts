import { isEqual } from '@zorlen/core';
import type { ExecuteResult, WorkerLogEntry } from '../contracts/kernel-runtime.ts';
import type { OperationLane } from './lane/lane.ts';

/** Lets the client hear what a model prints with each of its results, also with those that are there already. */
export interface Printing {
  print(entry: WorkerLogEntry): void;
  /** Prints once more what a module printed as it loaded, if it hasn't run again. */
  execute(run: () => Promise<ExecuteResult>): Promise<ExecuteResult>;
  /** Prints what belongs to a result, unless its model has just run. */
  printAgain(lines: readonly WorkerLogEntry[]): void;
}

export function createPrinting(
  lane: Pick<OperationLane, 'running'>,
  onLog: (entry: WorkerLogEntry) => void,
): Printing {
  const printedByModules = new WeakMap<ExecuteResult, readonly WorkerLogEntry[]>();

  const print = (entry: WorkerLogEntry): void => {
    const { printed, root } = lane.running ?? {};
    const isNews = printed?.add(entry) ?? true;
    // To be described, exported or shown more finely, a model may run again, which is nobody's concern.
    if (isNews && (root?.operation ?? 'evaluate') === 'evaluate') onLog(entry);
  };

  return {
    print,
    async execute(run) {
      const { printed } = lane.running ?? {};
      printed?.beginRun(); // a module is where a model begins
      const result = await run();
      const known = printedByModules.get(result);
      if (known) known.forEach(print);
      else if (printed) printedByModules.set(result, printed.lines);
      return result;
    },
    printAgain(lines) {
      const { printed } = lane.running!;
      if (isEqual(lines, printed.lines)) return;
      printed.beginRun();
      lines.forEach(print);
    },
  };
}
