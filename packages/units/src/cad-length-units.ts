/**
 * The unit labels of CAD geometry coordinates. They are no UCUM codes: "in", "ft" and "yd" stand for
 * the international inch, foot and yard, and the micro prefix is the Greek letter (U+03BC). For those who read or write
 * formats that name the unit of their coordinates; people choose among other units (see the README).
 */
export const cadLengthUnits = Object.freeze([
  'Qm',
  'Rm',
  'Ym',
  'Zm',
  'Em',
  'Pm',
  'Tm',
  'Gm',
  'Mm',
  'km',
  'hm',
  'dam',
  'm',
  'dm',
  'cm',
  'mm',
  'μm',
  'nm',
  'pm',
  'fm',
  'am',
  'zm',
  'ym',
  'rm',
  'qm',
  'in',
  'ft',
  'yd',
] as const);

export type CadLengthUnit = (typeof cadLengthUnits)[number];
