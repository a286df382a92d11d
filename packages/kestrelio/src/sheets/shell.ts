import type { BrepId } from '@zorlen/nurbs-kernel';
import { _Body, type BodyAttributes } from '../bodies/body.ts';
import { attachMethods } from '../kernel/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import type { BrepHandle } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { Face } from '../topology/face.ts';

/** A sheet: faces that need not enclose a volume. */
export class Shell extends _Body {
  /** A sheet over a kernel body, which it takes over. */
  static _wrap(body: BrepId | BrepHandle, attributes?: BodyAttributes): Shell {
    return new Shell(body, attributes);
  }

  override _like(body: BrepId | BrepHandle, attributes?: BodyAttributes): this {
    const { name, color } = this;
    return Shell._wrap(body, { name, color, ...attributes }) as this;
  }
}

declare module '../topology/face.ts' {
  interface Face {
    /** A sheet of this face alone. */
    toShell(): Shell;
  }
}

attachMethods(Face, {
  toShell() {
    void this._owner._brep; // refuses a disposed body
    return Shell._wrap(kernelCall('toShell', () => ext.copy_faces([this._f])));
  },
});
