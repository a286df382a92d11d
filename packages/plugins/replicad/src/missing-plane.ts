/** Beginners extrude a drawing at once, and the bare message doesn't lead to the step between. */
export function explainMissingPlane(message: string): string {
  const [, verb] = /\.(extrude|revolve) is not a function$/.exec(message) ?? [];
  if (!verb) return message;
  return `${message}. A drawing needs a place first: ".sketchOnPlane().${verb}(…)".`;
}
