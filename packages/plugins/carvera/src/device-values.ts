// Every number and word that is the maker's. They come from public documentation; none was tried on a mill.

import type { Position, Travel } from '@zorlen/runtime/machines/gcode';

export const frameHeader = [0x86, 0x68] as const;
export const frameFooter = [0x55, 0xaa] as const;

export const carveraFrameType = {
  status: 0x81,
  diagnose: 0x82,
  text: 0x90,
  realtime: 0xa1,
  command: 0xa2,
  fileMd5: 0xb1,
  fileView: 0xb2,
  fileData: 0xb3,
  fileEnd: 0xb4,
  fileCancel: 0xb5,
} as const;

export const carveraUploadPacketSize = 8192; // bytes of a program in one frame
/** The longest length that a frame may tell: a packet with its number, its type and its checksum. */
export const maximumFrameLength = carveraUploadPacketSize + 7;

export const carveraDiscoveryPort = 3333;
export const carveraPort = 2222;

/** What is written between two frames' worth of reading. The mill acts on them at once. */
export const realtime = { ask: '?', stop: '\u0018' } as const;

/** Blanks would end a path early in a command. */
const escapeCarveraPath = (path: string) => path.replaceAll(' ', '\u0001');
export const unescapeCarveraPath = (path: string) => path.replaceAll('\u0001', ' ');

export const carveraCommands = {
  home: '$H',
  unlock: '$X',
  restart: 'reset',
  version: 'version',
  modes: '$G',
  offsets: '$#',
  diagnose: 'diagnose',
  upload: (path: string) => `upload ${escapeCarveraPath(path)}`,
  /** What a program is read with that doesn't say otherwise: millimetres from the work zero, above all. */
  programModes: 'G17 G21 G90 G94',
  play: (path: string) => `play ${escapeCarveraPath(path)}`,
  pause: 'suspend',
  resume: 'resume',
  cancel: 'abort',
  /** -1 puts the tool back and picks up none. */
  changeTool: (tool: number) => `M6T${tool}`,
  clamp: 'M490.1',
  release: 'M490.2',
  measureTool: 'M491',
  pairProbe: 'M471',
  /** Moves the probe down from where it is, until it touches something. The mill then tells where that was. */
  probeDown: (distance: number, feed: number) => `G38.2 Z-${distance} F${feed}`,
  /** Sets a percentage of the feed that programs ask for. */
  feedRate: (percentage: number) => `M220 S${percentage}`,
  spindleOn: (speed: number) => `M3 S${speed}`,
  spindleOff: 'M5',
  dwell: (seconds: number) => `G4 S${seconds}`,
  airOn: 'M7',
  airOff: 'M9',
  vacuumOn: 'M801 S100',
  vacuumOff: 'M802',
  lightOn: 'M821',
  lightOff: 'M822',
} as const;

/** Where the mill keeps programs. */
export const programFolder = '/sd/gcodes';

/** Machine coordinates of the C1. It homes to 0. */
export const softMinimum: Position = { x: -360, y: -240, z: -140 };
export const carveraTravel: Travel = {
  x: { min: softMinimum.x, max: 0 },
  y: { min: softMinimum.y, max: 0 },
  z: { min: softMinimum.z, max: 0 },
};
export const rackTools = 6;
export const highestFeed = 3000; // millimetres a minute
export const highestSpeed = 15_000; // turns a minute

export interface CarveraHalt {
  readonly label: string;
  /** What somebody has to do at the mill first. */
  readonly person?: string;
  readonly recovery: 'unlock' | 'home' | 'reset' | 'power-cycle';
}

const halts: Readonly<Record<number, CarveraHalt>> = {
  1: { label: 'Stopped by hand', recovery: 'unlock' },
  2: { label: 'Homing failed', recovery: 'home' },
  3: { label: 'The probe touched nothing', recovery: 'unlock' },
  4: { label: 'The tool could not be measured', recovery: 'unlock' },
  5: { label: 'The tool changer could not be homed', recovery: 'home' },
  6: { label: 'The program asks for a tool that the rack does not hold', recovery: 'unlock' },
  7: {
    label: 'There is no tool in the pocket',
    person: 'Put the tool into its pocket.',
    recovery: 'unlock',
  },
  8: {
    label: 'There is a tool in the pocket already',
    person: 'Take the tool out of the pocket.',
    recovery: 'unlock',
  },
  9: { label: 'The spindle is too hot', person: 'Let the spindle cool down.', recovery: 'unlock' },
  10: { label: 'A move would leave the travel', recovery: 'unlock' },
  11: { label: 'The cover was opened', person: 'Close the cover.', recovery: 'unlock' },
  12: {
    label: 'The probe is not ready',
    person: 'Charge the probe, or pair it again.',
    recovery: 'unlock',
  },
  13: {
    label: 'The emergency stop is pressed',
    person: 'Release the emergency stop.',
    recovery: 'unlock',
  },
  14: {
    label: 'The power supply is too hot',
    person: 'Let the machine cool down.',
    recovery: 'unlock',
  },
  15: { label: 'The machine is not homed', recovery: 'home' },
  16: {
    label: 'The tool hit something',
    person: 'Look at the tool and the stock.',
    recovery: 'unlock',
  },
  21: { label: 'An axis hit its limit switch', recovery: 'reset' },
  22: { label: 'The motor of X failed', recovery: 'reset' },
  23: { label: 'The motor of Y failed', recovery: 'reset' },
  24: { label: 'The motor of Z failed', recovery: 'reset' },
  25: { label: 'The spindle stalled', recovery: 'reset' },
  26: { label: 'The memory card can’t be read', recovery: 'reset' },
  41: { label: 'The spindle failed', recovery: 'power-cycle' },
};

export function carveraHalt(code: number): CarveraHalt {
  const recovery = code > 40 ? 'power-cycle' : code > 20 ? 'reset' : 'unlock';
  return halts[code] ?? { label: 'The machine halted', recovery };
}
