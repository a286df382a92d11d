import { _Body, _held, _sameSources } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { Shell } from '../bodies/shell.ts';
import { Sketch } from '../bodies/sketch.ts';
import { Part } from '../bodies/part.ts';

declare module '../topology/body.ts' {
  interface _Body {
    /**
     * A copy with its gaps and tolerances repaired, mostly for bodies that were read from files. A sheet
     * that closes around a volume comes back as a part.
     */
    heal(): this | Part;
  }
}

attachMethods(_Body, {
  heal() {
    return scope(() => {
      const handle = _held(this._copyBrep(), ({ brep }) =>
        kernelCall('heal', () => k.heal_brep(brep)),
      );
      _sameSources(this._h, handle);
      const healed = this._like(handle);
      if (!(healed instanceof Shell) || healed instanceof Sketch) return healed;
      if (!k.brep_is_manifold_solid(healed._brep)) return healed;
      const solid = Part._wrap(healed._copyBrep(), { name: this.name, color: this.color });
      solid._h.imported = this._h.imported;
      return solid._solidProblem() === null ? solid : healed;
    });
  },
});
