import { guardNativeCalls, type NativeObject, type OpenCascadeInstance } from '@zorlen/opencascade';

/**
 * An outline takes tens of thousands of calls to its points and curves, a third of whose time guards would add. What
 * finds and joins them is guarded, and so are the few classes that refuse some values.
 */
const outlineClasses = /^(?:gp|Bnd)_(?!Circ|Dir|Elips).*2d$|^Geom2d_/;

/** Guards what the library calls. `note` is told of every native object that it gets. */
export function guardLibraryCalls(
  oc: OpenCascadeInstance,
  note: (object: NativeObject) => void,
): void {
  allowSecondDelete(oc.gp_Pnt.prototype);
  guardNativeCalls(oc, note, outlineClasses);
}

/** The library deletes what it has wrapped once nobody refers to it any more, whether it's still there or not. */
function allowSecondDelete(prototype: object): void {
  const base = Object.getPrototypeOf(prototype) as Required<NativeObject> & Disposable;
  const free = base.delete;
  base.delete = function (this: Required<NativeObject>) {
    if (!this.isDeleted()) free.call(this);
  };
  base[Symbol.dispose] = base.delete;
}
