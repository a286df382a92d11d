/** The table without one of its members. */
export function withoutMember<T>(
  table: Readonly<Record<string, T>>,
  key: string,
): Record<string, T> {
  return Object.fromEntries(Object.entries(table).filter(([name]) => name !== key));
}
