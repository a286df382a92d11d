import type { Bridge } from './bridge.ts';

/** Keeps the main process informed of the page's route and title, also after the page has died. */
export function reportPlace(bridge: Bridge): void {
  let told = '';
  const report = () => {
    const route = location.pathname + location.search + location.hash;
    const place = { route, title: document.title };
    if (told === JSON.stringify(place)) return;
    told = JSON.stringify(place);
    bridge.reportPlace(place);
  };
  report();
  new MutationObserver(report).observe(document.head, { childList: true, subtree: true });
  window.navigation?.addEventListener('currententrychange', report);
}
