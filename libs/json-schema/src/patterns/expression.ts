/** Unicode rules are the better ones, but older expressions aren't always sound by them. */
export function compileExpression(source: string): RegExp | undefined {
  return compile(source, 'u') ?? compile(source, '');
}

function compile(source: string, flags: string): RegExp | undefined {
  try {
    return new RegExp(source, flags);
  } catch {
    return undefined;
  }
}
