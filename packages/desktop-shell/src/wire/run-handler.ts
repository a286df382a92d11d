/** Runs a listener's code, and tells whether it worked. An error in it is written down, and what follows still happens. */
export function runHandler(handler: () => void): boolean {
  try {
    handler();
    return true;
  } catch (error) {
    console.error(error);
    return false;
  }
}
