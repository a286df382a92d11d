const importers = 'importSTEP|importSTL';

/**
 * The library's readers of files give promises. Without `await`, a model fails at whatever it does next with the part, in words
 * that don't lead there.
 */
export function explainForgottenAwait(message: string, code: string): string {
  const direct = new RegExp(`\\b(${importers})\\(\\.\\.\\.\\)`).exec(message)?.[1];
  if (direct) return `${message} Write "(await ${direct}(…))", in an "async" function.`;
  for (const [, name, read] of code.matchAll(
    new RegExp(`\\b(\\w+)\\s*=\\s*(${importers})\\(`, 'g'),
  )) {
    const waits = new RegExp(
      `\\bawait\\b[^;\\n]*\\b${name}\\b|\\b${name}\\.then\\b|\\ball\\w*\\([^;]*\\b${name}\\b`,
    );
    if (waits.test(code)) continue;
    return `${message} Write "${name} = await ${read}(…)", in an "async" function.`;
  }
  return message;
}
