/**
 * Scripts that needn't be modules may assign to names that nobody has declared, and published models do. Says what to do
 * where the message is that of such a name and the model's code assigns to it.
 */
export function explainUndeclaredName(message: string, code = ''): string {
  const [, name] = /^([\w$]+) is not defined$/.exec(message) ?? [];
  if (name === undefined) return message;
  const word = String.raw`(?<![\w$.])${name.replaceAll('$', String.raw`\$`)}`;
  const assignment = new RegExp(String.raw`${word}\s*=(?![=>])|\bfor\s*\(${word}\s+(?:in|of)\b`);
  return assignment.test(code) ? `${message}. Declare it first: let ${name};` : message;
}
