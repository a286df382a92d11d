/** Returns what follows the prefix in the name of a tool. Undefined for tools of other servers. */
export function servedName(prefix: string, name: unknown): string | undefined {
  return typeof name === 'string' && name.startsWith(prefix)
    ? name.slice(prefix.length)
    : undefined;
}
