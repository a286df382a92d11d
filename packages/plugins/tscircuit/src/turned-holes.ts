const propertiesField = '_parsedProps';
const transformMethod = '_computePcbGlobalTransformBeforeLayout';

interface Hole {
  [propertiesField]: Readonly<Record<string, unknown>>;
  [transformMethod](): { readonly a: number; readonly b: number };
  doInitialPcbPrimitiveRender(): void;
}

/** What the circuit compiler makes of each `<hole>`. */
export interface HoleClass {
  readonly prototype: Hole;
}

const corrected = new WeakSet<HoleClass>();

/** The compiler turns long holes with round ends only. Others stay as they were, across what they are made for. */
export function turnHoles(holeClass: HoleClass): void {
  if (corrected.has(holeClass)) return;
  corrected.add(holeClass);
  const { prototype } = holeClass;
  const place = prototype.doInitialPcbPrimitiveRender;
  prototype.doInitialPcbPrimitiveRender = function (this: Hole) {
    const properties = this[propertiesField];
    const { shape, width, height } = properties;
    const { a, b } = this[transformMethod]();
    const isAcross = Math.abs(a) < 1e-6 * Math.abs(b);
    if (!isAcross || (shape !== 'rect' && shape !== 'oval')) return place.call(this);
    this[propertiesField] = { ...properties, width: height, height: width };
    try {
      place.call(this);
    } finally {
      this[propertiesField] = properties;
    }
  };
}
