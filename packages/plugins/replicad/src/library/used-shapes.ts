import type { ReplicadLibrary } from './replicad-library.ts';

export const wayOnFromUsedShapes =
  'translate, rotate, mirror, scale, extrude and others delete what they are called on, and give a new shape. Go on with that, as in "const turned = part.rotate(…)", or call them on a clone()';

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
