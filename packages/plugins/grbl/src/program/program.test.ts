/*
 * Puts short programs through the reader and its checks and compares what is found, mostly from
 * tables that pair a text with its result. Each row is read anew, so no modal state passes from
 * one to the next. The travel and the zeros further down are shared by the rows that are checked
 * against them, and no test changes them.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { arcExtremes, cleanGcodeLine, programLines } from '@zorlen/runtime/machines/gcode';
import { grblDemoProgram } from '../simulator/demo-program.ts';
import { grblProgramChecks } from './checks.ts';
import { changesBit, switchesOn } from './clean.ts';
import { readGrblProgram } from './read-program.ts';

const extentsOf = (program: string) => readGrblProgram(program, 'test.nc').summary.facts['extents'];

// Nested brackets have to be matched as pairs: ending a comment at the first closing one would
// leave " inch))" or "move)" in the line. M60 and M30 show that a longer number isn't taken for M6
// or M3.
test('lines lose what the controller doesn’t need, and what would act in the middle of them', () => {
  const cleaned = ['N10 g1 x1.5 (Done!) y2 ; ready?', '(only a comment', '%', '/G0 Z5', '  '];
  assert.deepEqual(cleaned.map(cleanGcodeLine), ['G1X1.5Y2', '', '', 'G0Z5', '']);
  const nested = ['(End mill (1/4 inch))', 'G0 (rapid (fast) move) X1 (a (b) c)', '(a (b) G0 X1'];
  assert.deepEqual(nested.map(cleanGcodeLine), ['', 'G0X1', 'G0X1']);
  const [pause] = programLines('M0 (Turn it over (long side))');
  assert.equal(pause?.message, 'Turn it over (long side)');
  assert.deepEqual(['M6T1', 'M06', 'M60'].map(changesBit), [true, true, false]);
  assert.deepEqual(['S1M3', 'M08', 'M30'].map(switchesOn), [true, true, false]);
});

/**
 * Extents hold only places that a move reaches, so the start isn't counted. With the moved zero,
 * X10 becomes 0, X5 then lies at 15, and after G92.1 X1 is 1 again: from 1 to 15. After M30
 * absolute moves are back, so X2 means 2 and not 12.
 */
const reaches: readonly (readonly [name: string, program: string, extents: unknown])[] = [
  ['in inches', 'G20\nG0X1Y-2', { x: { min: 25.4, max: 25.4 }, y: { min: -50.8, max: -50.8 } }],
  ['in inches, by a line that Grbl refuses', 'G0G20G80\nG0X1', { x: { min: 25.4, max: 25.4 } }],
  ['without G90, after relative moves', 'G0X5\nG91\nX5\nX5\nX-20', { x: { min: -5, max: 15 } }],
  [
    'with a full circle',
    'G0X70Y30\nG2X70Y30I-20J0F100',
    { x: { min: 30, max: 70 }, y: { min: 10, max: 50 } },
  ],
  [
    'with a half circle by its radius',
    'G0X0Y0\nG3X0Y20R10F100',
    { x: { min: 0, max: 10 }, y: { min: 0, max: 20 } },
  ],
  ['with a moved zero', 'G0X10\nG92X0\nG0X5\nG92.1\nG0X1', { x: { min: 1, max: 15 } }],
  ['after its end', 'G91\nG1X5F100\nX5\nM30\nX2', { x: { min: 2, max: 10 } }],
  ['but not with moves of the machine', 'G53G0Z-5\nG0X1', { x: { min: 1, max: 1 } }],
];
test.for(reaches)('tells how far a program reaches, %s', ([, program, extents]) => {
  // Inches and arcs leave tiny fractions, so numbers are rounded to six decimals. The way through
  // JSON also drops undefined axes and turns -0 into 0, both of which the strict comparison would
  // otherwise tell apart.
  const rounded = JSON.parse(
    JSON.stringify(extentsOf(program), (_, value) =>
      typeof value === 'number' ? Math.round(value * 1e6) / 1e6 : value,
    ),
  );
  assert.deepEqual(rounded, extents);
});

const refusals: readonly (readonly [program: string, refusal: RegExp | undefined])[] = [
  [grblDemoProgram(), undefined],
  ['%\nO1001 (SIGN)\nG21\nT2\nM6\nG0X1\n%', undefined],
  ['G21\nG64 P0.01', /^2: Grbl doesn’t know G64\. Export the program for Grbl\./],
  ['G1 X5 A90 F100', /^1: Grbl doesn’t know A90\./],
  ['#1=5', /^1: Grbl has no variables/],
  ['G0 X[#1+5]', /^1: Grbl has no variables/],
  ['G0 G49', /^1: Two commands of the line both want the axes/],
  ['G1', /^1: No feed rate/],
  ['G0 X5 P2', /^1: .*words that no command uses/],
  ['G1 X5 I2 F100', /^1: .*words that no command uses/],
  ['G10 L2 P1 X0 R5', /^1: The controller doesn’t support this/],
  ['G80\nG92 X0', /^2: The line names axes that no command uses/],
  ['G43.1 X5', /^1: The tool length can be set for the Z axis only/],
  ['G0X1\nG81X1Y1Z-2R1F100', /^2: Grbl has no drilling cycles/],
  ['G43H1Z5', /^1: Grbl has no tool table/],
  ['M7', /^1: .*mist/],
  ['G1X5', /^1: No feed rate/],
  ['G93\nG1X5F2\nX6', /^3: No feed rate/],
  ['F100\nG2X5Y5', /^2: The arc has no centre/],
  ['G0X0Y0\nG2X10Y0I1J0F100', /^2: The arc.*can’t reach/],
  ['G0X1\nT2M6\nG91\nG0X1\nG0Z-5', /^5: After a bit change/],
  ['G0X1\nT2M6\nG91G28Z0\nG90G0Z5\nG91Z-5', undefined],
  ['G0X1X2', /^1: A word stands twice/],
  ['G0G1X1F1', /^1: Two commands of one group.*Export the program for Grbl/],
  ['G0X1Ü', /^1: A letter was expected/],
  [`G0X0.${'0'.repeat(130)}1`, /^1: The line is too long/],
];
test.for(refusals)('tells which lines of %j Grbl can’t run', ([program, refusal]) => {
  const [refused] = readGrblProgram(program, 'test.nc').refused;
  const told = refused && `${refused.line}: ${refused.reason}`;
  if (refusal) assert.match(told ?? '', refusal);
  else assert.equal(told, undefined);
});

test('bit changes that pause are found, with the bit that an earlier line selected', () => {
  const { toolChanges, summary } = readGrblProgram('T1M6\nG0X1\nT2\nG0X2M6', 'test.nc');
  assert.deepEqual(toolChanges, [{ line: 4, tool: 2, system: 'G54' }]);
  assert.deepEqual(summary.facts['tools'], [{ number: 1 }, { number: 2 }]);
});

/**
 * A bit named before the first move at the work is the first one, even without M6. If the first
 * later change asks for that same bit, as in the fourth row, it was named for the change, and none
 * is known to be fitted. A rapid G53 move doesn't count as work, but G53 with G1 does.
 */
const firstBits: readonly (readonly [program: string, firstTool: number | undefined])[] = [
  ['T1\nM6\nG0X1\nT2M6', 1],
  ['T1\nG0X1', 1],
  ['T1\nG0X1\nT2M6\nG0X2', 1],
  ['T1\nG0Z20\nM6\nG0X1', undefined],
  ['M6\nG0X1', undefined],
  ['G0X1\nT1', undefined],
  ['G28G91Z0.\nG90\nT3\nG0X1', 3],
  ['G53G0Z-5.000\nM6T201\nG0X1', 201],
  ['G53G1Z-50F100\nM6T2\nG0X1', undefined],
];
test.for(firstBits)('of %j the first bit is %s', ([program, firstTool]) => {
  assert.equal(readGrblProgram(program, 'test.nc').firstTool, firstTool);
});

test('an arc’s farthest points are found between its ends', () => {
  const near = (points: readonly { x: number; y: number }[]) =>
    points.map(({ x, y }) => [Math.round(x), Math.round(y)]);
  const start = { x: 70, y: 30 };
  // The radius is 20 around X50 Y30, so the far points are 20 away on each side. The start at X70
  // is left out, and the order expected is not that of the clockwise travel.
  const circle = { start, end: start, centre: { x: 50, y: 30 }, isClockwise: true };
  assert.deepEqual(near(arcExtremes(circle)), [
    [50, 50],
    [30, 30],
    [50, 10],
  ]);
  // This quarter reaches farthest at its own two ends, so nothing lies between them.
  const quarter = { start: { x: 20, y: 0 }, end: { x: 0, y: 20 }, centre: { x: 0, y: 0 } };
  assert.deepEqual(arcExtremes({ ...quarter, isClockwise: false }), []);
});

const travel = { x: { min: -790, max: 0 }, y: { min: -845, max: 0 }, z: { min: -114, max: 0 } };
/**
 * From G54 there are 500 mm left upwards in X and 290 downwards, and in Z 50 and 64. From G55 X
 * has only 100 upwards, so X150 passes from one zero and fails from the other.
 */
const zeros = new Map([
  ['G54', { x: -500, y: -500, z: -50 }],
  ['G55', { x: -100, y: -500, z: -50 }],
]);
const stays = { state: 'passed', detail: undefined };
const leaves = (axes: string, zero = 'G54') => ({
  state: 'blocked',
  detail: `From the ${zero} zero the program leaves the travel in ${axes}.`,
});
/**
 * G10L20 gives the present place a new value. At Z5 the machine stands at -45; calling that 50
 * puts the zero at -95, and Z-1 at -96 stays. Calling it 80 puts Z-1 at -126, below -114. With P2
 * the same line moves the G55 zero, which matters only once G55 is chosen. The second row shows
 * that half a thousandth beyond the end is let through.
 */
const checked: readonly (readonly [program: string, result: object])[] = [
  ['G0X0\nX100', stays],
  ['G0X0\nX-290.0005', stays],
  ['G0X0\nX-300', leaves('X')],
  ['G0X501Z51', leaves('X, Z')],
  ['G53G0Z-1', stays],
  ['G53G0Z1', leaves('Z')],
  // Zeros that the program itself sets or chooses
  ['G90G21\nG0X10Y10\nZ5\nG10L20P1Z50\nG1Z-1F200', stays],
  ['G90G21\nG0X10Y10\nZ5\nG10L20P1Z80\nG1Z-1F200', leaves('Z')],
  ['G0Z5\nG10L20P2Z80\nG1Z-1F200', stays],
  ['G0Z5\nG10L20P2Z80\nG55\nG1Z-1F200', leaves('Z', 'G55')],
  ['G10L2P1Z-10\nG0Z5', stays],
  ['G10L2P1Z-10\nG0Z15', leaves('Z')],
  ['G0Z5\nG43.1Z-70\nG1Z-1F200', leaves('Z')],
  ['G0Z5\nG43.1Z-70\nG49\nG1Z-1F200', stays],
  ['G38.2Z-40F50\nG10L20P0Z15\nG0Z20\nG1Z-40F100', stays],
  ['G0X50\nG55\nX50', stays],
  ['G0X50\nG55\nX150', leaves('X', 'G55')],
  ['G0X50\nG55\nX50\nM30\nX150', stays],
  ['G0X50\nG55\nX150\nM30\nX50', leaves('X', 'G55')],
];
test.for(checked)('checks %j against the travel', ([text, result]) => {
  const program = readGrblProgram(text, 'test.nc');
  const input = { program, toolChange: 'pause', workOffset: 'G54', travel };
  const found = grblProgramChecks({ ...input, zeros }).find(({ id }) => id === 'travel');
  assert.deepEqual({ state: found?.state, detail: found?.detail }, result);
  // The same program without zeros must never come out as passed or blocked.
  const unknown = grblProgramChecks(input).find(({ id }) => id === 'travel');
  assert.equal(unknown?.state, 'unknown');
});

test('nobody is sent to set the zero anew where the program goes to places of the machine', () => {
  const remedyOf = (text: string) => {
    const program = readGrblProgram(text, 'test.nc');
    // X0 is the upper end of the travel here, so X25 from this zero is outside, as is G53 X25, but
    // only the former can be helped by moving the zero.
    const unset = new Map([['G54', { x: 0, y: -500, z: -50 }]]);
    const input = { program, toolChange: 'pause', workOffset: 'G54', travel, zeros: unset };
    const remedy = grblProgramChecks(input).find(({ id }) => id === 'travel')?.remedy;
    return remedy?.type === 'person' ? remedy.instruction : undefined;
  };
  assert.match(remedyOf('G53G0X25')!, /G53 .* another zero doesn’t help/);
  assert.match(remedyOf('G0X25\nG53G0Z5')!, /^Set the zero/);
  // Y600 from -500 ends at 100, outside the travel. Undefined means only that no instruction for a
  // person is given, not that the program fits.
  assert.equal(remedyOf('G0X-1Y600'), undefined);
});

test('a program that chooses another zero, or a bit that nobody may change, is told of', () => {
  const program = readGrblProgram('G55\nG0X1\nT2M6', 'test.nc');
  const checks = grblProgramChecks({
    program,
    toolChange: 'refuse',
    workOffset: 'G54',
    travel: undefined,
  });
  // The order is compared too, so a check added between these has to be added here.
  assert.deepEqual(
    checks.map(({ id, state }) => [id, state]),
    [
      ['dialect', 'passed'],
      ['tool-changes', 'blocked'],
      ['work-offset', 'attention'],
      ['travel', 'unknown'],
    ],
  );
});

/**
 * G92 only renames the height and raises nothing, so the sideways move after it still counts. A
 * line that moves X and Z together counts as well, since the bit isn't up before X begins.
 */
const beginnings: readonly (readonly [program: string, sidewaysFrom: string | undefined])[] = [
  ['G0X60Y20\nZ10', 'G54'],
  ['G0X60Z10', 'G54'],
  ['G55\nG0X60', 'G55'],
  ['G0Z10\nX60', undefined],
  ['G92Z5\nG0X60', 'G54'],
  ['G10L20P1X0Y0\nG0Z5\nX60', undefined],
  ['G1Z-1F100\nX60', 'G54'],
  ['G53G0Z-5\nG0X60', undefined],
  ['G91G28Z0\nG90G0X60', undefined],
  ['G28\nG0Z5', 'G54'],
  ['G91G0Z2\nX60', 'G54'],
  ['G91G0Z9\nX60', undefined],
];
test.for(beginnings)('whether %j moves sideways before it has raised the bit', ([text, zero]) => {
  // The bit starts 5 mm below the work zero: a relative Z2 leaves it at -3, still too low, while
  // Z9 brings it to 4.
  const start = { place: { x: 0, y: 0, z: -5 } };
  assert.equal(readGrblProgram(text, 'test.nc', start).sidewaysFrom, zero);
});
