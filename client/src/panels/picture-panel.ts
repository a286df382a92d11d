import { isEqual } from '@zorlen/core';
import { element } from '../element.ts';
import { createModelView } from '../geometry/model-view.ts';
import type { Picture } from '../model/offers.ts';

export interface PicturePanel {
  /** Offers the pictures of a model to choose from. */
  offer(pictures: readonly Picture[]): void;
  /** Tells whether there is anything to see. */
  show(picture: Picture, content: Uint8Array | string): Promise<boolean>;
  clear(): void;
}

export interface PicturePanelPlaces {
  readonly choices: HTMLElement;
  readonly canvas: HTMLCanvasElement;
  readonly partLabel: HTMLElement;
  readonly drawing: HTMLImageElement;
}

/** Shows a model as solids or as one of its drawings. */
export function createPicturePanel(
  { choices, canvas, partLabel, drawing }: PicturePanelPlaces,
  choose: (picture: Picture) => void,
): PicturePanel {
  const solids = createModelView(canvas, partLabel);
  let offered: readonly Picture[] = [];

  const showDrawing = (svg: string) => {
    URL.revokeObjectURL(drawing.src);
    // As an image, it can't run scripts that a model may have put there.
    drawing.src = URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }));
  };

  return {
    offer(pictures) {
      if (isEqual(pictures, offered)) return;
      offered = pictures;
      choices.hidden = pictures.length < 2;
      choices.replaceChildren(
        ...pictures.map((picture) =>
          element('button', { type: 'button', onclick: () => choose(picture) }, picture.title),
        ),
      );
    },
    async show(picture, content) {
      const isDrawing = typeof content === 'string';
      canvas.hidden = isDrawing;
      drawing.hidden = !isDrawing;
      drawing.alt = `Drawing “${picture.title}”`;
      for (const [index, choice] of Array.from(choices.children).entries()) {
        choice.ariaPressed = String(isEqual(offered[index], picture));
      }
      if (!isDrawing) return solids.show(content);
      showDrawing(content);
      return true;
    },
    clear() {
      drawing.hidden = true;
      solids.clear();
    },
  };
}
