import type { PlanePoint } from './infill-lines.ts';
import { MotionClock } from './motion-clock.ts';

const TRAVEL_SPEED = 150;
/** Spindles are slow. */
const RISING_SPEED = 10;
const RETRACTION_SPEED = 35;
/** Enough filament to pull back for direct extruders, and little enough for their gears. */
const RETRACTION = 0.8;
/** How far the nozzle rises before it crosses what is printed. */
const HOP = 0.4;
/** Printers tell their progress about as often. */
const SECONDS_BETWEEN_MARKS = 10;

export interface TimeMark {
  /** How many lines come before. */
  readonly line: number;
  readonly seconds: number;
}

/** Where the nozzle is, and the program that led it there. Lengths are millimetres, speeds millimetres a second. */
export class PrintHead {
  x = 0;
  y = 0;
  /** The current layer's height above the plate. */
  z = 0;
  /** How wide the next lines are. */
  width = 0;
  layerHeight = 0;
  filamentLength = 0;
  readonly lines: string[] = [];
  /** How long the program takes up to some of its lines. */
  readonly marks: TimeMark[] = [];
  readonly min: [number, number, number] = [Infinity, Infinity, Infinity];
  readonly max: [number, number, number] = [-Infinity, -Infinity, -Infinity];
  readonly #filamentArea: number;
  readonly #highest: number;
  #isRetracted = false;
  #isRaised = false;
  #speed = 0;
  #toldWidth = 0;
  #sinceMark = 0;
  readonly #clock = new MotionClock();

  /** The printer reaches no higher than `highest`. */
  constructor(filamentDiameter: number, highest: number) {
    this.#highest = highest;
    this.#filamentArea = (Math.PI * filamentDiameter ** 2) / 4;
  }

  /** How long the moves so far take. */
  get seconds(): number {
    return this.#clock.elapsed();
  }

  comment(text: string): void {
    this.lines.push(`; ${text}`);
  }

  moveToLayer(z: number, layerHeight: number): void {
    this.retract();
    this.z = z;
    this.layerHeight = layerHeight;
    this.raise(true);
  }

  /** Prints a line to the point. */
  extrude(x: number, y: number, speed: number): void {
    const length = Math.hypot(x - this.x, y - this.y);
    if (length === 0) return;
    this.#unretract();
    if (this.width !== this.#toldWidth) this.comment(`LINE_WIDTH: ${formatNumber(this.width, 3)}`);
    this.#toldWidth = this.width;
    const filament = (this.width * this.layerHeight * length) / this.#filamentArea;
    this.filamentLength += filament;
    this.lines.push(
      `G1 X${formatNumber(x, 3)} Y${formatNumber(y, 3)} E${formatNumber(filament, 5)}${this.#feedFor(speed)}`,
    );
    this.#clock.move(x - this.x, y - this.y, speed);
    this.#widenBounds(this.x, this.y);
    this.#widenBounds(x, y);
    this.x = x;
    this.y = y;
    this.#sinceMark += length / speed;
    if (this.#sinceMark < SECONDS_BETWEEN_MARKS) return;
    this.marks.push({ line: this.lines.length, seconds: this.seconds });
    this.#sinceMark = 0;
  }

  /** Moves along the way without printing. */
  travel(way: readonly PlanePoint[]): void {
    for (const { x, y } of way) {
      if (x === this.x && y === this.y) continue;
      const feed = this.#feedFor(TRAVEL_SPEED);
      this.lines.push(`G1 X${formatNumber(x, 3)} Y${formatNumber(y, 3)}${feed}`);
      this.#clock.move(x - this.x, y - this.y, TRAVEL_SPEED);
      this.x = x;
      this.y = y;
    }
  }

  /** Pulls the filament back, before ways on which the nozzle would ooze. */
  retract(): void {
    if (this.#isRetracted || this.filamentLength === 0) return;
    this.lines.push(`G1 E-${RETRACTION}${this.#feedFor(RETRACTION_SPEED)}`);
    this.#clock.wait(RETRACTION / RETRACTION_SPEED);
    this.#isRetracted = true;
  }

  /** Lifts the nozzle, before ways that lead across what is printed. */
  raise(isNewLayer = false): void {
    if (this.#isRaised && !isNewLayer) return;
    const raised = Math.max(this.z, Math.min(this.z + HOP, this.#highest));
    this.lines.push(`G1 Z${formatNumber(raised, 3)}${this.#feedFor(RISING_SPEED)}`);
    this.#clock.wait(HOP / RISING_SPEED);
    this.#isRaised = true;
  }

  #unretract(): void {
    if (this.#isRaised) {
      this.lines.push(`G1 Z${formatNumber(this.z, 3)}${this.#feedFor(RISING_SPEED)}`);
      this.#clock.wait(HOP / RISING_SPEED);
      this.#isRaised = false;
    }
    if (this.#isRetracted) {
      this.lines.push(`G1 E${RETRACTION}${this.#feedFor(RETRACTION_SPEED)}`);
      this.#clock.wait(RETRACTION / RETRACTION_SPEED);
      this.#isRetracted = false;
    }
  }

  /** Programs count millimetres a minute, and a feed rate holds until the next. */
  #feedFor(speed: number): string {
    if (speed === this.#speed) return '';
    this.#speed = speed;
    return ` F${Math.round(speed * 60)}`;
  }

  #widenBounds(...[x, y]: [number, number]): void {
    for (const [axis, value] of [x, y, this.z].entries()) {
      if (value < this.min[axis]!) this.min[axis] = value;
      if (value > this.max[axis]!) this.max[axis] = value;
    }
  }
}

/** The number without trailing zeros, which would be a tenth of the program. */
export function formatNumber(value: number, decimals: number): string {
  const unit = 10 ** decimals;
  return String(Math.round(value * unit) / unit + 0); // -0 becomes 0
}
