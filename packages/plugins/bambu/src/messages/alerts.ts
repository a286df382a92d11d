/*
 * Turns the problem codes of a printer's report into alerts with a code, a readable sentence and
 * what they hold up. `printerAlerts` sends the lone `print_error` number and the `hms` rows
 * through separate converters, then merges what they return by code. Both converters split 32-bit
 * numbers into four-digit hexadecimal words for the code and name the part at fault from the top
 * byte. Only `hms` alerts carry a help page and, when they block something, a remedy.
 */
import type { MachineAlert, MachineRemedy } from '@zorlen/runtime/machines';
import {
  cancelledError,
  developerModeCode,
  diagnosticParts,
  helpPages,
} from '../models/device-values.ts';
import { diagnosticWord, list, record, type Members } from './values.ts';

const maximumRows = 128;

export const developerModeRemedy: MachineRemedy = {
  type: 'person',
  instruction:
    'On the printer’s screen, open the settings, switch on LAN Only Mode, then Developer Mode.',
};
const printerScreenRemedy: MachineRemedy = {
  type: 'person',
  instruction: 'The printer’s screen tells what to do.',
};

/** Severities by the third word of a diagnosis, from 1. */
const hmsSeverities: readonly (Pick<MachineAlert, 'severity'> & { readonly phrase: string })[] = [
  { severity: 'fatal', phrase: 'reported a fault that stops the printer' },
  { severity: 'serious', phrase: 'reported a serious problem' },
  { severity: 'warning', phrase: 'reported a warning' },
  { phrase: 'has something to say' },
];
const blockedBy = { fatal: 'everything', serious: 'run', warning: 'nothing' } as const;

const damagedCard = 0x0500_402f;
const printErrors: Readonly<Record<number, string>> = {
  [damagedCard]:
    'The microSD card has damaged sector data. Back up readable files, then repair or format the card. Replace it if the printer still cannot read it.',
  [cancelledError]: 'The last print was cancelled.',
};

/** What a report says of problems. Nothing: it doesn't mention them, so those that were known still hold. */
export function printerAlerts(report: Members): readonly MachineAlert[] | undefined {
  // A member that is present counts as a mention even when its value can't be read, so the caller
  // then gets a list, perhaps an empty one.
  if (!('print_error' in report) && !('hms' in report)) return undefined;
  const rows = list(report['hms'], maximumRows);
  const alerts = [printErrorAlert(report['print_error']), ...rows.map(hmsAlert)];
  const byCode = new Map<string, MachineAlert>();
  // Setting a code again keeps its first place in the map but takes the later alert. Rows that
  // gave no alert drop out here.
  for (const alert of alerts) if (alert) byCode.set(alert.code, alert);
  return [...byCode.values()];
}

export function hmsAlert(row: unknown): MachineAlert | undefined {
  const attribute = diagnosticWord(record(row)?.['attr']);
  const number = diagnosticWord(record(row)?.['code']);
  if (attribute === undefined || number === undefined) return undefined;
  const words = [...wordsOf(attribute), ...wordsOf(number)];
  const code = words.join('-');
  const reference = `${helpPages}${words.join('_')}`;
  // This comes before the severity table because that table would call 0500-0500-0001-0007 fatal
  // and point to the printer's screen, not to the setting.
  if (code === developerModeCode) {
    return {
      code,
      severity: 'serious',
      message: 'The printer refused a command from Qiv because Developer Mode is off.',
      reference,
      blocks: 'everything',
      remedies: [developerModeRemedy],
    };
  }
  // The upper half of the number is the third word: 0x0002_0001 gives 2, so index 1, 'serious',
  // which blocks 'run'. A word of 0 or above 4 finds no row and leaves an alert without severity
  // that blocks nothing.
  const row3 = hmsSeverities[(number >>> 16) - 1];
  const { severity, phrase = 'reported a problem' } = row3 ?? {};
  const blocks = severity ? blockedBy[severity] : 'nothing';
  return {
    code,
    ...(severity && { severity }),
    message: diagnosticMessage(attribute, phrase, code),
    reference,
    blocks,
    ...(blocks !== 'nothing' && { remedies: [printerScreenRemedy] }),
  };
}

export function printErrorAlert(value: unknown): MachineAlert | undefined {
  const error = diagnosticWord(value);
  if (error === undefined || error === 0) return undefined; // 0 is how a printer says that all is well
  const code = wordsOf(error).join('-');
  const message = printErrors[error] ?? diagnosticMessage(error, 'reported a print error', code);
  return { code, message, blocks: 'nothing' };
}

function diagnosticMessage(number: number, phrase: string, code: string): string {
  const part = diagnosticParts[number >>> 24] ?? 'The printer';
  return `${part} ${phrase} (${code}).`;
}

function wordsOf(number: number): string[] {
  // Padding keeps the leading zero: 0x0500_402f becomes 0500402F and splits into 0500 and 402F.
  // Without it, the cut would fall one digit late.
  const digits = number.toString(16).toUpperCase().padStart(8, '0');
  return [digits.slice(0, 4), digits.slice(4)];
}
