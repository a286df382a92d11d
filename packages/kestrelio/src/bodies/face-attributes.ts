import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { FaceSelection } from './selection.ts';
import { toRgb } from '../values/colours.ts';
import { _typeName } from '../values/text.ts';
import { _Body, _held, _sameSources } from '../topology/body.ts';

export interface FacesOptions {
  /** Only these faces, not the whole body. */
  faces?: FaceSelection | null;
}
declareOptions<FacesOptions>('_Body.named', 1, ['faces']);
declareOptions<FacesOptions>('_Body.colored', 1, ['faces']);

declare module '../topology/body.ts' {
  interface _Body {
    /** The body, or some of its faces, under another name; null takes it off. */
    named(name: string | null, options?: FacesOptions | null): this;
    /**
     * The body, or some of its faces, in another colour: a name, a text such as "#4682b4", or red,
     * green and blue; null takes it off.
     */
    colored(color: unknown, options?: FacesOptions | null): this;
    /** The body with one colour or one name for all selected faces. */
    _withFaceAttrs(
      what: string,
      faces: FaceSelection,
      colors: readonly (readonly number[])[] | null,
      names: readonly string[] | null,
    ): this;
  }
}

attachMethods(_Body, {
  named(name, options) {
    _opts('_Body.named', options);
    const faces = options?.faces;
    if (!faces) return this._shared({ name });
    if (name !== null && typeof name !== 'string') {
      throw new TypeError(`named: a name is a string, not a ${_typeName(name)}`);
    }
    return this._withFaceAttrs('named', faces, null, [name ?? '']);
  },

  colored(color, options) {
    _opts('_Body.colored', options);
    const faces = options?.faces;
    if (!faces) return this._shared({ color });
    const rgb = color === null ? [] : toRgb(color as never);
    return this._withFaceAttrs('colored', faces, [rgb], null);
  },

  _withFaceAttrs(what, faces, colors, names) {
    const selected = this._ownFaces(faces);
    if (selected.length === 0) throw new RangeError(`${what}: no faces selected`);
    return scope(() => {
      const [copy, copied] = ext.copy_with_map(this._brep, selected, [], []);
      const handle = _held(copy, ({ brep }) => {
        kernelCall(what, () => {
          if (colors) ext.set_face_colors(brep, copied, colors);
          if (names) ext.set_face_names(brep, copied, names);
        });
      });
      // The shape is the same, and so is what is known of it.
      const { sound, props, tags, shells } = this._h;
      Object.assign(handle, { sound, props, tags, shells });
      _sameSources(this._h, handle);
      return this._like(handle);
    });
  },
});
