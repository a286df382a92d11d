/**
 * Temperatures are computed on demand from the last target and the time since it was set, so
 * nothing has to tick.
 */
const roomTemperature = 24;

/** Heats and cools steadily towards its target. Times are simulated milliseconds. */
export class Heater {
  readonly #degreesPerSecond: number;
  #from = roomTemperature;
  #target = 0;
  #since = 0;

  constructor(degreesPerSecond: number) {
    this.#degreesPerSecond = degreesPerSecond;
  }

  get target(): number {
    return this.#target;
  }

  set(target: number, at: number): void {
    // Must come first: it still needs the old target and time to find where the new course starts.
    this.#from = this.temperature(at);
    this.#target = target;
    this.#since = at;
  }

  /**
   * At 2 degrees per second, going from 24 to 220 gives 44 after ten seconds. The course stops at
   * its goal, which is never below room temperature, so a target of 0 cools to 24.
   */
  temperature(at: number): number {
    const goal = Math.max(this.#target, roomTemperature);
    const reach = (Math.max(0, at - this.#since) / 1000) * this.#degreesPerSecond;
    const way = goal - this.#from;
    return this.#from + Math.sign(way) * Math.min(Math.abs(way), reach);
  }
}
