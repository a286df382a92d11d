import { messageOf, sha256Hex } from '@zorlen/core';
import type { ReplicadLibrary } from './replicad-library.ts';

const HINT =
  'Put one into the project, import it, as in "import font from \'./font.ttf\'", and call "await loadFont(font)".';

/**
 * Lets models load fonts as they import them, and another one after an edit: the library takes no bytes, and keeps the
 * first font of a family as long as the process lives. Where no font is loaded, texts tell how to get one.
 */
export function createFontFunctions(library: ReplicadLibrary) {
  const { getFont, loadFont } = library;
  const sources = new Map<string, string>(); // by family

  const needFont = <Args extends unknown[], Text>(draw: (...args: Args) => Text) =>
    function drawWithFont(...args: Args): Text {
      if (getFont()) return draw(...args);
      throw new Error(`A text needs a font. ${HINT}`);
    };

  return {
    async loadFont(font: string | ArrayBuffer | Uint8Array, family = 'default', force = false) {
      const file = typeof font === 'string' ? font : new Uint8Array(font);
      const isAddress = typeof file === 'string';
      const source = isAddress ? file : sha256Hex(file);
      if (sources.get(family) === source && !(isAddress && force)) return getFont(family);
      try {
        const loaded = await loadFont(isAddress ? file : file.buffer, family, true);
        sources.set(family, source);
        return loaded;
      } catch (error) {
        const place = isAddress ? ` from "${file}"` : '';
        throw new Error(`No font can be read${place}: ${messageOf(error)}. ${HINT}`, {
          cause: error,
        });
      }
    },
    drawText: needFont(library.drawText),
    sketchText: needFont(library.sketchText),
    textBlueprints: needFont(library.textBlueprints),
  };
}
