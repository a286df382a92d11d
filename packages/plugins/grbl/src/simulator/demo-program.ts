/** A sign of 100 by 60 mm: an outline, rows, and after a change of the bit a circle. */
export function grblDemoProgram(): string {
  const outline = [1, 2, 3].flatMap((depth) => [
    'G0 X0 Y0',
    `G1 Z-${depth} F300`,
    'G1 X100 F1500',
    'G1 Y60',
    'G1 X0',
    'G1 Y0',
    'G0 Z5',
  ]);
  const rows = [10, 15, 20, 25, 30, 35, 40, 45, 50].flatMap((row) => [
    `G0 X10 Y${row}`,
    'G1 Z-1 F300',
    'G1 X90 F1500',
    'G0 Z5',
  ]);
  const lines = [
    '(Qiv demo sign)',
    'G21 G90 G17 G94',
    'T1 M6 (1/4-inch flat end mill)',
    'S18000 M3',
    'M8',
    'G0 Z5',
    ...outline,
    ...rows,
    'M5',
    'T2 M6 (1/8-inch ball end mill)',
    'S18000 M3',
    'G0 X70 Y30',
    'G1 Z-0.5 F200',
    'G2 X70 Y30 I-20 J0 F1200',
    'G0 Z5',
    'M5',
    'M9',
    'G0 X0 Y0',
    'M30',
  ];
  return `${lines.join('\n')}\n`;
}
