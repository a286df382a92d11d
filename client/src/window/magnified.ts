const ROUNDING = 0.01; // what may be left once the page has its own size again

/**
 * Two fingers on a text magnify the page. Pictures take fingers for themselves, so once one fills the screen, nothing would
 * lead back. While the page is magnified, they leave two fingers to it.
 */
export function letFingersShrinkPage(): void {
  const seen = visualViewport!;
  const note = () =>
    document.documentElement.classList.toggle('magnified', seen.scale > 1 + ROUNDING);
  note(); // a page that is loaded anew stays magnified
  seen.addEventListener('resize', note);
}
