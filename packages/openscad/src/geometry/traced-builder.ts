import type { Manifold } from 'manifold-3d';
import type { Owner } from './owners.ts';
import type { GeometryBuilder } from './builder.ts';
import { closedOf, solidOf, type Geometry } from './kernel.ts';
import type { Color, Shape } from './shapes.ts';
import { turnSolid } from './turned-solids.ts';

/** Where a triangle comes from. */
export interface Origin {
  /** The shape that was marked: "cube" or "difference". */
  readonly name: string;
  readonly owner: Owner | undefined;
  /** Undefined where the model gives no colour. */
  readonly color: Color | undefined;
}

type Context = Omit<Origin, 'name'>;

/** The marks that solids got in earlier renders. They hold as long as what is cached. */
export type OriginKeys = Map<number, string>;

/** The key names the geometry together with the origins in it. */
interface Traced {
  readonly key: string;
  readonly geometry: Geometry;
}

/**
 * Computes a solid whose triangles can be told apart by module and colour: each piece that is all of one origin gets a
 * mark, and the library keeps marks through all operations.
 */
export class TracedBuilder {
  readonly #builder: GeometryBuilder;
  readonly #owners: ReadonlyMap<Shape, Owner>;
  readonly #keys: OriginKeys;
  readonly #origins = new Map<string, Origin>();

  constructor(builder: GeometryBuilder, owners: ReadonlyMap<Shape, Owner>, keys: OriginKeys) {
    this.#builder = builder;
    this.#owners = owners;
    this.#keys = keys;
  }

  build(root: Shape): Manifold {
    const origin = { owner: undefined, color: undefined };
    // The statements of the file get marks of their own, for the names of what they make.
    const { geometry } =
      root.kind === 'union' ? this.#traceParts(root, origin) : this.#trace(root, origin);
    return solidOf(geometry);
  }

  originOf(mark: number): Origin {
    return this.#origins.get(this.#keys.get(mark) ?? '')!;
  }

  #trace(shape: Shape, origin: Context): Traced {
    if (shape.kind === 'module') {
      const owner = this.#owners.get(shape) ?? origin.owner;
      return this.#trace(shape.child, { ...origin, owner });
    }
    if (shape.kind === 'colored') {
      // The outermost colour counts.
      return this.#trace(shape.child, { ...origin, color: origin.color ?? shape.color });
    }
    if (shape.isUniform) return this.#mark(shape, origin);
    if (shape.kind === 'placed') {
      const { key, geometry } = this.#trace(shape.child, origin);
      return {
        key: this.#builder.shorten(`${key} at ${shape.id}`),
        geometry: this.#builder.place(geometry, shape.matrix),
      };
    }
    if (shape.kind === 'made') throw new TypeError('What is made has one origin.');
    return this.#traceParts(shape, origin);
  }

  #traceParts(
    shape: Extract<Shape, { kind: 'union' | 'difference' | 'intersection' }>,
    origin: Context,
  ): Traced {
    return this.#builder.freePlaced(() => {
      const parts = new Map(
        shape.children.flatMap((child) =>
          child.dimension === undefined ? [] : [[child, this.#trace(child, origin)] as const],
        ),
      );
      const key = this.#builder.shorten(
        `${shape.id} of ${[...parts.values()].map((part) => part.key).join()}`,
      );
      const geometry = this.#builder.computed(shape, key, () =>
        this.#builder.combine(shape.kind, 3, shape.children, (child) => parts.get(child)!.geometry),
      );
      return { key, geometry };
    });
  }

  #mark(shape: Shape, origin: Context): Traced {
    const { owner, color } = origin;
    const originKey = `${shape.name} ${owner?.key ?? ''} ${color?.join() ?? ''}`;
    this.#origins.set(originKey, { ...origin, name: shape.name });
    const key = `${shape.id} ${originKey}`;
    const geometry = this.#builder.computed(shape, key, () => {
      const { solid, upright } = closedOf(this.#builder.build(shape));
      const marked = (upright?.solid ?? solid).asOriginal();
      this.#keys.set(marked.originalID(), originKey);
      return upright ? turnSolid(marked, upright.turn) : { dimension: 3, solid: marked };
    });
    return { key, geometry };
  }
}
