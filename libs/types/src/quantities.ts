// Units and quantities as records: what packages exchange, store and compare. `@zorlen/units`
// makes and checks them.

/** The answer of every operation on units and quantities; bad input is a result, never an error. */
export type QuantityResult<Value> = QuantitySuccess<Value> | QuantityRefusal;

export interface QuantitySuccess<Value> {
  readonly status: 'success';
  readonly value: Value;
}

export interface QuantityRefusal {
  /**
   * "invalid": the input is wrong. "unsupported": it is well formed, but outside what is executed.
   * "indeterminate": its meaning is not known well enough.
   */
  readonly status: 'invalid' | 'unsupported' | 'indeterminate';
  readonly diagnostic: QuantityDiagnostic;
}

export interface QuantityDiagnostic {
  readonly code: QuantityDiagnosticCode;
  readonly message: string;
  /** The part of a typed text that the diagnostic is about. */
  readonly span?: { readonly start: number; readonly end: number };
}

export type QuantityDiagnosticCode =
  | 'CONSTRAINT_VIOLATION'
  | 'DIMENSION_MISMATCH'
  | 'KIND_MISMATCH'
  | 'METADATA_CONFLICT'
  | 'NUMERIC_OVERFLOW'
  | 'NUMERIC_UNDERFLOW'
  | 'REPRESENTATION_UNSUPPORTED'
  | 'RESOURCE_LIMIT'
  | 'SEMANTICS_UNRESOLVED'
  | 'SPACE_MISMATCH'
  | 'UNIT_INVALID'
  | 'UNIT_UNSUPPORTED';

/** Exponents over the SI base quantities; units are convertible exactly when these agree. */
export interface SiDimension {
  readonly length: number;
  readonly mass: number;
  readonly time: number;
  readonly electricCurrent: number;
  readonly temperature: number;
  readonly amountOfSubstance: number;
  readonly luminousIntensity: number;
}

/** Exponents over the unit library's own base; unlike SI, it tells angles from plain ratios. */
export interface ProviderDimension {
  readonly length: number;
  readonly time: number;
  readonly mass: number;
  readonly angle: number;
  readonly temperature: number;
  readonly charge: number;
  readonly luminousIntensity: number;
  readonly amountOfSubstance: number;
}

/** A UCUM code that the system executes. Compared by value, never by identity. */
export interface AdmittedUnit {
  readonly code: string;
  readonly dimension: SiDimension;
  readonly providerDimension: ProviderDimension;
  /** "affine-point": a scale with an offset, such as that of Celsius. */
  readonly classification: 'linear' | 'affine-point';
  /** The quotient of two scales of one dimension is the factor between the two units. */
  readonly scale: number;
  readonly profile: string;
}

/** The unit of a product, quotient, power or root of quantities. */
export interface DerivedUnit {
  readonly code: string;
  readonly dimension: SiDimension;
  readonly classification: 'derived';
  readonly expression: UnitExpression;
  readonly scale: number;
  readonly profile: string;
}

/** How a derived unit came about; its leaves are UCUM codes. */
export type UnitExpression =
  | string
  | {
      readonly operator: 'multiply' | 'divide';
      readonly left: UnitExpression;
      readonly right: UnitExpression;
    }
  | {
      readonly operator: 'power' | 'root';
      readonly operand: UnitExpression;
      readonly exponent: number;
    };

/** An amount, a position on a scale with an origin, or the distance between two positions. */
export type QuantitySpace = 'linear' | 'point' | 'difference';

export type NumericRepresentation = 'decimal' | 'binary64' | 'safe-integer';

/** A number with its unit and its meaning. */
export interface Quantity {
  /** Text for the representation "decimal", which is kept but not computed with; else a number. */
  readonly value: number | string;
  readonly representation?: NumericRepresentation;
  readonly unit: AdmittedUnit | DerivedUnit;
  /** A quantity kind's URI, one of `quantityKinds` where its meaning is known. */
  readonly kind?: string;
  readonly space: QuantitySpace;
  /** The origin that a point is measured from. */
  readonly reference?: string;
  readonly assumptions: readonly string[];
  /** Present after a conversion. */
  readonly numericProvenance?: NumericProvenance;
}

export interface NumericProvenance {
  readonly source: string;
  readonly factor: number;
  readonly behavior: 'binary64-rounded';
}
