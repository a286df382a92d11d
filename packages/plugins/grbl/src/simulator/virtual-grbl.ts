/*
 * Simulates a Grbl controller and the machine it moves. Received bytes are either realtime
 * commands, which act at once, or go to a buffer from which lines are taken when the state allows.
 * A line changes the modes and puts blocks into the planner, and step moves the machine along them
 * as simulated time passes. Each step ends by reading on, because finished motion makes room for
 * more lines. A line that can't be answered yet is kept as the pending one, and nothing further is
 * read until it is settled.
 */
import { every, Topic, type Unsubscribe } from '@zorlen/core';
import {
  arcPoints,
  faultOfLine,
  type GcodeLine,
  hasAxes,
  linearAxes,
  MILLIMETRES_PER_INCH,
  motionOf,
  movesAxes,
  origin,
  type Position,
  positionOf,
  readGcodeLine,
  type Travel,
  workOffsets,
} from '@zorlen/runtime/machines/gcode';
import { grblRealtime } from '../protocol/realtime.ts';
import { grblTravel, isHomingOn } from '../state/settings.ts';
import { longMillTravel, settingsOf } from './settings.ts';

/**
 * With a speed of 10 and a tick of 10, a step of 100 simulated milliseconds is made each 10 real
 * ones. A larger step changes how coarse the simulation is, not how fast the machine moves in its
 * own time.
 */
export interface VirtualGrblOptions {
  /** Simulated milliseconds in each real one. */
  readonly speed?: number;
  /** Real milliseconds between simulation steps. */
  readonly tick?: number;
  /** What reports tell at first: setting $10. */
  readonly statusMask?: number;
  /**
   * Sets $22, so the controller starts in Alarm and wants $H or $X first.
   */
  readonly homingSwitches?: boolean;
  /** Where the machine really is at power on, from its home. */
  readonly physical?: Partial<Position>;
  /** The true height of the stock's top, which may be cut lower in places. */
  readonly stockTop?: number | ((place: Position) => number);
  /**
   * In millimetres, added to the height of the stock: a top at -40 and a plate of 15 make a probe
   * stop at -25.
   */
  readonly plateThickness?: number;
}

/**
 * One straight move. The target is in machine coordinates and the feed in millimetres a minute,
 * whatever units the program uses; offsets and inches are worked in before a block is made.
 */
interface Block {
  readonly target: Position;
  readonly feed: number;
  /**
   * Decides which override applies, and whether the plate is under the bit.
   */
  readonly kind: 'jog' | 'probe' | 'rapid' | 'feed';
}

/** The line whose answer waits. */
type Pending =
  | { readonly kind: 'home'; remaining: number }
  | { readonly kind: 'dwell'; remaining: number; readonly resume: () => void }
  | { readonly kind: 'pause' | 'probe' }
  | { readonly kind: 'sync'; readonly resume: () => void };

/**
 * A full planner stops the reading of lines, so a sender that waits for each answer is slowed down
 * to the pace of the motion.
 */
const plannerBlocks = 15;
const rxBytes = 128;
const LONGEST_LINE = 79; // characters, not counting blanks and comments
const homingRate = 3000; // millimetres a minute
const rapidRate = 4000;
/**
 * Sums of many small steps miss their target by a hair; differences up to this count as none.
 */
const ROUNDING = 1e-9;

/**
 * A tiny negative value such as -0.0004 would otherwise be printed as -0.000.
 */
const format = (value: number) => (Math.abs(value) < 0.0005 ? 0 : value).toFixed(3);
const formatPosition = ({ x, y, z }: Position) => [x, y, z].map(format).join(',');

/**
 * A Grbl 1.1h controller with a LongMill, in simulated time. It is as strict as the real one: held, it
 * answers no line; a full buffer loses what is sent; after a failed probe it stays relative.
 */
export class VirtualGrbl {
  readonly settings: Map<number, number>;
  /**
   * Lines that were taken for processing, with those that got an error, but without empty and
   * overlong ones. A reset doesn't clear it.
   */
  readonly lines: string[] = [];
  state: 'Idle' | 'Run' | 'Hold' | 'Jog' | 'Home' | 'Alarm' = 'Idle';
  /**
   * 1 while the machine is still slowing down, 0 once it stands. It is also 1 for a jog that is
   * being cancelled, though the state then stays Jog until the next step.
   */
  holdPhase = 0;
  /**
   * Set by alarms that only a reset ends. Until then lines and status requests are dropped without
   * an answer.
   */
  isCritical = false;
  rx = '';
  planner: Block[] = [];
  /** The rest of an arc, which is longer than the planner. */
  arc: Block[] = [];
  /**
   * At most one line waits at a time, and no other is read while this is set.
   */
  pending: Pending | undefined;
  /**
   * Where the controller believes it is. Its real place is this plus the drift, and only homing
   * brings the two together.
   */
  machine: Position = origin;
  drift: Position;
  /** How much further the bit sticks out than the first one, in millimetres. */
  bitLength = 0;
  spindle: 'M3' | 'M4' | 'M5' = 'M5';
  spindleSpeed = 0;
  flood = false;
  overrides = { feed: 100, rapid: 100, spindle: 100 };
  active: string = 'G54';
  /**
   * Work offsets by name, and also the parked places under G28 and G30. A reset leaves them alone,
   * unlike G92 and the tool length.
   */
  readonly offsets = new Map<string, Position>();
  g92: Position = origin;
  toolLength = 0;
  isAbsolute = true;
  /**
   * Millimetres in one unit of the program: 1 after G21, MILLIMETRES_PER_INCH after G20.
   */
  scale = 1;
  motion = '0';
  feed = 0;
  plane = 'G17';
  feedMode = 'G94';
  lastProbe = { position: origin, isSuccess: false };
  /**
   * Status reports left before the offsets are told again. Setting it to 0 after a change brings
   * them into the next report.
   */
  wcoCounter = 0;
  overrideCounter = 0;

  readonly #speed: number;
  readonly #tick: number;
  readonly #stockTop: (place: Position) => number;
  readonly #plateThickness: number;
  /** Somebody puts the plate under the bit for a probe, and takes it away again. */
  #isPlateThere = false;
  readonly #said = new Topic<string>({ name: 'VirtualGrbl' });
  #stopTimer: (() => void) | undefined;

  constructor({
    speed = 1,
    tick = 10,
    statusMask = 1,
    homingSwitches = false,
    physical,
    stockTop = -40,
    plateThickness = 15,
  }: VirtualGrblOptions = {}) {
    this.#speed = speed;
    this.#tick = tick;
    this.#stockTop = typeof stockTop === 'number' ? () => stockTop : stockTop;
    this.#plateThickness = plateThickness;
    this.settings = settingsOf({ statusMask, homingSwitches });
    this.drift = { x: 400, y: 420, z: -30, ...physical };
  }

  get physical(): Position {
    return add(this.machine, this.drift);
  }

  /** How high the tip of the bit really is. */
  get tip(): number {
    return this.physical.z - this.bitLength;
  }

  powerOn(): void {
    this.state = isHomingOn(this.settings) ? 'Alarm' : 'Idle';
    this.#greet();
    // A second power on replaces the timer; with two of them time would pass twice as fast.
    this.#stopTimer?.();
    this.#stopTimer = every(this.#tick, () => this.step(this.#tick * this.#speed));
  }

  /**
   * Only time stops. State, position and listeners stay, and received bytes are still answered.
   */
  powerOff(): void {
    this.#stopTimer?.();
    this.#stopTimer = undefined;
  }

  onLine(listener: (line: string) => void): Unsubscribe {
    return this.#said.subscribe(listener);
  }

  /** A byte that finds the buffer full is lost, as on the real controller. */
  receive(bytes: Uint8Array): void {
    // The whole chunk goes into the buffer before a line is taken from it. Of 200 plain bytes sent
    // at once to an empty buffer, 128 stay and 72 are lost.
    for (const byte of bytes) {
      // The realtime check has to come first: such a byte acts even in the middle of a line or
      // with a full buffer, and takes no room there.
      if (!this.realtime(byte) && !this.isCritical && this.rx.length < rxBytes) {
        this.rx += String.fromCharCode(byte);
      }
    }
    this.#readLines();
  }

  /** The button on the controller's lid. */
  pressPlay(): void {
    this.realtime(grblRealtime.cycleStart);
  }

  /**
   * Returns true when the byte was a command and must not reach the line buffer.
   */
  realtime(byte: number): boolean {
    const { status, feedHold, cycleStart, reset, jogCancel, floodToggle } = grblRealtime;
    // Tested before the critical state, since reset is the one command that still works there.
    if (byte === reset) {
      this.reset();
      return true;
    }
    if (this.isCritical) {
      return byte >= 128 || byte === status || byte === feedHold || byte === cycleStart;
    }
    switch (byte) {
      case status:
        // While homing, a request is swallowed without a report.
        if (this.state !== 'Home') this.say(this.statusReport());
        return true;
      case feedHold:
        // A running program slows down first, a jog is given up, and an idle machine is held at
        // once. In the last case nothing moves, but lines stay unanswered until a cycle start.
        if (this.state === 'Run') {
          this.state = 'Hold';
          this.holdPhase = 1;
        } else if (this.state === 'Jog') {
          this.#cancelJog();
        } else if (this.state === 'Idle') {
          this.state = 'Hold';
          this.holdPhase = 0;
        }
        return true;
      case cycleStart:
        this.#resume();
        return true;
      case jogCancel:
        if (this.state === 'Jog') this.#cancelJog();
        return true;
      case floodToggle:
        this.flood = !this.flood;
        this.overrideCounter = 0;
        return true;
      default:
        return this.override(byte);
    }
  }

  override(byte: number): boolean {
    const step = overrideSteps.get(byte);
    if (step) {
      const { of, to, by = 0 } = step;
      const value = to ?? this.overrides[of] + by;
      // Values are kept between 10 and 200 percent: 195 and a step of 10 up gives 200.
      this.overrides = { ...this.overrides, [of]: Math.min(200, Math.max(10, value)) };
      this.overrideCounter = 0;
    }
    // Bytes from 128 on count as taken even when no step belongs to them, so they never end up in
    // a line.
    return byte >= 128;
  }

  reset(): void {
    // Read before anything is cleared, because the state and the hold phase tell whether position
    // is lost.
    const isMoving = this.#isMoving() || this.state === 'Home';
    if (isMoving) {
      this.say(this.state === 'Home' ? 'ALARM:6' : 'ALARM:3');
      // Only the drift changes. The reported position stays the same while the real one is now
      // 0.37 and -0.21 mm off, which homing puts right.
      this.drift = add(this.drift, { x: 0.37, y: -0.21, z: 0 });
    }
    // A reset doesn't unlock: an alarm outlasts it, and a reset in motion raises one.
    this.state = isMoving || this.state === 'Alarm' ? 'Alarm' : 'Idle';
    this.isCritical = false;
    // Lines not yet read are dropped without an answer, as is the one that was waiting.
    this.rx = '';
    this.#clearMotion();
    this.#switchOff();
    this.overrides = { feed: 100, rapid: 100, spindle: 100 };
    this.active = 'G54';
    this.g92 = origin;
    this.toolLength = 0;
    this.isAbsolute = true;
    this.scale = 1;
    this.motion = '0';
    this.feed = 0;
    this.plane = 'G17';
    this.feedMode = 'G94';
    this.holdPhase = 0;
    this.wcoCounter = 0;
    this.overrideCounter = 0;
    this.#greet();
  }

  statusReport(): string {
    const mask = this.settings.get(10) ?? 1;
    const { state, machine, overrides } = this;
    // The program's units don't matter here; $13 alone decides whether positions are told in
    // inches.
    const reported = this.settings.get(13) === 1 ? MILLIMETRES_PER_INCH : 1;
    const show = (position: Position) =>
      formatPosition(positionOf((axis) => position[axis] / reported));
    const isMoving = this.#isMoving();
    const [block] = this.planner;
    const fields = [
      state === 'Hold' ? `Hold:${this.holdPhase}` : state,
      mask & 1 ? `MPos:${show(machine)}` : `WPos:${show(subtract(machine, this.workOffset))}`,
    ];
    if (mask & 2) {
      fields.push(`Bf:${plannerBlocks - this.planner.length},${rxBytes - this.rx.length}`);
    }
    const rate = isMoving && block ? Math.round(this.#rate(block)) : 0;
    fields.push(`FS:${rate},${this.spindle === 'M5' ? 0 : this.spindleSpeed}`);
    const pins = this.#pins();
    if (pins) fields.push(`Pn:${pins}`);
    // Offsets and overrides never share a report. At rest the offsets come, then ten reports go
    // without them, and the overrides take the first of those whose own counter is at 0.
    if (this.wcoCounter <= 0) {
      fields.push(`WCO:${show(this.workOffset)}`);
      this.wcoCounter = isMoving ? 30 : 10;
    } else {
      this.wcoCounter -= 1;
      if (this.overrideCounter <= 0) {
        fields.push(`Ov:${overrides.feed},${overrides.rapid},${overrides.spindle}`);
        const accessories = (this.spindle === 'M5' ? '' : 'S') + (this.flood ? 'F' : '');
        if (accessories) fields.push(`A:${accessories}`);
        this.overrideCounter = isMoving ? 20 : 10;
      } else {
        this.overrideCounter -= 1;
      }
    }
    return `<${fields.join('|')}>`;
  }

  /** Moves along the first block for so long, and tells whether it is finished. */
  advance(block: Block, milliseconds: number): boolean {
    const way = subtract(block.target, this.machine);
    const left = lengthOf(way);
    // A rate of 3000 mm a minute gives 0.5 mm in 10 ms.
    const distance = (this.#rate(block) / 60_000) * milliseconds;
    // Also ends a block of no length, so the division below never has a zero under it.
    if (distance >= left - ROUNDING) {
      this.machine = block.target;
      return true;
    }
    this.machine = positionOf((axis) => this.machine[axis] + (way[axis] * distance) / left);
    return false;
  }

  /**
   * The order matters: a finished dwell may plan the motion of its own line, motion may empty the
   * planner, and only then can the state turn Idle and a line that waited for the planner go on.
   * Reading comes last, when room and state are settled.
   */
  step(milliseconds: number): void {
    if (this.state === 'Home') {
      this.#stepHoming(milliseconds);
      return;
    }
    const { pending } = this;
    // A dwell doesn't run down while the machine is held.
    if (pending?.kind === 'dwell' && this.state !== 'Hold') {
      pending.remaining -= milliseconds;
      if (pending.remaining <= 0) {
        // Cleared before the line goes on, because its continuation may set a new pending line
        // that must not be wiped out.
        this.pending = undefined;
        pending.resume();
      }
    }
    // Slowing down takes one step at half its time, so the bit still goes a little further before
    // it stands.
    if (this.#isMoving() && !this.#move(this.holdPhase === 1 ? milliseconds / 2 : milliseconds)) {
      return;
    }
    if (this.holdPhase === 1) this.#settleHold();
    // An empty planner isn't the end of a run while a dwell counts or the rest of an arc is still
    // to be planned.
    const isWaiting = this.pending?.kind === 'dwell' || this.arc.length > 0;
    if (this.#isRunning() && this.planner.length === 0 && !isWaiting) this.state = 'Idle';
    if (this.pending?.kind === 'sync' && this.planner.length === 0 && this.state !== 'Hold') {
      const { resume } = this.pending;
      this.pending = undefined;
      resume();
    }
    this.#readLines();
  }

  /** Takes one line without blanks and gives its reply, or nothing when the answer comes later. */
  process(line: string): string | undefined {
    // A line of only blanks or comments still gets its answer, since a sender counts them.
    if (line === '') return 'ok';
    if (line.length > LONGEST_LINE) return 'error:11';
    this.lines.push(line);
    if (line.startsWith('$')) return this.system(line);
    // Motion lines are refused here, but $ commands have already been handled above, so unlocking
    // and further jogs remain possible.
    if (this.state === 'Alarm' || this.state === 'Jog') return 'error:9';
    return this.#interpret(line);
  }

  system(line: string): string | undefined {
    if (line.startsWith('$J=')) return this.jog(line.slice(3));
    const isResting = this.state === 'Idle' || this.state === 'Alarm';
    const setting = /^\$(\d+)=(-?[\d.]+)$/.exec(line);
    // A number in the right form is stored as it is, whether or not the setting is in the table.
    if (setting) {
      if (!isResting) return 'error:8';
      this.settings.set(Number(setting[1]), Number(setting[2]));
      return 'ok';
    }
    switch (line) {
      case '$$':
        if (this.state === 'Run' || this.state === 'Hold') return 'error:8';
        for (const [id, value] of this.settings) this.say(`$${id}=${value}`);
        return 'ok';
      case '$#':
        if (!isResting) return 'error:8';
        this.#tellOffsets();
        return 'ok';
      case '$G':
        this.say(`[GC:${this.#modes()}]`);
        return 'ok';
      case '$I':
        if (!isResting) return 'error:8';
        this.say('[VER:1.1h.20190830:LongMill]');
        this.say(`[OPT:V,${plannerBlocks},${rxBytes}]`);
        return 'ok';
      case '$X':
        if (this.state === 'Alarm') {
          this.state = 'Idle';
          this.say('[MSG:Caution: Unlocked]');
        }
        return 'ok';
      case '$H': {
        if (!isHomingOn(this.settings)) return 'error:5';
        if (!isResting) return 'error:8';
        this.state = 'Home';
        // The way is taken from the real place, not the believed one: 580.8 mm at 3000 mm a minute
        // is 11.6 seconds, and half a second is added.
        const remaining = (lengthOf(this.physical) / homingRate) * 60_000 + 500;
        this.pending = { kind: 'home', remaining };
        return undefined;
      }
      default:
        return 'error:3';
    }
  }

  /**
   * Reads the modes named in the line for this jog only; the program's own units and distance mode
   * stay as they were.
   */
  jog(body: string): string {
    if (this.state !== 'Idle' && this.state !== 'Jog') {
      return this.state === 'Alarm' ? 'error:9' : 'error:8';
    }
    const words = [...body.matchAll(/([A-Z])([+-]?[\d.]+)/g)].map(
      ([, letter, value]) => [letter!, Number(value)] as const,
    );
    const has = (code: number) => words.some(([letter, value]) => letter === 'G' && value === code);
    const values = new Map(words.filter(([letter]) => letter !== 'G'));
    const feed = values.get('F') ?? 0;
    if (feed <= 0) return 'error:16';
    const scale = has(20) ? MILLIMETRES_PER_INCH : has(21) ? 1 : this.scale;
    const isRelative = has(91) || (!has(90) && !this.isAbsolute);
    const offset = has(53) ? origin : this.workOffset;
    // Jogs are chained from the end of what is planned. Two relative ones of 10 mm sent in a row
    // from 0 aim at 10 and 20, even if the first has hardly begun.
    const start = this.#end();
    const target = positionOf((axis) => {
      const value = values.get(axis.toUpperCase());
      if (value === undefined) return start[axis];
      return isRelative ? start[axis] + value * scale : value * scale + offset[axis];
    });
    // Refused before anything is planned, with an error and no alarm, unlike a program's move
    // beyond the travel.
    if (this.#leavesTravel(target)) return 'error:15';
    this.planner.push({ target, feed: feed * scale, kind: 'jog' });
    this.state = 'Jog';
    return 'ok';
  }

  /** What stands between machine and work coordinates. */
  get workOffset(): Position {
    // A work position is the machine position less this sum. The tool length counts on z only.
    const offset = add(this.offsets.get(this.active) ?? origin, this.g92);
    return { ...offset, z: offset.z + this.toolLength };
  }

  /** Answers the line that waits. */
  answer(): void {
    this.pending = undefined;
    this.say('ok');
  }

  say(line: string): void {
    this.#said.emit(line);
  }

  #isHeld(): boolean {
    return this.state === 'Hold';
  }

  #greet(): void {
    this.say("Grbl 1.1h ['$' for help]");
    if (this.state === 'Alarm') this.say("[MSG:'$H'|'$X' to unlock]");
  }

  /**
   * Runs after each receipt, each step and each finished block, and takes lines until something
   * stops it: a pending line, a hold, the rest of an arc, a full planner or no complete line. It
   * is the only place where lines leave the buffer.
   */
  #readLines(): void {
    for (;;) {
      while (this.arc.length > 0 && this.planner.length < plannerBlocks && !this.#isHeld()) {
        this.planner.push(this.arc.shift()!);
        // An arc is answered when its last piece is in the planner, not when it has been cut.
        if (this.arc.length === 0) this.say('ok');
      }
      const isTaking =
        !this.pending &&
        !this.isCritical &&
        !this.#isHeld() &&
        this.arc.length === 0 &&
        this.planner.length < plannerBlocks;
      const end = isTaking ? this.rx.indexOf('\n') : -1;
      if (end < 0) return;
      // Comments go before blanks and letter case are dealt with. A bracket that isn't closed
      // takes the rest of the line with it.
      const line = this.rx
        .slice(0, end)
        .replaceAll(/\([^)]*\)?|;.*/g, '')
        .replaceAll(/\s/g, '')
        .toUpperCase();
      this.rx = this.rx.slice(end + 1);
      const reply = this.process(line);
      if (reply !== undefined) this.say(reply);
    }
  }

  #interpret(text: string): string | undefined {
    const line = readGcodeLine(text);
    if ('error' in line) return `error:${line.error}`;
    // Checked before a single mode is changed, so a refused line has no effect at all.
    const error = this.#faultOf(line);
    if (error !== undefined) return `error:${error}`;
    const { commands } = line;
    // These change what holds for the machine as a whole or depend on where it stands, so they
    // wait until the planned motion is done. Plain moves don't wait and queue up.
    const waitsForMotion =
      ['spindle', 'coolant', 'system', 'stop', 'tool length'].some((group) =>
        commands.has(group as 'stop'),
      ) ||
      ['G4', 'G10', 'G28.1', 'G30.1', 'G92', 'G92.1'].includes(commands.get('once') ?? '') ||
      motionOf(line, this).startsWith('38');
    if (!waitsForMotion || this.planner.length === 0) return this.#execute(line);
    this.pending = {
      kind: 'sync',
      resume: () => {
        const reply = this.#execute(line);
        if (reply !== undefined) this.say(reply);
      },
    };
    return undefined;
  }

  /**
   * An arc also has its geometry worked out here, so that an impossible one is refused before the
   * line takes effect.
   */
  #faultOf(line: GcodeLine): number | undefined {
    const fault = faultOfLine(line, this);
    const isArc = movesAxes(line) && ['2', '3'].includes(motionOf(line, this));
    if (fault !== undefined || !isArc) return fault;
    const arc = this.#arcOf(line);
    return 'error' in arc ? arc.error : undefined;
  }

  /**
   * Applies the words in a fixed order, not as they are written: units come before the feed, tool
   * length and distances that are scaled by them, and offsets and distance mode before the motion
   * that uses them.
   */
  #execute(line: GcodeLine): string | undefined {
    const { commands, values } = line;
    const feedMode = commands.get('feed mode') ?? this.feedMode;
    // A feed means something else in the other mode, so the old number must not be carried over.
    if (feedMode !== this.feedMode) this.feed = 0;
    this.feedMode = feedMode;
    const units = commands.get('units');
    if (units) this.scale = units === 'G20' ? MILLIMETRES_PER_INCH : 1;
    const feed = values.get('F');
    // In G93 the number says how many times a minute the move could be done, so units don't apply
    // to it.
    if (feed !== undefined) this.feed = feedMode === 'G93' ? feed : feed * this.scale;
    this.spindleSpeed = values.get('S') ?? this.spindleSpeed;
    const spindle = commands.get('spindle');
    if (spindle) {
      this.spindle = spindle as 'M3';
      this.overrideCounter = 0;
    }
    const coolant = commands.get('coolant');
    if (coolant) {
      this.flood = coolant === 'M8';
      this.overrideCounter = 0;
    }
    this.plane = commands.get('plane') ?? this.plane;
    if (commands.has('tool length')) {
      const length = (values.get('Z') ?? 0) * this.scale;
      this.toolLength = commands.get('tool length') === 'G49' ? 0 : length;
      this.wcoCounter = 0;
    }
    const system = commands.get('system');
    if (system) {
      this.active = system;
      this.wcoCounter = 0;
    }
    const distance = commands.get('distance');
    if (distance) this.isAbsolute = distance === 'G90';

    const once = commands.get('once');
    // The rest of the line, motion included, happens after the dwell. P is in seconds, so 0.5
    // becomes 500 ms; a dwell of 0 goes straight on.
    if (once === 'G4' && values.get('P')! > 0) {
      const resume = () => {
        const reply = this.#finish(line);
        if (reply !== undefined) this.say(reply);
      };
      this.pending = { kind: 'dwell', remaining: values.get('P')! * 1000, resume };
      return undefined;
    }
    // G53 changes nothing by itself; it only affects how the target is worked out.
    if (once !== undefined && once !== 'G4' && once !== 'G53') this.#applyOnce(once, line);
    return this.#finish(line);
  }

  /** What a line does last: its motion, and the program's end. */
  #finish(line: GcodeLine): string | undefined {
    const stop = line.commands.get('stop');
    const reply = this.#startMotion(line);
    // M1 doesn't stop anything here, and the line is answered like one without it.
    if (stop === undefined || stop === 'M1') return reply;
    // Motion that is still planned is finished first, as a stop belongs after it.
    if (this.planner.length > 0) {
      this.pending = { kind: 'sync', resume: () => this.#stopProgram(stop) };
    } else {
      this.#stopProgram(stop);
    }
    return undefined;
  }

  #applyOnce(once: string, line: GcodeLine): void {
    const { scale, machine } = this;
    const { values } = line;
    const valueOf = (axis: string) => {
      const value = values.get(axis.toUpperCase());
      return value === undefined ? undefined : value * scale;
    };
    this.wcoCounter = 0;
    switch (once) {
      case 'G10': {
        const name = workOffsets[values.get('P')! - 1] ?? this.active; // 0 is the active one
        const before = this.offsets.get(name) ?? origin;
        const isHere = values.get('L') === 20;
        const offset = positionOf((axis) => {
          const value = valueOf(axis);
          if (value === undefined) return before[axis];
          const toolLength = axis === 'z' ? this.toolLength : 0;
          // With L20 the value is what the present place shall read. At machine 50, with no G92 or
          // tool length, X10 stores 40, because 50 - 40 = 10. With L2 the value is the offset
          // itself.
          return isHere ? machine[axis] - this.g92[axis] - toolLength - value : value;
        });
        this.offsets.set(name, offset);
        return;
      }
      case 'G92': {
        // What remains is the active system with the tool length. At machine 50 with 40 of these,
        // X0 makes G92 10, and the place reads 50 - 40 - 10 = 0.
        const system = subtract(this.workOffset, this.g92);
        this.g92 = positionOf((axis) => {
          const value = valueOf(axis);
          return value === undefined ? this.g92[axis] : machine[axis] - system[axis] - value;
        });
        return;
      }
      case 'G92.1':
        this.g92 = origin;
        return;
      case 'G28.1':
      case 'G30.1':
        // G28.1 is stored under G28, the name by which the move back looks it up.
        this.offsets.set(once.slice(0, 3), machine);
        return;
      default: {
        const parked = this.offsets.get(once) ?? origin;
        if (!hasAxes(line)) {
          this.#plan({ target: parked, feed: rapidRate, kind: 'rapid' });
          return;
        }
        // Only the axes that are named go there, by way of the place that is named.
        const between = this.#targetOf(line);
        this.#plan({ target: between, feed: rapidRate, kind: 'rapid' });
        const target = positionOf((axis) =>
          values.has(axis.toUpperCase()) ? parked[axis] : between[axis],
        );
        this.#plan({ target, feed: rapidRate, kind: 'rapid' });
      }
    }
  }

  #startMotion(line: GcodeLine): string | undefined {
    const motion = motionOf(line, this);
    // Stored even when no axis is named, so a G1 alone counts for the lines after it.
    this.motion = motion;
    if (!movesAxes(line)) return 'ok';
    if (motion === '2' || motion === '3') {
      const arc = this.#arcOf(line);
      const points = 'points' in arc ? arc.points : [];
      // All points are checked before the first is planned, so an arc that bulges out of the
      // travel isn't begun, even if its end lies inside.
      if (points.some((point) => this.#leavesTravel(point))) return this.#refuseTravel();
      this.arc = points.map((target) => ({ target, feed: this.feed, kind: 'feed' }));
      this.state = 'Run';
      return undefined; // answered when the planner has all of it
    }
    const target = this.#targetOf(line);
    if (this.#leavesTravel(target)) return this.#refuseTravel();
    if (motion.startsWith('38')) return this.#startProbing(target);
    // With G93 the way decides the speed: 50 mm at F2 are 100 mm a minute, which takes half a
    // minute.
    const isInverse = this.feedMode === 'G93';
    const way = lengthOf(subtract(target, this.#end()));
    this.#plan(
      motion === '0'
        ? { target, feed: rapidRate, kind: 'rapid' }
        : { target, feed: isInverse ? way * this.feed : this.feed, kind: 'feed' },
    );
    return 'ok';
  }

  #startProbing(target: Position): string | undefined {
    // A probe that already touches the plate can't measure anything. It raises an alarm, and the
    // line still gets its ok.
    if (this.#isTouching()) {
      this.#alarm(4);
      return 'ok';
    }
    this.#plan({ target, feed: this.feed, kind: 'probe' });
    this.pending = { kind: 'probe' };
    return undefined;
  }

  #targetOf({ commands, values }: GcodeLine): Position {
    const start = this.#end();
    // G53 means machine coordinates for this line alone, and absolute ones even in G91. Otherwise,
    // with an offset of 40, X10 aims at 50 when absolute and at 10 beyond the last target when
    // relative.
    const offset = commands.get('once') === 'G53' ? origin : this.workOffset;
    const isAbsolute = this.isAbsolute || commands.get('once') === 'G53';
    return positionOf((axis) => {
      const value = values.get(axis.toUpperCase());
      if (value === undefined) return start[axis];
      return value * this.scale + (isAbsolute ? offset[axis] : start[axis]);
    });
  }

  /**
   * Plane, units and distance mode come from the line first, because this also runs as a check
   * before they have been stored.
   */
  #arcOf(line: GcodeLine): ReturnType<typeof arcPoints> {
    const { commands, values } = line;
    const plane = commands.get('plane') ?? this.plane;
    const units = commands.get('units');
    const scale = units ? (units === 'G20' ? MILLIMETRES_PER_INCH : 1) : this.scale;
    const distance = commands.get('distance');
    const isAbsolute = distance ? distance === 'G90' : this.isAbsolute;
    const start = this.#end();
    const target = positionOf((axis) => {
      const value = values.get(axis.toUpperCase());
      if (value === undefined) return start[axis];
      return value * scale + (isAbsolute ? this.workOffset[axis] : start[axis]);
    });
    return arcPoints({
      start,
      end: target,
      plane,
      isClockwise: motionOf(line, this) === '2',
      values: new Map([...values].map(([letter, value]) => [letter, value * scale])),
    });
  }

  #plan(block: Block): void {
    this.planner.push(block);
    this.state = 'Run';
  }

  /**
   * Returning nothing leaves the refused line without an ok; the alarm is all that a sender hears.
   */
  #refuseTravel(): undefined {
    this.#alarm(2, true);
    return undefined;
  }

  #stopProgram(stop: string): void {
    if (stop === 'M0') {
      // Held with the phase at 0, so Play works at once and also answers the M0 line.
      this.state = 'Hold';
      this.holdPhase = 0;
      this.pending = { kind: 'pause' };
      return;
    }
    // The end of a program resets the modes, but not units, G92 or the spindle's override.
    this.motion = '1';
    this.plane = 'G17';
    this.isAbsolute = true;
    this.feedMode = 'G94';
    this.active = 'G54';
    this.overrides = { ...this.overrides, feed: 100, rapid: 100 };
    this.#switchOff();
    this.wcoCounter = 0;
    this.overrideCounter = 0;
    this.say('[MSG:Pgm End]');
    this.say('ok');
  }

  #resume(): void {
    // Play is ignored while the machine is still slowing down; it has to stand first.
    if (this.state !== 'Hold' || this.holdPhase !== 0) return;
    const goesOn = this.planner.length > 0 || this.pending?.kind === 'dwell';
    this.state = goesOn ? 'Run' : 'Idle';
    if (this.pending?.kind === 'pause') this.answer();
  }

  #stepHoming(milliseconds: number): void {
    if (this.pending?.kind !== 'home') return;
    this.pending.remaining -= milliseconds;
    if (this.pending.remaining > 0) return;
    // Position and drift both become zero, so what is reported is true again, whatever was lost
    // before.
    this.machine = origin;
    this.drift = origin;
    this.state = 'Idle';
    this.answer();
  }

  /** Moves on, over as many blocks as the time is good for. Gives false when an event ended the step. */
  #move(milliseconds: number): boolean {
    let left = milliseconds;
    while (left > 0) {
      const [block] = this.planner;
      if (!block) return true;
      const before = this.machine;
      const isFinished = this.advance(block, left);
      // The plate stays after a probe until another kind of move begins, so the pin is still
      // reported while the bit rests on it.
      this.#isPlateThere = block.kind === 'probe';
      // Looked at before the end of the block, because one step may reach beyond the plate.
      if (block.kind === 'probe' && this.#meetsPlate(before)) {
        this.planner.shift();
        this.state = 'Idle';
        this.#tellProbe(true);
        this.answer();
        return false;
      }
      if (this.settings.get(21) === 1 && this.#limits() !== '') {
        this.#alarm(1, true);
        return false;
      }
      if (!isFinished) return true;
      this.planner.shift();
      // A probe that gets to its target has missed. The alarm clears the pending line without an
      // answer, so its ok is said here, and the lines behind it are then read and refused.
      if (block.kind === 'probe') {
        this.#tellProbe(false);
        this.#alarm(5);
        this.say('ok');
        this.#readLines();
        return false;
      }
      const distance = lengthOf(subtract(block.target, before));
      // Only the time this block needed is used up: 0.5 mm at 3000 mm a minute takes 10 ms off,
      // and the rest goes to the next block.
      left -= (distance / this.#rate(block)) * 60_000;
      // Refills the planner within the step, so that a row of short blocks goes on without a gap.
      this.#readLines();
    }
    return true;
  }

  #tellProbe(isSuccess: boolean): void {
    this.lastProbe = { position: this.machine, isSuccess };
    this.say(`[PRB:${formatPosition(this.machine)}:${isSuccess ? 1 : 0}]`);
  }

  #tellOffsets(): void {
    for (const name of [...workOffsets, 'G28', 'G30']) {
      this.say(`[${name}:${formatPosition(this.offsets.get(name) ?? origin)}]`);
    }
    this.say(`[G92:${formatPosition(this.g92)}]`);
    this.say(`[TLO:${format(this.toolLength)}]`);
    const { position, isSuccess } = this.lastProbe;
    this.say(`[PRB:${formatPosition(position)}:${isSuccess ? 1 : 0}]`);
  }

  #modes(): string {
    const { motion, active, plane, scale, isAbsolute, feedMode, spindle, flood } = this;
    // The feed is told in report units, whatever units the program uses.
    const feed = this.settings.get(13) === 1 ? this.feed / MILLIMETRES_PER_INCH : this.feed;
    return [
      `G${motion}`,
      active,
      plane,
      scale === 1 ? 'G21' : 'G20',
      isAbsolute ? 'G90' : 'G91',
      feedMode,
      spindle,
      flood ? 'M8' : 'M9',
      'T0',
      `F${Number(feed.toFixed(3))}`,
      `S${this.spindleSpeed}`,
    ].join(' ');
  }

  #alarm(code: number, isCritical = false): void {
    this.say(`ALARM:${code}`);
    if (isCritical) this.say('[MSG:Reset to continue]');
    this.state = 'Alarm';
    this.isCritical = isCritical;
    // A waiting line is forgotten without an ok; a caller that owes one has to say it.
    this.#clearMotion();
  }

  #clearMotion(): void {
    this.planner = [];
    this.arc = [];
    this.pending = undefined;
  }

  #switchOff(): void {
    this.spindle = 'M5';
    this.flood = false;
  }

  #cancelJog(): void {
    this.holdPhase = 1; // it slows down until the next step
  }

  #settleHold(): void {
    this.holdPhase = 0;
    // A hold keeps its blocks to go on with, while a cancelled jog throws them away.
    if (this.state === 'Jog') {
      this.planner = [];
      this.state = 'Idle';
    }
  }

  #isRunning(): boolean {
    return this.state === 'Run' || this.state === 'Jog';
  }

  #isMoving(): boolean {
    return this.#isRunning() || (this.state === 'Hold' && this.holdPhase === 1);
  }

  #end(): Position {
    // New lines start from the end of all planned motion, not from where the machine is now. The
    // rest of an arc comes after the planner's blocks, so it is asked first.
    return (this.arc.at(-1) ?? this.planner.at(-1))?.target ?? this.machine;
  }

  #rate({ kind, feed }: Block): number {
    const { overrides } = this;
    if (kind === 'rapid') return (rapidRate * overrides.rapid) / 100;
    // A feed of 3000 at 150 percent would be 4500 and is cut to 4000. Jogs and probes, in the last
    // line, take no override.
    if (kind === 'feed') return Math.min(rapidRate, (feed * overrides.feed) / 100);
    return Math.min(rapidRate, feed);
  }

  #leavesTravel(target: Position): boolean {
    // Soft limits count only with $20 on, and follow the travel in the settings, which can differ
    // from what the machine really has.
    const travel = this.settings.get(20) === 1 ? grblTravel(this.settings) : undefined;
    return travel !== undefined && beyond(target, travel).length > 0;
  }

  #limits(): string {
    // Switches see the real place, so drift can press one although the reported position looks
    // fine.
    return beyond(this.physical, longMillTravel).join('').toUpperCase();
  }

  #pins(): string {
    return this.#limits() + (this.#isTouching() ? 'P' : '');
  }

  /** Where a plate under the bit ends. */
  get #plateTop(): number {
    return this.#stockTop(this.physical) + this.#plateThickness;
  }

  #isTouching(): boolean {
    return this.#isPlateThere && Math.abs(this.tip - this.#plateTop) < 1e-6;
  }

  /** Stops a probing bit on the plate, however far the step would have gone. */
  #meetsPlate(before: Position): boolean {
    const to = this.tip;
    // The height of the tip before this move, found by undoing its change in z.
    const from = to + before.z - this.machine.z;
    if (from < this.#plateTop || to > this.#plateTop) return false;
    // The part of the way that was gone before contact: from -24.9 to -25.1 with the plate at -25
    // it is a half, and all axes are set back to that point.
    const share = from === to ? 0 : (from - this.#plateTop) / (from - to);
    const reached = this.machine;
    this.machine = positionOf((axis) => before[axis] + (reached[axis] - before[axis]) * share);
    return true;
  }
}

/**
 * Either a fixed percentage or a change from the present one; a fixed value wins if both are
 * given.
 */
interface OverrideStep {
  readonly of: 'feed' | 'rapid' | 'spindle';
  readonly to?: number;
  readonly by?: number;
}

const overrideSteps: ReadonlyMap<number, OverrideStep> = new Map<number, OverrideStep>([
  [grblRealtime.feedReset, { of: 'feed', to: 100 }],
  [grblRealtime.feedUp10, { of: 'feed', by: 10 }],
  [grblRealtime.feedDown10, { of: 'feed', by: -10 }],
  [grblRealtime.feedUp1, { of: 'feed', by: 1 }],
  [grblRealtime.feedDown1, { of: 'feed', by: -1 }],
  [grblRealtime.rapid100, { of: 'rapid', to: 100 }],
  [grblRealtime.rapid50, { of: 'rapid', to: 50 }],
  [grblRealtime.rapid25, { of: 'rapid', to: 25 }],
  [grblRealtime.spindleReset, { of: 'spindle', to: 100 }],
  [grblRealtime.spindleUp10, { of: 'spindle', by: 10 }],
  [grblRealtime.spindleDown10, { of: 'spindle', by: -10 }],
  [grblRealtime.spindleUp1, { of: 'spindle', by: 1 }],
  [grblRealtime.spindleDown1, { of: 'spindle', by: -1 }],
]);

const add = (a: Position, b: Position) => positionOf((axis) => a[axis] + b[axis]);
const subtract = (a: Position, b: Position) => positionOf((axis) => a[axis] - b[axis]);
const lengthOf = ({ x, y, z }: Position) => Math.hypot(x, y, z);

/**
 * Gives the axes that are out of range. A place exactly on the end is still inside, which matters
 * because home is itself the end of all three axes.
 */
const beyond = (position: Position, travel: Travel) =>
  linearAxes.filter(
    (axis) =>
      position[axis] < travel[axis].min - ROUNDING || position[axis] > travel[axis].max + ROUNDING,
  );
