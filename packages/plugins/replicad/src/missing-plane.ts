/** Beginners make a drawing solid at once, and the bare message doesn't lead to the steps between. */
export function explainMissingPlane(message: string): string {
  const [, verb] =
    /\.(sketchOnPlane|extrude|revolve|loftWith|sweepSketch) is not a function$/.exec(message) ?? [];
  return verb ? `${message}. ${ways[verb]}` : message;
}

const ways: Readonly<Record<string, string>> = {
  sketchOnPlane:
    'If it is an outline of "draw", end that with ".close()" first, or a path with ".done()".',
  extrude: 'A drawing needs a place first: ".sketchOnPlane().extrude(…)".',
  revolve: 'A drawing needs a place first: ".sketchOnPlane(\'XZ\').revolve(…)".', // around z
  loftWith:
    'A loft leads from one outline without holes to another: ".sketchOnPlane().loftWith(other.sketchOnPlane(\'XY\', 30))".',
  sweepSketch:
    'A sweep begins with its path: "path.sketchOnPlane(\'XZ\').sweepSketch((plane) => outline.sketchOnPlane(plane))".',
};
