/*
 * Gives the caller a driver at once and queues its calls until the real one is built. If building
 * fails, that is reported as the agent's end and the queued calls are dropped.
 */
import { codedFailureDetail } from '../contract/failure-detail.ts';
import type { TurnDriver, TurnReport } from '../contract/turn-engine.ts';

/** Stands for a driver that is still being built, and passes on in order what it was told meanwhile. */
export function deferredDriver(
  building: Promise<TurnDriver>,
  report: (report: TurnReport) => void,
): TurnDriver {
  let driver: TurnDriver | undefined;
  let isAborted = false;
  const told: ((driver: TurnDriver) => void)[] = [];
  const tell = (call: (driver: TurnDriver) => void): void => {
    if (driver) call(driver);
    else told.push(call);
  };
  const begin = async (): Promise<void> => {
    try {
      driver = await building;
    } catch (error) {
      // An abort during the build makes its failure count as 'aborted'.
      const outcome = isAborted ? 'aborted' : 'failed';
      return report({ type: 'agentEnded', outcome, failure: codedFailureDetail(error) });
    }
    // No await separates this from setting the driver, so no later task's call can overtake the
    // queue.
    for (const call of told) call(driver);
  };
  void begin();
  return {
    steer: (commandId, message) => tell((built) => built.steer(commandId, message)),
    abort(reason) {
      isAborted = true;
      tell((built) => built.abort(reason));
    },
    kill: () => tell((built) => built.kill?.()),
    decide: (resolution) => tell((built) => built.decide(resolution)),
  };
}
