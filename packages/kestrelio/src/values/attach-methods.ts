/**
 * Gives a class methods and getters that are written in a file further up, so that imports run one way
 * although edges, faces and parts need each other. The file that attaches declares them too, and
 * editors then show them like all others:
 *
 *     declare module '../topology/edge.ts' {
 *       interface Edge {
 *         trim(from: number, to: number): Edge;
 *       }
 *     }
 *     attachMethods(Edge, { trim(from, to) { return this._piece(…); } });
 *
 * They are there as soon as `index.ts` is loaded, which therefore names every such file.
 */
export function attachMethods<Instance extends object>(
  target: { readonly name: string; readonly prototype: Instance },
  methods: Partial<Instance> & ThisType<Instance>,
): void {
  for (const [name, descriptor] of Object.entries(Object.getOwnPropertyDescriptors(methods))) {
    if (Object.hasOwn(target.prototype, name)) {
      throw new Error(`${target.name}.${name} is written twice`);
    }
    Object.defineProperty(target.prototype, name, { ...descriptor, enumerable: false });
  }
}
