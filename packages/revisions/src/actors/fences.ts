import { createKeyedQueue } from '@zorlen/core';

declare const held: unique symbol;

/** Proof of having the fence of a checkout. Whatever needs the fence takes this, and doesn't ask for it again. */
export interface HeldFence {
  readonly checkoutId: string;
  readonly [held]: true;
}

export type Fences = <Result>(
  checkoutId: string,
  operation: (fence: HeldFence) => Promise<Result>,
) => Promise<Result>;

/** Lets one operation at a time write the files of a checkout, in the order they asked. */
export function createFences(): Fences {
  const inOrder = createKeyedQueue();
  return (checkoutId, operation) =>
    inOrder(checkoutId, () => operation({ checkoutId } as HeldFence));
}
