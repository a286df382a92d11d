import {
  positionOf,
  workOffsets,
  type Position,
  type WorkOffset,
} from '@zorlen/runtime/machines/gcode';
import { rackTools, softMinimum } from '../device-values.ts';
import type { CarveraDiagnose, CarveraState, CarveraStatus } from '../link/lines.ts';
import { InterpretedProgram } from './interpreter.ts';

export interface Task {
  readonly label: string;
  /** Simulated milliseconds, as all times here. */
  duration: number;
  readonly source: TaskSource;
  /** The line of the program that it comes from, from 1. */
  line?: number;
  readonly to?: Position;
  /** The phase that the tool changer shows meanwhile. */
  atc?: number | undefined;
  readonly isHoming?: true;
  readonly isPause?: true;
  readonly start?: () => void;
  readonly finish?: () => void;
}

/** "file": a line of the program; "buffer": a line that came while one played; "direct": any other. */
export type TaskSource = 'file' | 'buffer' | 'direct';

interface RunningTask {
  readonly from: Position;
  elapsed: number;
}

interface Player {
  readonly lines: readonly string[];
  readonly startedAt: number;
  /** The index of the next line to feed. */
  next: number;
  /** The line that runs now. */
  line: number;
  /** Stretches how long the program's tasks take. */
  readonly scale: number;
  suspend: 'none' | 'wait' | 'pause';
  /** The moves that are queued already still run. */
  isAborting?: true;
  saved?: Position;
}

const queueDepth = 32;
const LAST_LINE = 1000; // milliseconds
const ROOM_TEMPERATURE = 26;
const home: Position = { x: 0, y: 0, z: 0 };

/** Runs tasks on a clock of its own, one after the other, as the mill's controller does. */
export class SimulatedController {
  position = home;
  tool = -1;
  atc: number | undefined;
  probeVolts: number | undefined;
  readonly spindle = { current: 0, target: 0, temperature: ROOM_TEMPERATURE };
  readonly switches = { light: false, vacuum: false, air: false };
  isCoverClosed = true;
  /** Where the probe touches the stock, in machine coordinates. */
  stockTop = -60;
  /** Hears where the probe has touched, or that it has touched nothing. */
  onProbed: (position: Position, hasTouched: boolean) => void = () => undefined;
  feedOverride = 100;
  halt: number | undefined;
  isSleeping = false;
  isHeld = false;
  isWaitingForTool = false;
  readonly offsets = new Map<WorkOffset, Position>(workOffsets.map((name) => [name, home]));
  activeOffset: WorkOffset = 'G54';
  /** How far G92 has moved all of them. */
  shift = home;
  readonly lengths = new Map<number, number>();
  referenceLength = 0;
  clock = 0;
  queue: Task[] = [];
  player: Player | undefined;
  /** How far the last program came. */
  lastPlayed: CarveraStatus['playing'];
  /** The spindle's place is taken by the laser. */
  isLaser = false;
  readonly buffer: string[] = [];

  #running: RunningTask | undefined;
  /** Its modes outlast programs. */
  readonly #program = new InterpretedProgram(this);

  get state(): CarveraState {
    if (this.isSleeping) return 'Sleep';
    if (this.player?.suspend === 'pause') return 'Pause';
    if (this.player?.suspend === 'wait' || this.player?.isAborting) return 'Wait';
    if (this.isWaitingForTool) return 'Tool';
    if (this.halt !== undefined) return 'Alarm';
    if (this.queue[0]?.isHoming) return 'Home';
    if (this.isHeld) return 'Hold';
    const isResting = this.queue.length === 0 && this.spindle.current === 0 && !this.player;
    return isResting ? 'Idle' : 'Run';
  }

  /** How much longer the tool is than the one that the work zero was set with. */
  lengthOffsetOf(tool: number): number {
    return tool < 0 ? 0 : (this.lengths.get(tool) ?? this.referenceLength) - this.referenceLength;
  }

  get status(): CarveraStatus {
    const { spindle, tool, position, playing } = this;
    const offset = this.offsets.get(this.activeOffset)!;
    const lengthOffset = this.lengthOffsetOf(tool);
    return {
      state: this.state,
      machine: position,
      work: positionOf(
        (axis) =>
          position[axis] - offset[axis] - this.shift[axis] - (axis === 'z' ? lengthOffset : 0),
      ),
      feed: { current: 0, requested: 0, override: this.feedOverride },
      spindle: { ...spindle, override: 100, vacuumFollows: false },
      tool: { active: tool, lengthOffset },
      ...(this.probeVolts !== undefined && { probeVolts: this.probeVolts }),
      ...(playing && { playing }),
      ...(this.atc !== undefined && { atc: this.atc }),
      ...(this.halt !== undefined && { halt: this.halt }),
      model: { model: 1, functions: 4, inches: false, absolute: true },
    };
  }

  get playing(): CarveraStatus['playing'] {
    const { player, clock } = this;
    if (!player) return undefined;
    return {
      line: player.line,
      percent: Math.floor((100 * player.line) / Math.max(1, player.lines.length)),
      elapsed: Math.floor((clock - player.startedAt) / 1000),
    };
  }

  get diagnose(): CarveraDiagnose {
    return {
      ...this.switches,
      coverClosed: this.isCoverClosed,
      probeTriggered: false,
      toolSetterTriggered: false,
      estopPressed: false,
      limits: [],
    };
  }

  /** Where the axes will be once everything that is queued has run. */
  get plannedPosition(): Position {
    return this.queue.findLast(({ to }) => to)?.to ?? this.position;
  }

  /** Stops everything; nothing of it goes on when the halt is cleared. */
  haltWith(code: number): void {
    this.halt = code;
    this.clear();
  }

  clear(): void {
    this.queue = [];
    this.#running = undefined;
    this.#forgetPlayer();
    this.buffer.length = 0;
    this.atc = undefined;
    this.isHeld = false;
    this.isWaitingForTool = false;
    this.#stopSpindle();
  }

  home(): void {
    this.halt = undefined;
    this.clear();
    this.queue.push({
      label: 'home',
      duration: 4000,
      source: 'direct',
      isHoming: true,
      to: home,
    });
  }

  play(text: string, scale: number): void {
    const lines = text.split(/\r?\n/);
    if (lines.at(-1)?.trim() === '') lines.pop();
    const { clock: startedAt } = this;
    this.player = {
      lines,
      startedAt,
      next: 0,
      line: 0,
      scale,
      suspend: 'none',
    };
  }

  /** Runs what is queued, and then stops the spindle. */
  cancel(): void {
    const { player } = this;
    if (!player) return;
    player.isAborting = true;
    player.suspend = 'none';
    this.buffer.length = 0;
  }

  /** A program that plays lets a line wait for its turn. */
  run(line: string): void {
    if (this.player) this.buffer.push(line);
    else this.queue.push(...this.#program.execute(line, 'direct'));
  }

  /** Gives nothing, and halts, when the way would leave the travel. */
  move(from: Position, to: Position, { feed, source }: MoveInput): Task[] {
    const isOutside = (['x', 'y', 'z'] as const).some(
      (axis) => to[axis] < softMinimum[axis] || to[axis] > 0,
    );
    if (isOutside) {
      this.haltWith(10);
      return [];
    }
    const way = Math.hypot(to.x - from.x, to.y - from.y, to.z - from.z);
    return [{ label: 'move', duration: (60_000 * way) / Math.max(1, feed), to, source }];
  }

  /** Goes on until the probe touches the stock, and halts when it doesn't. */
  probe(from: Position, to: Position, input: MoveInput): Task[] {
    const hasTouched = this.tool === 0 && from.z >= this.stockTop && to.z <= this.stockTop;
    const end = hasTouched ? { ...to, z: this.stockTop } : to;
    const finish = (): void => {
      this.onProbed(end, hasTouched);
      if (!hasTouched) this.haltWith(3);
    };
    return this.move(from, end, input).map((task) => ({ ...task, finish }));
  }

  changeTool(next: number, source: TaskSource): Task[] {
    if (next < -1 || next > rackTools) {
      this.haltWith(6);
      return [];
    }
    const task = (label: string, duration: number, rest: Partial<Task> = {}): Task => ({
      label,
      duration,
      source,
      ...rest,
    });
    const drop = task('drop', 2500, { atc: 1, finish: () => void (this.tool = -1) });
    const pick = task('pick', 2500, { atc: 2, finish: () => void (this.tool = next) });
    const calibrate = task('calibrate', 2000, { atc: 3, finish: () => this.measureTool() });
    const phases: Task[] = [drop, pick, calibrate];
    const decide = (): void => {
      if (next === 0 && !((this.probeVolts ?? 0) > 0)) {
        this.haltWith(12);
        return;
      }
      const isNew = next !== this.tool;
      const applies = (phase: Task) => isNew && (phase === drop ? this.tool >= 0 : next >= 0);
      const skipped = new Set(phases.filter((phase) => !applies(phase)));
      this.queue = this.queue.filter((one) => !skipped.has(one));
    };
    return [
      task('check', 0, { start: decide }),
      ...phases,
      task('done', 100, { finish: () => void (this.atc = undefined) }),
    ];
  }

  measureTool(): void {
    // The simulated tools get longer with their numbers.
    if (this.tool >= 0) this.lengths.set(this.tool, 20 + this.tool / 10);
  }

  /** Lets so many milliseconds pass. */
  step(span: number): void {
    this.clock += span;
    const { spindle } = this;
    const settled = ROOM_TEMPERATURE + spindle.current / 1000;
    spindle.temperature += (settled - spindle.temperature) / 100;
    if (this.#isStill) return;
    this.#feedPlayer();
    for (let budget = span; this.queue.length > 0 && !this.#isStill;) {
      const task = this.queue[0]!;
      if (!this.#running) {
        this.#running = { from: this.position, elapsed: 0 };
        task.start?.();
        if (this.halt !== undefined) return;
        if (task.atc !== undefined) this.atc = task.atc;
      }
      const running = this.#running;
      const taken = Math.min(budget, task.duration - running.elapsed);
      budget -= taken;
      running.elapsed += taken;
      const { to } = task;
      const share = task.duration === 0 ? 1 : running.elapsed / task.duration;
      if (to) {
        this.position = positionOf(
          (axis) => running.from[axis] + (to[axis] - running.from[axis]) * share,
        );
      }
      if (this.player && task.line !== undefined) this.player.line = task.line;
      if (running.elapsed < task.duration) break;
      this.queue.shift();
      this.#running = undefined;
      task.finish?.();
      if (this.halt !== undefined) return;
      this.#feedPlayer();
    }
    if (this.queue.length === 0) this.#endPlayer();
  }

  get #isStill(): boolean {
    return this.isSleeping || this.halt !== undefined || this.isHeld || this.isWaitingForTool;
  }

  #feedPlayer(): void {
    const { player, buffer } = this;
    if (!player || player.isAborting || player.suspend !== 'none' || this.#isStill) return;
    if (buffer.length > 0) {
      if (this.queue.length === 0) {
        this.queue.push(...this.#program.execute(buffer.shift()!, 'buffer'));
      }
      return;
    }
    // Where a move ends depends on the length of the tool, and after a pause nothing moves by itself.
    const isWaiting = () =>
      this.queue.some(
        ({ source, atc, isPause }) => source === 'buffer' || atc !== undefined || isPause,
      );
    while (this.player === player && this.queue.length < queueDepth && !isWaiting()) {
      const line = player.lines[player.next];
      if (line === undefined) return;
      player.next += 1;
      const tasks = this.#program.execute(line, 'file');
      if (this.player !== player) return; // the line halted the mill
      // Lines that move nothing are reached, too. The last one stays for a moment, so that somebody can see it.
      const isLast = player.next === player.lines.length;
      tasks.push({ label: 'line', duration: isLast ? LAST_LINE : 0, source: 'file' });
      for (const task of tasks) {
        task.duration *= player.scale;
        task.line = player.next;
      }
      this.queue.push(...tasks);
    }
  }

  #endPlayer(): void {
    const { player, buffer } = this;
    if (!player) return;
    if (player.suspend === 'wait') {
      player.suspend = 'pause';
      player.saved = this.position;
    }
    const isDone =
      (player.isAborting || player.next >= player.lines.length) &&
      buffer.length === 0 &&
      player.suspend === 'none' &&
      !this.isWaitingForTool;
    if (!isDone) return;
    this.#forgetPlayer();
    this.#stopSpindle();
  }

  #forgetPlayer(): void {
    this.lastPlayed = this.playing ?? this.lastPlayed;
    this.player = undefined;
  }

  #stopSpindle(): void {
    this.spindle.current = 0;
    this.spindle.target = 0;
  }
}

interface MoveInput {
  readonly feed: number;
  readonly source: TaskSource;
}
