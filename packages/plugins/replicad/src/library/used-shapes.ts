import type { ReplicadLibrary } from './replicad-library.ts';

/** Tells the way out where a model works on a shape that is used up. The library says only that it has been deleted. */
export function explainUsedShapes({ Shape, WrappingObj }: ReplicadLibrary): void {
  const { get, ...wrapped } = Object.getOwnPropertyDescriptor(WrappingObj.prototype, 'wrapped')!;
  Object.defineProperty(WrappingObj.prototype, 'wrapped', {
    ...wrapped,
    get(this: object) {
      try {
        return get!.call(this);
      } catch (error) {
        if (!(this instanceof Shape)) throw error;
        throw new Error(
          'This shape has been used up. Most operations delete their shape; call them on its clone().',
          { cause: error },
        );
      }
    },
  });
}
