import type { Bridge } from './bridge.ts';

/** Gives every address outside the program to the person's own browser. */
export function openLinksOutside(bridge: Bridge): void {
  const openOutside = (address: string | URL) => {
    bridge.send('~open-external', new URL(address, location.href).href);
  };
  window.open = (address) => {
    if (address) openOutside(address);
    return null;
  };
  const followOutside = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || event.defaultPrevented) return;
    const leaves = link.target === '_blank' || new URL(link.href).origin !== location.origin;
    if (!leaves || link.hasAttribute('download')) return;
    event.preventDefault();
    openOutside(link.href);
  };
  document.addEventListener('click', followOutside);
  document.addEventListener('auxclick', (event) => {
    if (event.button === 1) followOutside(event); // the browser would open a tab beside our windows
  });
}
