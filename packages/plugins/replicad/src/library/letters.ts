import { joinWhereNeeded, piecesFromLeft, warningOfMarks } from '@zorlen/core/letter-order';
import { quotedCharacters } from '@zorlen/core/quoted-text';
import type { Blueprint, Blueprints, Point2D } from 'replicad';
import { toGroup } from './drawings/areas.ts';
import { fillOutlines } from './drawings/filling.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

type Font = NonNullable<ReturnType<ReplicadLibrary['getFont']>>;
type PathCommand = ReturnType<Font['getPath']>['commands'][number];

/** How messages go on that say to put a font somewhere. */
export const LOAD_IT =
  'into the project, import it, as in "import font from \'./font.ttf\'", and call "await loadFont(font)".';

export interface TextPlacement {
  readonly startX?: number | undefined;
  readonly startY?: number | undefined;
  readonly fontSize?: number | undefined;
}

/**
 * Draws a text as its font fills it. The library itself refuses fonts whose letters have single points, and takes
 * outlines that overlap, as an accent may its letter, for holes.
 */
export function drawLetters(
  library: ReplicadLibrary,
  font: Font,
  text: string,
  { startX = 0, startY = 0, fontSize = 16 }: TextPlacement = {},
): Blueprints {
  // Accents that are letters of their own would stand behind theirs. The variation selector of an emoji would be a box.
  const letters = text.normalize('NFC').replaceAll(/\p{Variation_Selector}/gu, '');
  const composed = joinWhereNeeded(letters, font);
  const missing = new Set(composed.replaceAll(/[\p{Bidi_Control}\p{Join_Control}]/gu, ''))
    .values()
    .filter((letter) => font.charToGlyphIndex(letter) === 0);
  const unknown = [...missing].join('');
  if (unknown) {
    console.warn(`The font has no ${quotedCharacters(unknown)}. Put one that has them ${LOAD_IT}`);
  } else {
    const warning = warningOfMarks(composed);
    if (warning) console.warn(warning);
  }
  // Models rely on it that "startX" moves a text to the left, as the library has it.
  const commands = commandsOf(font, composed, -startX, -startY, fontSize);
  return toGroup(library, fillOutlines(library, [...drawOutlines(library, commands)]));
}

/** The font library draws a text in one piece, and would move what stands between two words of Arabic. */
function* commandsOf(font: Font, text: string, x: number, y: number, size: number) {
  for (const piece of piecesFromLeft(text)) {
    yield* font.getPath(piece, x, y, size).commands;
    x += font.getAdvanceWidth(piece, size);
  }
}

function* drawOutlines(
  { BlueprintSketcher }: ReplicadLibrary,
  commands: Iterable<PathCommand>,
): Generator<Blueprint> {
  let pen = new BlueprintSketcher();
  let isEmpty = true;
  for (const command of commands) {
    if (command.type === 'M') pen = new BlueprintSketcher([command.x, -command.y]);
    if (command.type === 'Z' || command.type === 'M') {
      if (command.type === 'Z' && !isEmpty) yield pen.close();
      isEmpty = true;
      continue;
    }
    const end: Point2D = [command.x, -command.y];
    const [x, y] = pen.penPosition;
    if (Math.hypot(end[0] - x, end[1] - y) < 1e-9) continue;
    isEmpty = false;
    if (command.type === 'L') pen.lineTo(end);
    else if (command.type === 'Q') pen.quadraticBezierCurveTo(end, [command.x1, -command.y1]);
    else pen.cubicBezierCurveTo(end, [command.x1, -command.y1], [command.x2, -command.y2]);
  }
}
