/** Beginners make a drawing solid at once, and the bare message doesn't lead to the steps between. */
export function explainMissingPlane(message: string): string {
  // For "outline.revolve is not a function" the verb is "revolve". A message that ends otherwise
  // doesn't match, and its verb stays empty.
  const [, verb = ''] = /\.(\w+) is not a function$/.exec(message) ?? [];
  // Verbs such as "toString" or "constructor" would be found on the object's prototype without
  // this check for own keys.
  const way = Object.hasOwn(ways, verb) ? ways[verb] : undefined;
  return way ? `${message}. ${way}` : message;
}

const solidFirst = 'Make a sketch solid first: ".extrude(…)". Of a list, take one of its shapes.';

/**
 * Keys are the bare names of methods, as they stand before "is not a function".
 */
const ways: Readonly<Record<string, string>> = {
  sketchOnPlane:
    'If it is an outline of "draw", end that with ".close()" first, or a path with ".done()".',
  extrude: 'A drawing needs a place first: ".sketchOnPlane().extrude(…)".',
  revolve: 'A drawing needs a place first: ".sketchOnPlane(\'XZ\').revolve(…)".', // around z
  loftWith:
    'A loft leads from one outline without holes to another: ".sketchOnPlane().loftWith(other.sketchOnPlane(\'XY\', 30))".',
  sweepSketch:
    'A sweep begins with its path: "path.sketchOnPlane(\'XZ\').sweepSketch((plane) => outline.sketchOnPlane(plane))".',
  cut: solidFirst,
  fuse: solidFirst,
  intersect: solidFirst,
  fillet: solidFirst,
  chamfer: solidFirst,
  shell: solidFirst,
};
