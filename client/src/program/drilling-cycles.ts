import { hasAxes, type GcodeLine, type GcodeWord } from '@zorlen/runtime/machines/gcode';

const cycles: ReadonlySet<number> = new Set([73, 81, 82, 83, 84, 85, 86, 87, 88, 89]);

/** Takes drilling cycles apart into plain moves. Other lines stay as they are. */
export class DrillingCycles {
  /** Whether a line with nothing but a place drills another hole there. */
  #isOn = false;
  /** Whether the bit returns to the height at which the cycle began (G98), and not only above the hole (G99). */
  #returns = true;
  #start = 0;
  #above = 0;
  #depth = 0;

  /** `height` is where the bit stands, as the program counts. */
  expand(
    words: readonly GcodeWord[],
    line: GcodeLine,
    { height = 0, isAbsolute: wasAbsolute }: CycleStart,
  ): readonly GcodeLine[] {
    const { commands, values } = line;
    const has = (isMeant: (value: number) => boolean) =>
      words.some(([letter, value]) => letter === 'G' && isMeant(value));
    if (has((value) => value === 98)) this.#returns = true;
    if (has((value) => value === 99)) this.#returns = false;
    if (commands.has('motion')) this.#isOn = false;
    if (has((value) => cycles.has(value))) {
      if (!this.#isOn) this.#start = height;
      this.#isOn = true;
    }
    if (!this.#isOn || !hasAxes(line) || commands.has('once')) return [line];
    const distance = commands.get('distance');
    const isAbsolute = distance === undefined ? wasAbsolute : distance === 'G90';
    const [above, depth] = [values.get('R'), values.get('Z')];
    // Relative holes begin so far above the bit, and are so deep from there.
    if (above !== undefined) this.#above = isAbsolute ? above : this.#start + above;
    if (depth !== undefined) this.#depth = isAbsolute ? depth : this.#above + depth;
    const across = new Map([...values].filter(([word]) => word !== 'Z' && word !== 'R'));
    const end = this.#returns ? Math.max(this.#start, this.#above) : this.#above;
    const hole: readonly GcodeLine[] = [
      { commands: new Map(commands).set('motion', 'G0'), values: across },
      moveTo('G0', this.#above),
      moveTo('G1', this.#depth),
      moveTo('G0', end),
    ];
    if (isAbsolute) return hole;
    const count = Math.min(MOST_HOLES, Math.max(1, values.get('L') ?? 1)); // L holes in a row
    const relative: GcodeLine = { commands: new Map([['distance', 'G91']]), values: new Map() };
    return Array.from({ length: count }, () => [...hole, relative]).flat();
  }
}

const MOST_HOLES = 1000;

interface CycleStart {
  readonly height: number | undefined;
  readonly isAbsolute: boolean;
}

const moveTo = (motion: string, height: number): GcodeLine => ({
  commands: new Map([
    ['motion', motion],
    ['distance', 'G90'],
  ]),
  values: new Map([['Z', height]]),
});
