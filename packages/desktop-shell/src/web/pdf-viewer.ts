/*
 * Zooms and searches a PDF by running scripts in the browser's viewer and reading back what they
 * return. A new search fetches the whole text, turns the matches into names of places with
 * `placesOf`, and has the viewer highlight one of them. Further steps move an index over the names
 * that were kept. The page's own session serves just to clear the selection that fetching the text
 * leaves behind.
 */
import type { BrowserSession } from '../browser/browser-pipe.ts';
import type { FoundText } from './helper-protocol.ts';

/** Drives the browser's viewer of PDF files, as its own scripts do. */
export class PdfViewer {
  readonly #page: BrowserSession;
  #places: string[] = [];
  #current = 0;

  constructor(page: BrowserSession) {
    this.#page = page;
  }

  async zoom(viewer: BrowserSession, factor: number): Promise<void> {
    await evaluate(viewer, `${VIEWER}.viewport.setZoom(${factor})`);
  }

  /** The viewer has no search of its own, but it can give all of the text, and go to a place by its words. */
  async find(
    viewer: BrowserSession,
    text: string,
    { forward, next }: { readonly forward: boolean; readonly next: boolean },
  ): Promise<FoundText> {
    const total = this.#places.length;
    if (next && total > 0) {
      // Wraps at both ends. With 3 places, going back from index 0 gives (0 + 2) % 3 = 2, the last
      // one; adding `total - 1` avoids a negative remainder.
      this.#current = (this.#current + (forward ? 1 : total - 1)) % total;
    } else {
      // Also reached with `next` when the last search found nothing, so the text is read again. A
      // backward search begins at the last place.
      this.#places = text === '' ? [] : placesOf(text, await this.#readText(viewer));
      this.#current = forward ? 0 : Math.max(0, this.#places.length - 1);
    }
    // Undefined where nothing was found. The empty list then removes the former highlight, and
    // `current` is 0.
    const place = this.#places[this.#current];
    const fragments = JSON.stringify(place === undefined ? [] : [place]);
    await evaluate(viewer, `${CONTROLLER}.highlightTextFragments(${fragments})`);
    return { current: place === undefined ? 0 : this.#current + 1, total: this.#places.length };
  }

  async #readText(viewer: BrowserSession): Promise<string> {
    const answer = await evaluate(
      viewer,
      `(async () => {
        ${CONTROLLER}.selectAll();
        const { selectedText } = await ${CONTROLLER}.getSelectedText();
        const { left, top } = ${VIEWER}.plugin_.getBoundingClientRect();
        return { selectedText, left, top };
      })()`,
    );
    const { selectedText, left, top } = answer as Record<'selectedText', string> &
      Record<'left' | 'top', number>;
    // A click beside the paper clears the selection.
    for (const type of ['mousePressed', 'mouseReleased']) {
      const place = { x: left + 1, y: top + 1, button: 'left', clickCount: 1 };
      await this.#page.send('Input.dispatchMouseEvent', { type, ...place });
    }
    return selectedText;
  }
}

const VIEWER = "document.querySelector('pdf-viewer')";
const CONTROLLER = `${VIEWER}.pluginController_`;

async function evaluate(viewer: BrowserSession, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await viewer.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error('This browser can’t do that in a PDF file.');
  return result.value;
}

const MAX_PLACES = 1000;
const MAX_WORDS_BEFORE = 12;

/**
 * Names each place as addresses name a text in a document: by whole words, after as many others as tell the place from
 * all earlier ones.
 */
export function placesOf(wanted: string, text: string): string[] {
  const content = text.split(/\s+/).filter(Boolean).join(' ');
  const searched = content.toLowerCase();
  const target = wanted.trim().toLowerCase().replaceAll(/\s+/g, ' ');
  const places: string[] = [];
  const earlier = new Set<string>();
  if (target === '') return places;
  for (let at = searched.indexOf(target); at >= 0 && places.length < MAX_PLACES;) {
    const start = searched.lastIndexOf(' ', at) + 1;
    // The end of the last word touched. Without a further space, `indexOf` gives -1, the sum is 0,
    // and the end becomes the length of the text.
    const end = (searched.indexOf(' ', at + target.length) + 1 || searched.length + 1) - 1;
    const words = content.slice(start, end);
    const before = content.slice(0, start).trimEnd().split(' ').slice(-MAX_WORDS_BEFORE);
    // Names run from no word before the match to one fewer than `before` holds. At the very start
    // `before` is [''], so there is still one name.
    const names = before.map((_, count) => placeName(before.slice(before.length - count), words));
    // In "a red cat and a big cat", the first "cat" is named `cat`. For the second that name is
    // taken, so it becomes `big-,cat`. If all are taken, the longest has to do.
    places.push(names.find((name) => !earlier.has(name)) ?? names.at(-1)!);
    for (const name of names) earlier.add(name);
    // Goes on after the whole word, so "an" counts once in "banana".
    at = searched.indexOf(target, end);
  }
  return places;
}

function placeName(before: readonly string[], words: string): string {
  // `encodeURIComponent` leaves hyphens as they are, but in a text fragment a hyphen beside the
  // comma marks the words before.
  const encode = (text: string) => encodeURIComponent(text).replaceAll('-', '%2D');
  return before.length === 0 ? encode(words) : `${encode(before.join(' '))}-,${encode(words)}`;
}
