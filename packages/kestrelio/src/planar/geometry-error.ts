/** Exact geometry that can't be built. Operations tell it with their own names in front. */
export class GeometryError extends Error {
  override name = 'GeometryError';
}
