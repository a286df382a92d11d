/** What most printers do by themselves, in millimetres per second squared. */
const ACCELERATION = 1500;
/** How much of their speed along an axis they change at once, in millimetres a second. */
const JERK = 10;
/** More moves in a row change the sum by less than a second an hour. */
const MOST_MOVES = 256;

interface Move {
  readonly length: number;
  readonly speed: number;
  /** How fast the corner before it can be taken. */
  readonly entrySpeed: number;
}

/** Counts how long moves take. Printers look ahead: they brake for corners, and stop after the last move. */
export class MotionClock {
  #seconds = 0;
  #moves: Move[] = [];
  #direction = { x: 0, y: 0 };

  /** How long all moves until now take, with a stop after the last one. */
  elapsed(): number {
    this.#stop();
    return this.#seconds;
  }

  move(x: number, y: number, speed: number): void {
    const length = Math.hypot(x, y);
    if (length === 0) return;
    const direction = { x: x / length, y: y / length };
    const last = this.#moves.at(-1);
    const change = Math.max(
      Math.abs(direction.x - this.#direction.x),
      Math.abs(direction.y - this.#direction.y),
    );
    const entrySpeed = last ? Math.min(speed, last.speed, JERK / change) : 0;
    this.#moves.push({ length, speed, entrySpeed });
    this.#direction = direction;
    if (this.#moves.length === MOST_MOVES) this.#stop();
  }

  /** Something else moves than the nozzle along the plate. */
  wait(seconds: number): void {
    this.#stop();
    this.#seconds += seconds;
  }

  #stop(): void {
    const speeds = [...this.#moves.map(({ entrySpeed }) => entrySpeed), 0];
    const reach = (speed: number, length: number) =>
      Math.sqrt(speed ** 2 + 2 * ACCELERATION * length);
    for (let index = this.#moves.length - 1; index > 0; index -= 1) {
      const { length } = this.#moves[index]!;
      speeds[index] = Math.min(speeds[index]!, reach(speeds[index + 1]!, length));
    }
    for (const [index, { length, speed }] of this.#moves.entries()) {
      speeds[index + 1] = Math.min(speeds[index + 1]!, reach(speeds[index]!, length));
      this.#seconds += secondsFor(length, speed, speeds[index]!, speeds[index + 1]!);
    }
    this.#moves = [];
  }
}

function secondsFor(length: number, speed: number, from: number, to: number): number {
  const top = Math.min(speed, Math.sqrt(ACCELERATION * length + (from ** 2 + to ** 2) / 2));
  const changing = (2 * top ** 2 - from ** 2 - to ** 2) / (2 * ACCELERATION);
  return (2 * top - from - to) / ACCELERATION + Math.max(0, length - changing) / top;
}
