/** Beginners make a drawing solid at once, and the bare message doesn't lead to the steps between. */
export function explainMissingPlane(message: string): string {
  const [, verb] = /\.(sketchOnPlane|extrude|revolve) is not a function$/.exec(message) ?? [];
  return verb ? `${message}. ${ways[verb]}` : message;
}

const ways: Readonly<Record<string, string>> = {
  sketchOnPlane: 'If it is an outline of "draw", end that with ".close()" first.',
  extrude: 'A drawing needs a place first: ".sketchOnPlane().extrude(…)".',
  revolve: 'A drawing needs a place first: ".sketchOnPlane(\'XZ\').revolve(…)".', // around z
};
