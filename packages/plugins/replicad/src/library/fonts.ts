import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { messageOf, sha256Hex } from '@zorlen/core';
import { copySingleFont } from '@zorlen/core/fonts';
import type { Blueprints } from 'replicad';
import { drawLetters, LOAD_IT, type TextPlacement } from './letters.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

type TextConfig = TextPlacement & { readonly fontFamily?: string | undefined };
type PlaneConfig = NonNullable<Parameters<ReplicadLibrary['sketchText']>[2]>;

/** That of the library's own workbench, so that texts have the same size as there. Its licence lies beside this file. */
const workbenchFont = 'typeface-hk-grotesk/files/HKGrotesk-Regular.woff';

/** What the running model has loaded, by family: where the library keeps it. */
const loaded = new Map<string, string>();

/** The next model has its own fonts, and texts without any are in that of the workbench. */
export function forgetFonts(): void {
  loaded.clear();
}

/** Whether the running model has loaded a font so far. */
export function hasLoadedFonts(): boolean {
  return loaded.size > 0;
}

/**
 * Lets models load fonts as they import them, and each have its own: the library takes no bytes, and keeps the fonts of
 * a process by family. Here it keeps each font once, by its content, since texts are known again by their font.
 */
export function createFontFunctions(library: ReplicadLibrary) {
  async function readFont(bytes: Uint8Array, source: string): Promise<void> {
    const file = copySingleFont(bytes);
    const reading = library.loadFont(file, source, true);
    const font = library.getFont(source);
    if (font) font.file = new Uint8Array(file);
    await reading;
  }

  /** Gives nothing for a family that isn't loaded, except for the default one. */
  const findFont = (family: string): string | undefined => {
    const source = loaded.get(family);
    if (source !== undefined || family !== 'default') return source;
    if (!library.getFont(workbenchFont)) {
      const file = readFileSync(fileURLToPath(import.meta.resolve(workbenchFont)));
      void readFont(file, workbenchFont); // bytes are read before this returns
    }
    return workbenchFont;
  };

  function textBlueprints(text: string, config: TextConfig = {}): Blueprints {
    const family = config.fontFamily ?? 'default';
    const source = findFont(family);
    if (!source) console.warn(`The font "${family}" isn't loaded: the text is in another one.`);
    return drawLetters(library, library.getFont(source ?? findFont('default'))!, text, config);
  }

  return {
    async loadFont(font: string | ArrayBuffer | Uint8Array, family = 'default', force = false) {
      const isAddress = typeof font === 'string';
      const source = isAddress ? font : sha256Hex(new Uint8Array(font));
      try {
        if (!library.getFont(source) || (isAddress && force)) {
          const file = isAddress ? await (await fetch(font)).arrayBuffer() : font;
          await readFont(new Uint8Array(file), source);
        }
      } catch (error) {
        const place = isAddress ? ` from "${font}"` : '';
        throw new Error(`No font can be read${place}: ${messageOf(error)}. Put one ${LOAD_IT}`, {
          cause: error,
        });
      }
      loaded.set(family, source);
      return library.getFont(source)!;
    },
    getFont(family = 'default') {
      const source = findFont(family);
      return source === undefined ? undefined : library.getFont(source);
    },
    textBlueprints,
    drawText: (text: string, config?: TextConfig) =>
      new library.Drawing(textBlueprints(text, config)),
    sketchText(text: string, config?: TextConfig, { plane, origin }: PlaneConfig = {}) {
      const outlines = textBlueprints(text, config);
      return plane instanceof library.Plane
        ? outlines.sketchOnPlane(plane)
        : outlines.sketchOnPlane(plane, origin);
    },
  };
}
