/*
 * Runs the same milling programs through the code that draws them and through two simulated
 * machines, and expects the same reach and the same end from each. The rows of a table carry their
 * numbers, or the reason for which a machine's own reader turns the program down; a refused
 * program isn't simulated on that machine. Random programs carry no numbers, so there the drawing
 * is the measure for both machines. The simulators count from the machine's zero and the drawing
 * from the work zero, so the track of a machine takes the work zero off before anything is
 * compared.
 */
import {
  linearAxes,
  positionOf,
  programLines,
  type Position,
} from '@zorlen/runtime/machines/gcode';
import { describe, expect, test } from 'vitest';
import { summarizeCarveraProgram } from '../../../packages/plugins/carvera/src/program/summary.ts';
import { SimulatedController } from '../../../packages/plugins/carvera/src/simulator/controller.ts';
import { readGrblProgram } from '../../../packages/plugins/grbl/src/program/read-program.ts';
import { VirtualGrbl } from '../../../packages/plugins/grbl/src/simulator/virtual-grbl.ts';
import { readMillingPath } from './milling-path.ts';

/** What the published rules of Grbl 1.1 and of the Carvera's firmware say of a program. */
interface Row {
  readonly program: string;
  /** How far its moves reach from the work zero: X, Y and Z. */
  readonly reach: readonly (readonly [min: number, max: number])[];
  /**
   * X, Y and Z of the last place from the work zero, with one blank between them.
   */
  readonly end: string;
  /** Why a machine doesn't run it as it is meant. */
  readonly grbl?: RegExp;
  readonly carvera?: RegExp;
}

/**
 * Ends at 0 0 5, the very place from which the simulated machines start, so getting there adds
 * nothing to the reach.
 */
const header = 'G90 G21\nG0 X0 Y0 Z5';
const rows: readonly Row[] = [
  // Zeros that move
  {
    program: `${header}\nX10 Y10\nG10 L20 P1 Z10\nG1 Z-1 F200\nM30`,
    reach: [
      [0, 10],
      [0, 10],
      [-6, 5],
    ],
    end: '10 10 -6',
  },
  {
    program: `${header}\nG92 X20\nG1 X25 F200\nG92.1\nX2`,
    reach: [
      [0, 5],
      [0, 0],
      [5, 5],
    ],
    end: '2 0 5',
  },
  {
    program: `${header}\nG10 L20 P2 X20\nG55\nG0 X25\nG54\nX1`,
    reach: [
      [0, 5],
      [0, 0],
      [5, 5],
    ],
    end: '1 0 5',
  },
  {
    program: `${header}\nG43.1 Z-3\nG1 Z-1 F200`,
    reach: [
      [0, 0],
      [0, 0],
      [-4, 5],
    ],
    end: '0 0 -4',
    carvera: /G43\.1 for G43/,
  },
  // Arcs
  {
    program: `${header}\nG2 X20 Y0 I10 J0 F600`,
    reach: [
      [0, 20],
      [0, 10],
      [5, 5],
    ],
    end: '20 0 5',
  },
  {
    program: `${header}\nG3 X20 R12.5 F600`,
    reach: [
      [0, 20],
      [-5, 0],
      [5, 5],
    ],
    end: '20 0 5',
    carvera: /no arcs with R/,
  },
  {
    program: `${header}\nG2 X20 R9.998 F600`,
    reach: [
      [0, 20],
      [0, 10],
      [5, 5],
    ],
    end: '20 0 5',
    grbl: /radius doesn’t fit/,
    carvera: /no arcs with R/,
  },
  {
    program: `${header}\nG2 I5 F600`,
    reach: [
      [0, 10],
      [-5, 5],
      [5, 5],
    ],
    end: '0 0 5',
    grbl: /needs axes/,
  },
  {
    program: `${header}\nG18 G3 X10 Z5 I5 K0 F600`,
    reach: [
      [0, 10],
      [0, 0],
      [5, 10],
    ],
    end: '10 0 5',
  },
  {
    program: `G90.1\n${header}\nG3 X0 Y20 I0 J10 F600`,
    reach: [
      [0, 10],
      [0, 20],
      [5, 5],
    ],
    end: '0 20 5',
    grbl: /G90\.1/,
    carvera: /G90\.1 for G90/,
  },
  // Modes and forms
  {
    program: `G91.1\n${header}\nG1 X10 F600\nX20`,
    reach: [
      [0, 20],
      [0, 0],
      [5, 5],
    ],
    end: '20 0 5',
    carvera: /G91\.1 for G91/,
  },
  {
    program: `${header}\nG0 G54 X10 Y10`,
    reach: [
      [0, 10],
      [0, 10],
      [5, 5],
    ],
    end: '10 10 5',
    carvera: /X follows G54/,
  },
  {
    program: `G20\nG0 X0 Y0 Z.19685\nG1 X1 F20`,
    reach: [
      [0, 25.4],
      [0, 0],
      [5, 5],
    ],
    end: '25.4 0 5',
    carvera: /in millimetres/,
  },
  {
    program: `${header}\nN60 X30\ng1 y10 (there) x20 f600`,
    reach: [
      [0, 30],
      [0, 10],
      [5, 5],
    ],
    end: '20 10 5',
    carvera: /line numbers/,
  },
  {
    program: `${header}\nG99 G81 X5 Y5 Z-3 R2 F200\nG80`,
    reach: [
      [0, 5],
      [0, 5],
      [-3, 5],
    ],
    end: '5 5 2',
    grbl: /no drilling cycles/,
    carvera: /doesn't run G99/,
  },
  {
    program: `${header}\nG91 G1 X5 F600\nG90 X8\nM30`,
    reach: [
      [0, 8],
      [0, 0],
      [5, 5],
    ],
    end: '8 0 5',
  },
  {
    program: `%\nO1001 (SIGN)\n${header}\nG91 G1 X5 F600\nX5 Z-1\nG90 X1\n%`,
    reach: [
      [0, 10],
      [0, 0],
      [4, 5],
    ],
    end: '1 0 4',
  },
];

/**
 * The work zero in machine coordinates. It differs from 0 on every axis, and from axis to axis, so
 * numbers that mix up the two systems or two axes can't agree by chance.
 */
const zero = { x: -200, y: -150, z: -60 };

/** Where the tool was, from the work zero. */
class Track {
  /**
   * Inside out at first, so that the first place becomes both the least and the greatest.
   */
  readonly #reach = linearAxes.map(() => [Infinity, -Infinity]);
  #end: Position = zero;

  add(machine: Position): void {
    this.#end = machine;
    for (const [index, axis] of linearAxes.entries()) {
      const at = machine[axis] - zero[axis];
      const [min, max] = this.#reach[index]!;
      this.#reach[index] = [Math.min(min!, at), Math.max(max!, at)];
    }
  }

  /** In tenths of a millimetre: the simulated machines are looked at now and then. */
  get summary() {
    const reach = this.#reach.map((values) => values.map(tenths));
    return { reach, end: linearAxes.map((axis) => tenths(this.#end[axis] - zero[axis])).join(' ') };
  }
}

const SEEDS = 50;
const CHORD = 0.25; // millimetres: the machines take arcs apart into short lines
/**
 * The `|| 0` turns -0 into 0, which toEqual holds to be different: -0.04 rounds to -0 and would
 * fail against 0.
 */
const tenths = (value: number) => Math.round(value * 10) / 10 || 0;
const expected = ({ reach, end }: Row) => ({
  reach: reach.map((values) => values.map(tenths)),
  end: end.split(' ').map(Number).map(tenths).join(' '),
});
/** The first line goes to the zero, from wherever the machine stands. */
const above = { ...zero, z: zero.z + 5 };

/**
 * Each piece ends with the three numbers of its far end, so the last three of all are where the
 * bit stops. The program must place all three axes, or an extent is absent here.
 */
async function draw(program: string) {
  const path = await readMillingPath(program, new AbortController().signal);
  const end = Array.from(path.pieces.positions.subarray(-3), tenths).join(' ');
  const reach = linearAxes.map((axis) => [path.extents[axis]!.min, path.extents[axis]!.max]);
  return { end, reach: reach.map((values) => values.map(tenths)) };
}

/**
 * Sends one line at a time and lets it play out before the next. G54 and G55 get the same zero, so
 * a change between them moves nothing until the program itself shifts one.
 */
function runOnRouter(program: string) {
  const grbl = new VirtualGrbl();
  const answers: string[] = [];
  grbl.onLine((line) => answers.push(line));
  grbl.offsets.set('G54', zero).set('G55', zero);
  grbl.machine = above;
  const track = new Track();
  track.add(above);
  for (const { text } of programLines(program)) {
    grbl.receive(new TextEncoder().encode(`${text}\n`));
    // Steps before it looks at the state, so a line that moves nothing still adds the place where
    // the machine stands.
    do {
      grbl.step(5);
      track.add(grbl.machine);
    } while (grbl.state === 'Run');
  }
  // Anything besides ok and messages, such as an error, fails here with its own text instead of as
  // a puzzling reach.
  expect(answers.filter((line) => line !== 'ok' && !line.startsWith('[MSG'))).toEqual([]);
  return track.summary;
}

/**
 * Unlike the router, the mill gets the whole program at once and is watched until it no longer
 * runs.
 */
function runOnMill(program: string) {
  const mill = new SimulatedController();
  mill.offsets.set('G54', zero).set('G55', zero);
  mill.position = above;
  mill.play(program, 1);
  const track = new Track();
  track.add(above);
  do {
    mill.step(5);
    track.add(positionOf((axis) => mill.position[axis]));
  } while (mill.state === 'Run');
  // The loop also ends when the mill stops halfway, so the way in which it ended is checked before
  // its track counts.
  expect([mill.state, mill.halt]).toEqual(['Idle', undefined]);
  return track.summary;
}

describe.for(rows.map((row) => [row.program.replaceAll('\n', ' | '), row] as const))(
  '%s',
  ([, row]) => {
    const { program } = row;

    test('is drawn as it is meant', async () => {
      expect(await draw(program)).toEqual(expected(row));
    });

    test('is run so by a router with Grbl, or refused', () => {
      const { refused } = readGrblProgram(program, '');
      // A program that the reader accepts fails here too, as there is no reason to match.
      if (row.grbl) {
        expect(refused[0]?.reason).toMatch(row.grbl);
        return;
      }
      expect(refused).toEqual([]);
      expect(runOnRouter(program)).toEqual(expected(row));
    });

    test('is run so by a Carvera, or refused', async () => {
      const { misread } = await summarizeCarveraProgram(program);
      if (row.carvera) {
        expect(misread?.reason).toMatch(row.carvera);
        return;
      }
      expect(misread).toBeUndefined();
      expect(runOnMill(program)).toEqual(expected(row));
    });
  },
);

/** Lines that move zeros, change modes and cut, in any order. */
function randomProgram(seed: number): string {
  // The same seed gives the same program, so a failure can be repeated. Seeds begin at 1, because
  // 0 would stay 0 for ever.
  let state = seed;
  const random = (below: number) => {
    // The product stays far below 2^53, so it is exact. Seed 1 gives 48271, and 48271 % 11 is 3,
    // so its first line comes from the fourth maker.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  // From -4 to 4 in steps of a tenth.
  const place = () => (random(81) - 40) / 10;
  const axes = () => {
    const words = ['X', 'Y', 'Z'].filter(() => random(2) === 0).map((axis) => axis + place());
    // About one time in eight no axis is drawn, and a motion or a G92 needs at least one.
    return words.length > 0 ? words.join(' ') : `X${place()}`;
  };
  const radius = () => 1 + random(4);
  // Modes outlast their line: after a G91 the plain G0 and G1 lines are relative until some later
  // line says G90.
  const makers: readonly (() => string)[] = [
    () => `G0 ${axes()}`,
    () => `G1 ${axes()}`,
    () => `G90\nG1 ${axes()}`,
    () => `G91\nG1 ${axes()}`,
    () => `G92 ${axes()}`,
    () => 'G92.1',
    () => `G10 L20 P${random(3)} ${axes()}`,
    () => `G10 L2 P1 X${zero.x}\nG54\nG90\nG0 X${place()}`,
    () => (random(2) === 0 ? 'G54' : 'G55'),
    () => {
      const [r, word] = [radius(), random(2) === 0 ? 'G2' : 'G3'];
      // The centre lies r to the right of the start and the end lies r above the centre, so G2
      // makes a quarter of a circle and G3 three quarters.
      return `G17 G91\n${word} X${r} Y${r} I${r} J0`;
    },
    () => {
      const [r, word] = [radius(), random(2) === 0 ? 'G2' : 'G3'];
      // Start and end lie on either side of the centre, so both directions make half a circle in X
      // and Z, while Y slides along as in a screw.
      return `G18 G91\n${word} X${2 * r} Y${place()} Z0 I${r} K0`;
    },
  ];
  const lines = Array.from({ length: 12 }, () => makers[random(makers.length)]!());
  // The feed is set once up front, since none of the random lines has an F and Grbl refuses to cut
  // without one.
  return `${header}\nG1 F600\n${lines.join('\n')}`;
}

/**
 * Six numbers of the reach, then three of the end, in the same order for drawing and machine so
 * that they can be compared by index.
 */
const numbersOf = ({ reach, end }: { readonly reach: number[][]; readonly end: string }) => [
  ...reach.flat(),
  ...end.split(' ').map(Number),
];

test('programs of random lines are drawn as the simulated machines run them', async () => {
  for (let seed = 1; seed <= SEEDS; seed += 1) {
    const program = randomProgram(seed);
    const drawn = numbersOf(await draw(program));
    for (const run of [runOnRouter, runOnMill]) {
      const gaps = numbersOf(run(program)).map((value, index) => Math.abs(value - drawn[index]!));
      // The message carries the machine and the whole program, which the title of the test can't
      // tell.
      expect(Math.max(...gaps), `${run.name}\n${program}`).toBeLessThan(CHORD);
    }
  }
});
