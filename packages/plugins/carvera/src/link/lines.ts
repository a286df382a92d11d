// The lines in which the mill tells how it is. A line that doesn't read gives nothing.

import {
  linearAxes,
  MILLIMETRES_PER_INCH,
  type LinearAxis,
  type Position,
} from '@zorlen/runtime/machines/gcode';

const carveraStates = [
  'Idle',
  'Run',
  'Hold',
  'Home',
  'Alarm',
  'Tool',
  'Wait',
  'Pause',
  'Sleep',
] as const;
export type CarveraState = (typeof carveraStates)[number];

/** Lengths are in millimetres, whatever the mill reports in. */
export interface CarveraStatus {
  readonly state: CarveraState;
  readonly machine: Position;
  readonly work: Position;
  /** Millimetres a minute; the override is a percentage. */
  readonly feed: {
    readonly current: number;
    readonly requested: number;
    readonly override: number;
  };
  readonly spindle?: {
    /** Turns a minute. */
    readonly current: number;
    readonly target: number;
    readonly override: number;
    /** The vacuum runs with the spindle. */
    readonly vacuumFollows: boolean;
    /** Degrees Celsius. */
    readonly temperature: number;
  };
  /** -1 is no tool, 0 the probe. */
  readonly tool: {
    readonly active: number;
    readonly lengthOffset: number;
    readonly target?: number;
  };
  /** The probe works only above 0 volts. */
  readonly probeVolts?: number;
  /** The program that the mill plays: the line that it has reached, a percentage, and seconds. */
  readonly playing?: { readonly line: number; readonly percent: number; readonly elapsed: number };
  /** What the tool changer does: 1 drops the tool, 2 picks up the next, 3 measures it. */
  readonly atc?: number;
  readonly levelling?: number;
  /** The code of the halt that the mill is in. */
  readonly halt?: number;
  readonly model: {
    /** 1 is the C1, 2 the Air. */
    readonly model: number;
    readonly functions: number;
    readonly inches: boolean;
    readonly absolute: boolean;
  };
}

export interface CarveraDiagnose {
  readonly light: boolean;
  readonly vacuum: boolean;
  readonly air: boolean;
  readonly coverClosed: boolean;
  readonly probeTriggered: boolean;
  readonly toolSetterTriggered: boolean;
  readonly estopPressed: boolean;
  /** The axes whose limit switch is pressed. */
  readonly limits: readonly LinearAxis[];
}

export function parseCarveraStatus(line: string): CarveraStatus | undefined {
  const inside = /^<([^>]*)>$/.exec(line.trim())?.[1];
  if (inside === undefined) return undefined;
  const [first = '', ...rest] = inside.split('|');
  const state = carveraStates.find((word) => word === first.split(':', 1)[0]);
  const fields = fieldsOf(rest);
  const [model = 0, functions = 0, inches, absolute] = fields('C');
  const scale = inches === 1 ? MILLIMETRES_PER_INCH : 1;
  const machine = positionIn(fields('MPos'), scale);
  const work = positionIn(fields('WPos'), scale);
  if (!state || !machine || !work) return undefined;

  const [current = 0, requested = 0, override = 100] = fields('F');
  const [active = -1, lengthOffset = 0, target] = fields('T');
  const [probeVolts] = fields('W');
  const [line_, percent, elapsed, plays] = fields('P');
  const [atc] = fields('A');
  const [levelling] = fields('O');
  const [halt] = fields('H');
  const spindle = spindleIn(fields('S'));
  // Newer firmware goes on telling how far the last program came, with a 0 behind it. That is also 0 while one is paused,
  // or was cancelled and still moves.
  const isOver = plays === 0 && state !== 'Pause' && state !== 'Wait';
  const isTold = line_ !== undefined && percent !== undefined && elapsed !== undefined;
  return {
    state,
    machine,
    work,
    feed: { current: current * scale, requested: requested * scale, override },
    ...(spindle && { spindle }),
    tool: {
      active,
      lengthOffset: lengthOffset * scale,
      ...(target !== undefined && { target }),
    },
    ...(probeVolts !== undefined && { probeVolts }),
    ...(isTold && !isOver && { playing: { line: line_, percent, elapsed } }),
    ...(atc && { atc }),
    ...(levelling !== undefined && { levelling: levelling * scale }),
    ...(halt && { halt }),
    model: { model, functions, inches: inches === 1, absolute: absolute !== 0 },
  };
}

function spindleIn(numbers: readonly number[]): CarveraStatus['spindle'] {
  const [current, target, override, vacuum, temperature = 0] = numbers;
  if (current === undefined || target === undefined || override === undefined) return undefined;
  return { current, target, override, vacuumFollows: vacuum === 1, temperature };
}

function positionIn([x, y, z]: readonly number[], scale: number): Position | undefined {
  if (x === undefined || y === undefined || z === undefined) return undefined;
  return { x: x * scale, y: y * scale, z: z * scale };
}

/** Reads the numbers of a field by its key; those of an absent one are none. */
function fieldsOf(pieces: readonly string[]): (key: string) => number[] {
  const values = new Map(
    pieces.map((piece) => {
      const colon = piece.indexOf(':');
      return colon < 0 ? [piece, ''] : [piece.slice(0, colon), piece.slice(colon + 1)];
    }),
  );
  return (key) => numbers(values.get(key) ?? '');
}

/** What comes after something that is no number has lost its place, so it doesn't count. */
function numbers(value: string): number[] {
  const items = value.split(',').map((item) => item.trim());
  const bad = items.findIndex((item) => !/^[+-]?(?:\d+\.?\d*|\.\d+)$/.test(item));
  return items.slice(0, bad < 0 ? undefined : bad).map(Number);
}

const bit = (value: boolean) => (value ? '1' : '0');

/** As the mill writes it. `last` is how far the program came that was played last. */
export function formatCarveraStatus(
  status: CarveraStatus,
  last: CarveraStatus['playing'] = status.playing,
): string {
  const { state, machine, work, feed, spindle, tool, playing, model } = status;
  const { probeVolts, atc, levelling, halt } = status;
  const position = (at: Position) =>
    [...linearAxes.map((axis) => at[axis]), 0, 0].map((value) => value.toFixed(4)).join(',');
  const fields = [
    state,
    `MPos:${position(machine)}`,
    `WPos:${position(work)}`,
    `F:${feed.current.toFixed(1)},${feed.requested.toFixed(1)},${feed.override}`,
    spindle &&
      `S:${spindle.current},${spindle.target},${spindle.override},${bit(spindle.vacuumFollows)},${spindle.temperature.toFixed(1)},0,0,0,0`,
    `T:${tool.active},${tool.lengthOffset.toFixed(3)}`,
    probeVolts !== undefined && `W:${probeVolts.toFixed(2)}`,
    last &&
      `P:${last.line},${last.percent},${last.elapsed},${bit(playing !== undefined && !['Pause', 'Wait'].includes(state))}`,
    atc !== undefined && `A:${atc}`,
    levelling !== undefined && `O:${levelling.toFixed(3)}`,
    halt !== undefined && `H:${halt}`,
    `C:${model.model},${model.functions},${bit(model.inches)},${bit(model.absolute)}`,
  ];
  return `<${fields.filter(Boolean).join('|')}>`;
}

export function parseCarveraDiagnose(line: string): CarveraDiagnose | undefined {
  const inside = /^\{([^}]*)\}$/.exec(line.trim())?.[1];
  if (inside === undefined) return undefined;
  const fields = fieldsOf(inside.split('|'));
  const ends = fields('E');
  if (ends.length < 6) return undefined;
  const isOn = (key: string, index = 0) => fields(key)[index] === 1;
  const pressed = (['x', 'x', 'y', 'y', 'z'] as const).filter((_, index) => ends[index] === 1);
  return {
    light: isOn('G'),
    vacuum: isOn('V'),
    air: isOn('R'),
    coverClosed: ends[5] === 1,
    probeTriggered: isOn('P'),
    toolSetterTriggered: isOn('P', 1),
    estopPressed: isOn('I'),
    limits: linearAxes.filter((axis) => pressed.includes(axis)),
  };
}

export function formatCarveraDiagnose(diagnose: CarveraDiagnose): string {
  const { light, vacuum, air, coverClosed, probeTriggered, toolSetterTriggered } = diagnose;
  const limit = (axis: LinearAxis) => bit(diagnose.limits.includes(axis));
  const ends = `${limit('x')},0,${limit('y')},0,${limit('z')},${bit(coverClosed)}`;
  return `{S:0,0|L:0,0|V:${bit(vacuum)},${vacuum ? 100 : 0}|F:0,0|G:${bit(light)}|T:0|R:${bit(air)}|C:0|E:${ends}|P:${bit(probeTriggered)},${bit(toolSetterTriggered)}|A:0,0|I:${bit(diagnose.estopPressed)}}`;
}
