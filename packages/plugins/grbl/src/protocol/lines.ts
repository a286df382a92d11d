// What a Grbl 1.1 or grblHAL controller says, line by line.

export type GrblAxes = readonly number[];

/** One status report: "<Idle|MPos:0.000,0.000,0.000|FS:0,0>". Lengths are in the controller's report units. */
export interface GrblStatus {
  /** The state as sent, such as "Hold:0". */
  readonly native: string;
  readonly state: string;
  readonly substate?: number;
  readonly machine?: GrblAxes;
  readonly work?: GrblAxes;
  readonly workOffset?: GrblAxes;
  readonly buffer?: { readonly blocks: number; readonly bytes: number };
  readonly line?: number;
  readonly feed?: number;
  readonly spindle?: number;
  /** The letters of the triggered inputs: "P" is the probe, "X", "Y" and "Z" the limit switches. */
  readonly pins?: string;
  readonly overrides?: GrblOverrides;
  /** The letters of what is on: "S" is the router, "F" the coolant. */
  readonly accessories?: string;
}

/** Percentages. */
export interface GrblOverrides {
  readonly feed: number;
  readonly rapid: number;
  readonly spindle: number;
}

export type GrblLine =
  | { readonly kind: 'ok' }
  | { readonly kind: 'error'; readonly code: number }
  | { readonly kind: 'alarm'; readonly code: number }
  | { readonly kind: 'status'; readonly status: GrblStatus }
  | { readonly kind: 'welcome'; readonly firmware: string; readonly version: string }
  | { readonly kind: 'setting'; readonly id: number; readonly value: number }
  | { readonly kind: 'message'; readonly text: string }
  | { readonly kind: 'parser'; readonly words: readonly string[] }
  | { readonly kind: 'probe'; readonly position: GrblAxes; readonly isSuccess: boolean }
  | { readonly kind: 'offset'; readonly name: string; readonly values: GrblAxes }
  | { readonly kind: 'feedback'; readonly key: string; readonly value: string }
  | { readonly kind: 'other'; readonly text: string };

/** What a line finally gets. "reset" and "closed": nobody knows whether it ran. "unsent": it didn't. */
export type GrblReply =
  | { readonly type: 'ok' }
  | { readonly type: 'error'; readonly code: number }
  | { readonly type: 'reset' }
  | { readonly type: 'closed' }
  | { readonly type: 'unsent' };

export function parseGrblLine(received: string): GrblLine {
  const text = received.trim();
  if (text === 'ok') return { kind: 'ok' };
  const error = /^error:(\d+)$/.exec(text);
  if (error) return { kind: 'error', code: Number(error[1]) };
  const alarm = /^ALARM:(\d+)$/.exec(text);
  if (alarm) return { kind: 'alarm', code: Number(alarm[1]) };
  if (/^<.*>$/.test(text)) return { kind: 'status', status: parseStatus(text.slice(1, -1)) };
  const welcome = /^(Grbl|GrblHAL) (\S+)/.exec(text);
  if (welcome) return { kind: 'welcome', firmware: welcome[1]!, version: welcome[2]! };
  const setting = /^\$(\d+)=(-?[\d.]+)/.exec(text);
  if (setting) return { kind: 'setting', id: Number(setting[1]), value: numberOf(setting[2]) };
  const bracketed = /^\[([^:]*):(.*)\]$/.exec(text);
  return (bracketed && parseBracketed(bracketed[1]!, bracketed[2]!)) ?? { kind: 'other', text };
}

function parseBracketed(key: string, value: string): GrblLine | undefined {
  if (key === 'MSG') return { kind: 'message', text: value };
  if (key === 'GC') return { kind: 'parser', words: value.split(' ').filter(Boolean) };
  if (key === 'PRB') {
    const [numbers = '', success] = value.split(':');
    const position = axesOf(numbers);
    return position && { kind: 'probe', position, isSuccess: success === '1' };
  }
  if (key === 'TLO') return { kind: 'offset', name: key, values: [numberOf(value)] };
  if (/^(?:G5[4-9]|G28|G30|G92)$/.test(key)) {
    const values = axesOf(value);
    return values && { kind: 'offset', name: key, values };
  }
  return /^[A-Z0-9.]+$/.test(key) ? { kind: 'feedback', key, value } : undefined;
}

/** Reads what stands between the angle brackets of a report. */
export function parseStatus(body: string): GrblStatus {
  const [native = '', ...fields] = body.split('|');
  const [state = '', substate] = native.split(':');
  const values = new Map(
    fields.map((field) => {
      const colon = field.indexOf(':');
      return colon < 0 ? [field, ''] : [field.slice(0, colon), field.slice(colon + 1)];
    }),
  );
  const numbers = (key: string) => (values.has(key) ? numbersOf(values.get(key)!) : undefined);
  const machine = axesOf(values.get('MPos'));
  const work = axesOf(values.get('WPos'));
  const workOffset = axesOf(values.get('WCO'));
  const buffer = numbers('Bf');
  const line = numbers('Ln');
  const speeds = numbers('FS');
  const feed = speeds ?? numbers('F');
  const pins = values.get('Pn');
  const overrides = numbers('Ov');
  // The controller names what is on beside the overrides alone, and leaves the field out when all is off.
  const accessories = values.get('A') ?? (overrides && '');
  return {
    native,
    state,
    ...(substate !== undefined && { substate: numberOf(substate) }),
    ...(machine && { machine }),
    ...(work && { work }),
    ...(workOffset && { workOffset }),
    ...(buffer && { buffer: { blocks: buffer[0] ?? 0, bytes: buffer[1] ?? 0 } }),
    ...(line && { line: line[0] ?? 0 }),
    ...(feed && { feed: feed[0] ?? 0 }),
    ...(speeds && { spindle: speeds[1] ?? 0 }),
    ...(pins !== undefined && { pins }),
    ...(overrides && {
      overrides: {
        feed: overrides[0] ?? 100,
        rapid: overrides[1] ?? 100,
        spindle: overrides[2] ?? 100,
      },
    }),
    ...(accessories !== undefined && { accessories }),
  };
}

/** Noise on the line must not become a place: with a number that doesn't read, there is none. */
function axesOf(list: string | undefined): GrblAxes | undefined {
  const numbers = list?.split(',').map((text) => (text === '' ? Number.NaN : Number(text))) ?? [];
  return numbers.length >= 3 && numbers.every(Number.isFinite) ? numbers : undefined;
}

function numbersOf(list: string): number[] {
  return list === '' ? [] : list.split(',').map(numberOf);
}

function numberOf(text: string | undefined): number {
  const value = Number(text);
  return Number.isFinite(value) ? value : 0;
}

const LONGEST_LINE = 4096; // the longest real ones have some 200 characters; more is noise

/** Takes received chunks and gives the lines that are complete. */
export function createGrblLineSplitter(): (chunk: Uint8Array) => string[] {
  const decoder = new TextDecoder();
  let rest = '';
  return (chunk) => {
    const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n');
    rest = lines.pop()!;
    if (rest.length > LONGEST_LINE) rest = '';
    return lines;
  };
}
