import { parseSource } from '@zorlen/openscad/parser';

const scadDefinitions = new Set(['assignment', 'functionDefinition', 'module', 'use']);

/**
 * Whether an OpenSCAD file makes something, rather than only defining what others use. An `include` may, too: variants of a
 * model consist of it and other values. Undefined while the file has a mistake.
 */
export function makesShapes(source: string): boolean | undefined {
  try {
    return parseSource(source, 0).some(
      (statement) => !scadDefinitions.has(statement.kind) && !isCheck(statement),
    );
  } catch {
    return undefined;
  }
}

/** Such as `assert(wall > 1);`, which files of sizes have, too. What `echo` says is to be seen. */
function isCheck(statement: ReturnType<typeof parseSource>[number]): boolean {
  return statement.kind === 'instantiation' && statement.name === 'assert' && statement.isBare;
}

/** The library's manual prints its lessons without their import. */
const usesLibrary =
  /^(?:from\s+build123d\b|import\s.*\bbuild123d\b|with\s+Build(?:Part|Sketch|Line)\s*\()/m;
const longText = /(?<![a-z])[a-z]*("""|''')[^]*?\1/gi;
/** Imports, functions, classes, and variables that nothing is called for. What lies within them is indented. */
const onlyHelps =
  /^(?:$|[\s#@)\]}]|(?:from|import|def|async\s+def|class|try|except|else)\b|if\s+TYPE_CHECKING\b|[\w\s,]+(?::[^=]*)?=(?!=)[^(]*$)/;

/** Whether a Python script makes something as it runs, as published models do, or is only there to be imported. */
export function runsAsModel(script: string): boolean {
  if (!usesLibrary.test(script)) return false;
  const lines = script.replaceAll(longText, '').split(/\r?\n/);
  return lines.some((line) => !onlyHelps.test(line));
}

const comment = /\/\*[^]*?(?:\*\/|($))|(?<!:)\/\/.*/g;
const lineComment = /(?<!:)\/\/.*/g;
const pageElement =
  /(?<![\w$])<(?:a|article|body|br|button|canvas|div|footer|form|h[1-6]|head|header|html|iframe|img|input|label|li|link|main|nav|ol|p|pre|section|select|span|strong|style|svg|table|textarea|ul|video)[\s/>]/;
const boardElement = /<(?:board|mountedboard|panel)[\s/>]/;
const circuitSign =
  /<(?:subcircuit|chip|resistor|capacitor|inductor|diode|led|transistor|mosfet|crystal|jumper|connector|pinheader|footprint|net|trace)[\s/>]|\b(?:pcb|sch)[XY]=|["'](?:tscircuit|@tscircuit\/[\w-]+|@tsci\/[\w.-]+)["']/;

/**
 * Whether a script with elements is a circuit to look at: it exports a board, or anything of a circuit as the default.
 * Web pages and the parts of other circuits are written in such files, too.
 */
export function drawsCircuit(script: string): boolean {
  // What begins like a comment and never ends is none, as in accept="image/*". Taking it whole saves looking for an end
  // from each further one.
  const code = script.replaceAll(comment, (part, unended?: string) =>
    unended === undefined ? '' : part.replaceAll(lineComment, ''),
  );
  if (pageElement.test(code)) return false;
  if (boardElement.test(code)) return /\bexport\b/.test(code);
  return circuitSign.test(code) && /\bexport\s+default\b|\bas\s+default\b/.test(code);
}
