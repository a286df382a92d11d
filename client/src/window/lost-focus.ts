/**
 * Keeps the focus near its place when its element vanishes or is switched off, such as a button that was pressed. Browsers
 * give it to the whole page then, and whoever works by keyboard begins anew.
 */
export function keepFocusNear(): void {
  addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return;
    const around = [...placesAround(target)];
    requestAnimationFrame(() => {
      const isThere = target.checkVisibility() && !target.matches(':disabled');
      if (isThere || document.activeElement !== document.body) return;
      const place = around.find((one) => one.isConnected && one.checkVisibility());
      // Of a panel that has a field to go on from, the beginning may be far away, as that of a long chat is.
      const field = place?.querySelector<HTMLElement>('[data-takes-focus]');
      // The window begins there, also when a project takes the place of another or of the start page.
      (field ?? place ?? document.querySelector<HTMLElement>('#open-folder'))?.focus();
    });
  });
}

function* placesAround(element: HTMLElement): Generator<HTMLElement> {
  for (let place = element.parentElement; place; place = place.parentElement) {
    if (place.hasAttribute('tabindex')) yield place;
  }
}
