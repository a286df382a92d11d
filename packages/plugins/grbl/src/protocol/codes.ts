// What the numbers of alarms and errors mean. They are those of Grbl 1.1's own documentation.

export const grblReference = 'https://github.com/gnea/grbl/wiki/Grbl-v1.1-Interface';

export interface GrblAlarm {
  readonly sentence: string;
  /** Until it is reset, the controller hears nothing else. */
  readonly isCritical: boolean;
  /**
   * Set where the machine may no longer be where the controller believes, so work zeros can't be
   * relied on until the position is found again.
   */
  readonly losesPosition: boolean;
}

/**
 * The position comes before the critical flag in the arguments, though the type lists them the
 * other way round. Both are false unless given: alarm 2 passes false and true, being critical
 * while the position is kept.
 */
const alarm = (sentence: string, losesPosition = false, isCritical = false): GrblAlarm => ({
  sentence,
  isCritical,
  losesPosition,
});

/**
 * Only 1 and 2 are critical. Alarms 3 and 6 to 9 lose the position without that, and the two of
 * the probe, 4 and 5, do neither.
 */
const alarms: Readonly<Record<number, GrblAlarm>> = {
  1: alarm('A limit switch was hit. The machine may have lost its position.', true, true),
  2: alarm('The move would leave the machine’s travel, so it wasn’t begun.', false, true),
  3: alarm('The controller was reset while it moved. It may have lost its position.', true),
  4: alarm('The probe wasn’t in its resting state when probing began.'),
  5: alarm('The probe did not touch the plate.'),
  6: alarm('Homing was interrupted by a reset.', true),
  7: alarm('Homing was interrupted by the safety door.', true),
  8: alarm('A limit switch stayed pressed while homing.', true),
  9: alarm('A limit switch wasn’t found while homing.', true),
};

/** An alarm that nobody knows is taken for a bad one. */
export const grblAlarm = (code: number): GrblAlarm =>
  alarms[code] ?? alarm(`The controller raised alarm ${code}.`, true);

/**
 * The numbers must stay as the controller sends them, because the program reader uses the same
 * ones for faults it finds by itself, such as 11 for a long line. Tests match parts of these
 * sentences, so a new wording may have to be made there too.
 */
const errors: Readonly<Record<number, string>> = {
  1: 'A letter was expected.',
  2: 'A number is missing or wrong.',
  3: 'The controller doesn’t know this “$” command.',
  4: 'A negative value isn’t allowed here.',
  5: 'Homing is switched off in the controller’s settings.',
  8: 'The controller takes this only while it is idle.',
  9: 'The controller is locked by an alarm or a jog.',
  10: 'Soft limits need homing to be switched on.',
  11: 'The line is too long.',
  13: 'The safety door is open.',
  15: 'The jog would leave the machine’s travel.',
  16: 'The jog command isn’t complete.',
  20: 'The controller doesn’t support this command.',
  21: 'Two commands of one group stand in the line.',
  22: 'No feed rate has been set.',
  23: 'A whole number is needed here.',
  24: 'Two commands of the line both want the axes.',
  25: 'A word stands twice in the line.',
  26: 'The command needs axes, and the line names none.',
  27: 'The line number is out of range.',
  28: 'The command needs a P or an L value.',
  29: 'There is no such work coordinate system.',
  30: 'G53 works with G0 and G1 only.',
  31: 'The line names axes that no command uses.',
  32: 'The arc has no axis in its plane.',
  33: 'The arc or the probing move can’t reach its end.',
  34: 'The arc’s radius doesn’t fit its ends.',
  35: 'The arc has no centre: I, J or K is missing.',
  36: 'The line has words that no command uses.',
  37: 'The tool length can be set for the Z axis only.',
  38: 'The tool number is too high.',
};

/**
 * Serves both live replies and faults found while reading a program, so the same error reads alike
 * in both. A number without an entry, such as 14, gives "The controller refused it with error 14."
 */
export const grblErrorSentence = (code: number): string =>
  errors[code] ?? `The controller refused it with error ${code}.`;
