/**
 * Elements forget how far they were scrolled when they leave the document, as the content of a hidden tab does. The
 * returned function scrolls them back.
 */
export function keepScrollPositions(content: HTMLElement): () => void {
  const positions = new Map<Element, { readonly left: number; readonly top: number }>();
  content.addEventListener(
    'scroll',
    ({ target }) => {
      if (!(target instanceof Element) || !target.isConnected) return;
      positions.set(target, { left: target.scrollLeft, top: target.scrollTop });
    },
    { capture: true, passive: true },
  );
  return () => {
    for (const [element, { left, top }] of positions) {
      if (content.contains(element)) element.scrollTo({ left, top, behavior: 'instant' });
      else positions.delete(element);
    }
  };
}
