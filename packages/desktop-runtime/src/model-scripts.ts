const importsLibrary = /^(?:from\s+build123d\b|import\s.*\bbuild123d\b)/m;
const longText = /[a-z]*("""|''')[^]*?\1/gi;
/** Imports, functions, classes, and variables that nothing is called for. What lies within them is indented. */
const onlyHelps =
  /^(?:$|[\s#@)\]}]|(?:from|import|def|async\s+def|class|try|except|else)\b|if\s+TYPE_CHECKING\b|[\w\s,]+(?::[^=]*)?=(?!=)[^(]*$)/;

/** Whether a Python script makes something as it runs, as published models do, or is only there to be imported. */
export function runsAsModel(script: string): boolean {
  if (!importsLibrary.test(script)) return false;
  const lines = script.replaceAll(longText, '').split(/\r?\n/);
  return lines.some((line) => !onlyHelps.test(line));
}
