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

/** The compiler turns long holes only if they are pills. Others stay as they were, across what they are made for. */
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
    const isAslant = !isAcross && Math.abs(b) > 1e-6 * Math.abs(a);
    if (isAslant && shape === 'oval') this[propertiesField] = { ...properties, shape: 'pill' };
    else if (isAcross && (shape === 'rect' || shape === 'oval')) {
      this[propertiesField] = { ...properties, width: height, height: width };
    }
    try {
      place.call(this);
    } finally {
      this[propertiesField] = properties;
    }
  };
}
