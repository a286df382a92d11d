type WarningHandler = (warning: string) => void;

let handler: WarningHandler = (warning) => console.warn(warning);

/** Sends all later warnings of the package to `next`. */
export function setWarningHandler(next: WarningHandler): void {
  handler = next;
}

/** Tells the person of something that doesn't stop the operation. */
export function _warn(warning: string): void {
  handler(warning);
}
