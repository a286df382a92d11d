import type { BodyRecord, Rgb } from '@zorlen/nurbs-kernel';

/**
 * A body as the readers of other programs' files find it, before there is a kernel body. STEP and IGES fill it in, and
 * `build.ts` makes a part or a sheet of it.
 */
export interface BodyData extends BodyRecord {
  readonly kind: 'solid' | 'sheet';
  readonly name: string;
  readonly color: Rgb | null;
  /** The name of the product that it belongs to; empty where the file has none. */
  readonly product: string;
  /** How the file calls it, for messages: "#12". */
  readonly entity: string;
  /** How far the file's edges and faces may lie apart, in millimetres. */
  readonly uncertainty: number | null;
}
