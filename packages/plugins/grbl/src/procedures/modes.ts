import { decimal } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import { reportScale } from '../state/settings.ts';
import type { GrblActivity } from '../controller/activity.ts';

/** How the parser reads the next line of a program. */
export interface ParserModes {
  /** "M3" or "M4" while the router turns. */
  readonly router: string | undefined;
  /** False when the next line would be read in other modes than before. */
  restore(): Promise<boolean>;
}

/**
 * Reads the parser's modes and changes to millimetres. What a procedure sends between two lines of a program
 * must leave the modes as they were: the program goes on by them.
 */
export async function beginInMillimetres(
  controller: GrblController,
  activity: GrblActivity,
): Promise<ParserModes | undefined> {
  controller.tell({ type: 'forget', what: 'parserWords' });
  const read = await controller.send('$G');
  const words = controller.parserWords;
  // Noise may have swallowed the modes, though not the "ok" behind them.
  const isComplete = [
    ['G20', 'G21'],
    ['G90', 'G91'],
    ['M3', 'M4', 'M5'],
  ].every((group) => group.some((word) => words.includes(word)));
  if (read.type !== 'ok' || !isComplete || !activity.isBusy) return undefined;
  const set = await controller.send('G21G94');
  if (set.type !== 'ok') return undefined;
  return {
    router: words.find((word) => word === 'M3' || word === 'M4'),
    async restore() {
      for (const line of restoringLines(words, reportScale(controller.settings))) {
        // Locked by an alarm, the controller takes no mode: then it gets known ones once it is unlocked.
        if (!activity.isBusy || (await controller.send(line)).type !== 'ok') {
          controller.tell({ type: 'modesLost' });
          return false;
        }
      }
      return true;
    },
  };
}

/** An arc can't be restored without moving along one: whoever feeds the program sees to that. */
function restoringLines(words: readonly string[], scale: number): string[] {
  const has = (word: string) => words.includes(word);
  const feed = Number(words.find((word) => word.startsWith('F'))?.slice(1) ?? 0) * scale;
  const isCutting = feed > 0 && ['G1', 'G2', 'G3'].some(has);
  return [
    feed > 0 ? `G21G94F${decimal(feed)}` : 'G21G94',
    `${has('G20') ? 'G20' : 'G21'}${has('G91') ? 'G91' : 'G90'}${isCutting ? 'G1' : 'G0'}`,
    ...(has('G93') ? ['G93'] : []),
  ];
}
