// What the sandbox runtime answers for a command: a shell, "-c" and one line that starts the sandbox. Whoever changes
// that line has to know its form exactly, so anything else is refused.

export type SandboxVector = readonly [shell: string, option: '-c', line: string];

export function isSandboxVector(vector: readonly string[]): vector is SandboxVector {
  return vector.length === 3 && vector[1] === '-c' && !!vector[2];
}

/** How the line of a sandbox on macOS names its profile, up to the profile's second statement. */
export const seatbeltMarker = "/usr/bin/sandbox-exec -p '(version 1)";

export type SeatbeltProfile =
  | { readonly status: 'found'; /** Where its closing quote stands. */ readonly end: number }
  | { readonly status: 'not-one' | 'not-closed' };

/** Finds the end of the profile that a line passes, where rules can be added. */
export function findSeatbeltProfile(line: string, marker = seatbeltMarker): SeatbeltProfile {
  const start = line.indexOf(marker);
  if (start < 0 || line.includes(marker, start + 1)) return { status: 'not-one' };
  const quotedQuote = `'"'"'`; // how a shell word holds a quote
  let end = line.indexOf("'", start + marker.length);
  while (end >= 0 && line.startsWith(quotedQuote, end)) {
    end = line.indexOf("'", end + quotedQuote.length);
  }
  return end < 0 ? { status: 'not-closed' } : { status: 'found', end };
}
