import type { ReplicadLibrary } from './replicad-library.ts';

/** What to write comes first: a long message is shown with its first lines only. */
export const wayOnFromUsedShapes =
  'Go on with the new one, as in "const turned = part.rotate(…)", or call the operation on a clone(). translate, rotate, mirror, scale, extrude and others delete what they are called on, and give a new shape';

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
        throw new Error(`This shape has been used up. ${wayOnFromUsedShapes}.`, { cause: error });
      }
    },
  });
}
