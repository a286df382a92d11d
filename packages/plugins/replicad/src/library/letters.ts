import { shapeLine, type ShapedLetter } from '@zorlen/core/fonts';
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
  const composed = text.normalize('NFC').replaceAll(/\p{Variation_Selector}/gu, '');
  const visible = composed.replaceAll(/[\p{Bidi_Control}\p{Join_Control}]/gu, '');
  const missing = new Set(visible).values().filter((letter) => font.charToGlyphIndex(letter) === 0);
  const unknown = [...missing].join('');
  if (unknown) {
    console.warn(`The font has no ${quotedCharacters(unknown)}. Put one that has them ${LOAD_IT}`);
  }
  // Models rely on it that "startX" moves a text to the left, as the library has it.
  const [x, y] = [-startX, -startY];
  const shaped = shapeLine(composed, font);
  const commands = shaped
    ? commandsOf(font, shaped, x, y, fontSize)
    : font.getPath(visible, x, y, fontSize).commands;
  return toGroup(library, fillOutlines(library, [...drawOutlines(library, commands)]));
}

function* commandsOf(
  font: Font,
  letters: readonly ShapedLetter[],
  x: number,
  y: number,
  size: number,
): Generator<PathCommand> {
  const scale = size / font.unitsPerEm;
  for (const { advance, glyphs } of letters) {
    for (const glyph of glyphs) {
      const place = [x + glyph.x * scale, y - glyph.y * scale] as const;
      yield* font.glyphs.get(glyph.index).getPath(...place, size).commands;
    }
    x += advance * scale;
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
