let isLost = false;

/** Has the browser ask the person before the page goes away. */
export function holdWindow(hold: boolean): void {
  if (hold && !isLost) addEventListener('beforeunload', preventUnload);
  else removeEventListener('beforeunload', preventUnload);
}

/** There is nobody left to save for, whatever still fails in the page. */
export function letWindowGo(): void {
  isLost = true;
  holdWindow(false);
}

function preventUnload(event: Event): void {
  event.preventDefault();
}
