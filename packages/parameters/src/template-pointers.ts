import { formatPointer, memberAt, parsePointer } from '@zorlen/core';

/** The places in a tree that a pointer with "*" segments stands for; any other pointer stands for itself. */
export function concretePointers(tree: unknown, template: string): string[] {
  const segments = parsePointer(template);
  if (!segments?.includes('*')) return [template];
  let places: { readonly path: string[]; readonly value: unknown }[] = [{ path: [], value: tree }];
  for (const segment of segments) {
    places = places.flatMap(({ path, value }) => {
      const indices = Array.isArray(value) ? value.map((_, index) => String(index)) : [];
      return (segment === '*' ? indices : [segment])
        .map((key) => ({ path: [...path, key], value: memberAt(value, key) }))
        .filter((place) => place.value !== undefined);
    });
  }
  return places.map(({ path }) => formatPointer(path));
}
