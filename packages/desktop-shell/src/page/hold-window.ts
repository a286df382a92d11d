/** Has the browser ask the person before the page goes away. */
export function holdWindow(hold: boolean): void {
  if (hold) addEventListener('beforeunload', preventUnload);
  else removeEventListener('beforeunload', preventUnload);
}

function preventUnload(event: Event): void {
  event.preventDefault();
}
