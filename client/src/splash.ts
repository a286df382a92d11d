/** Removes the picture that the window began with, once the page shows the model itself or knows better. */
export function endSplash(): void {
  document.getElementById('splash')?.remove();
}
