/**
 * Calls back when an element takes other pixels of the screen, until the returned function is called. A window that moves
 * to a finer screen changes them without changing the element's size; not all browsers can tell that.
 */
export function observePixels(element: Element, onChange: () => void): () => void {
  const observer = new ResizeObserver(onChange);
  try {
    observer.observe(element, { box: 'device-pixel-content-box' });
  } catch {
    observer.observe(element);
  }
  return () => observer.disconnect();
}
