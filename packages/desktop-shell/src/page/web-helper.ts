/*
 * Makes up for what a browser without a window can't show or be asked. Pointer shapes and pressed
 * drop-down lists go out as JSON notices through `qivTell`, while choosing an option, finding text
 * and zooming come in through the global `qivHelper`. A pressed list is remembered in `openList`,
 * so `choose` does nothing until one has been taken. A search likewise keeps its places and the
 * current one, from which the next call steps on.
 */
import type { HelperNotice, WebHelper } from '../web/helper-protocol.ts';

// Runs first in each document of the web, see `src/web/helper-protocol.ts`.

declare const qivTell: (notice: string) => void;

const tell = (notice: HelperNotice) => qivTell(JSON.stringify(notice));

// The mouse pointer: nobody sees the one of a browser without a window.

let shownCursor = '';

addEventListener('mousemove', tellCursor, { capture: true, passive: true });

function tellCursor(event: MouseEvent): void {
  const wanted = event.target instanceof Element ? getComputedStyle(event.target).cursor : 'auto';
  // `auto` names no shape, so it is worked out here: `text` over text or a field, `default`
  // elsewhere.
  const cursor = wanted === 'auto' ? (isOverText(event) ? 'text' : 'default') : wanted;
  if (cursor !== shownCursor) tell({ type: 'cursor', cursor });
  shownCursor = cursor;
}

function isOverText({ clientX, clientY, target }: MouseEvent): boolean {
  if (target instanceof Element && target.matches('input, textarea, [contenteditable]'))
    return true;
  // The nearest caret position may belong to a text that the pointer is only beside, such as the
  // blank after a short line. So the boxes of that text are compared with the pointer too.
  const node = document.caretPositionFromPoint(clientX, clientY)?.offsetNode;
  if (node?.nodeType !== Node.TEXT_NODE) return false;
  const range = new Range();
  range.selectNodeContents(node);
  return Array.from(range.getClientRects()).some(
    ({ left, right, top, bottom }) =>
      clientX >= left && clientX <= right && clientY >= top && clientY <= bottom,
  );
}

// Drop-down lists: the browser would draw them in windows of their own, which nobody sees either.

let openList: HTMLSelectElement | undefined;

addEventListener('mousedown', (event) => event.button === 0 && takeList(event), true);
addEventListener(
  'keydown',
  (event) => {
    const opens =
      event.key === ' ' || event.key === 'Enter' || (event.altKey && event.key === 'ArrowDown');
    if (opens) takeList(event);
  },
  true,
);

function takeList(event: Event): void {
  const list = event.composedPath().find((node) => node instanceof HTMLSelectElement);
  // Lists with several choices or rows are drawn within the page, so the browser keeps them.
  if (!list || list.multiple || list.size > 1 || list.disabled) return;
  // Keeps the browser's own list shut, but also keeps a mouse press from moving the focus, hence
  // the call after it.
  event.preventDefault();
  list.focus();
  openList = list;
  const { x, y, width, height } = list.getBoundingClientRect();
  const options = Array.from(list.options, (option) => {
    const parent = option.parentElement;
    const group = parent instanceof HTMLOptGroupElement ? parent : undefined;
    return {
      label: option.label,
      disabled: option.disabled || group?.disabled === true,
      ...(group && { group: group.label }),
    };
  });
  tell({ type: 'list', list: { x, y, width, height, options, chosen: list.selectedIndex } });
}

function choose(option: number): void {
  if (!openList?.isConnected || openList.selectedIndex === option) return;
  openList.selectedIndex = option;
  // Setting `selectedIndex` by script fires no events, so without these the page wouldn't notice
  // the choice.
  for (const type of ['input', 'change']) {
    openList.dispatchEvent(new Event(type, { bubbles: true }));
  }
}

// Text that is looked for

const MAX_FOUND = 10_000;

const marks = new CSSStyleSheet();
marks.replaceSync(`
  ::highlight(qiv-found) { color: black; background: #ffe08a; }
  ::highlight(qiv-current) { color: black; background: #ff9632; }`);
let found: Range[] = [];
let current = 0;

const find: WebHelper['find'] = (text, forward, next) => {
  if (next && found.length > 0) {
    // Wraps at both ends: with 5 places, going back from 0 gives (0 + 4) % 5 = 4.
    current = (current + (forward ? 1 : found.length - 1)) % found.length;
  } else {
    found = text === '' ? [] : placesOf(text.toLowerCase());
    current = forward ? 0 : Math.max(0, found.length - 1);
  }
  if (!document.adoptedStyleSheets.includes(marks)) document.adoptedStyleSheets.push(marks);
  const place = found[current];
  CSS.highlights.set('qiv-found', new Highlight(...found));
  CSS.highlights.set('qiv-current', new Highlight(...(place ? [place] : [])));
  place?.startContainer.parentElement?.scrollIntoView({ block: 'center', inline: 'nearest' });
  return { current: place ? current + 1 : 0, total: found.length };
};

function placesOf(text: string): Range[] {
  const places: Range[] = [];
  const nodes = document.createTreeWalker(
    document.body,
    NodeFilter.SHOW_TEXT,
    ({ parentElement }) =>
      parentElement?.checkVisibility() ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_REJECT,
  );
  while (nodes.nextNode() && places.length < MAX_FOUND) {
    const node = nodes.currentNode;
    const content = (node.nodeValue ?? '').toLowerCase();
    // Goes on behind each match, so `aa` is found in `aaaa` at 0 and 2. An empty text would match
    // forever without moving on; `find` keeps it out.
    for (let at = content.indexOf(text); at >= 0; at = content.indexOf(text, at + text.length)) {
      const range = new Range();
      range.setStart(node, at);
      range.setEnd(node, at + text.length);
      places.push(range);
    }
  }
  return places;
}

function zoom(factor: number): void {
  if (document.contentType === 'application/pdf') return; // its viewer does it
  document.documentElement.style.zoom = String(factor);
}

Object.assign(globalThis, { qivHelper: { choose, find, zoom } satisfies WebHelper });
