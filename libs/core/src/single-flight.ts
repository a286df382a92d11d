import { untilAborted } from './aborts.ts';

interface Flight<Result> {
  readonly controller: AbortController;
  readonly result: Promise<Result>;
  waiting: number;
}

/** Does a piece of work once for everybody who asks for it meanwhile. */
export class SingleFlight<Result> {
  readonly #flights = new Map<string, Flight<Result>>();

  /** Each caller's signal ends only its own wait. The work is aborted when the last caller has left. */
  async join(
    key: string,
    signal: AbortSignal,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    signal.throwIfAborted();
    const flight = this.#flights.get(key) ?? this.#start(key, work);
    flight.waiting += 1;
    try {
      return await untilAborted(flight.result, signal);
    } finally {
      flight.waiting -= 1;
      if (flight.waiting === 0 && this.#land(key, flight)) flight.controller.abort(signal.reason);
    }
  }

  #start(key: string, work: (signal: AbortSignal) => Promise<Result>): Flight<Result> {
    const controller = new AbortController();
    const result = work(controller.signal).finally(() => this.#land(key, flight));
    const flight: Flight<Result> = { controller, result, waiting: 0 };
    this.#flights.set(key, flight);
    return flight;
  }

  /** Whether the flight was still under way. Another may have begun after everybody left this one. */
  #land(key: string, flight: Flight<Result>): boolean {
    return this.#flights.get(key) === flight && this.#flights.delete(key);
  }
}
