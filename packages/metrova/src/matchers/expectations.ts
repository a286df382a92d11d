/*
 * Checks what a test writes into an assertion, and derives the types of the matchers from the same
 * schemas. A table maps each matcher's name to its schema, so a name added here also has to be
 * added wherever all names are asked for, as in the table of matchers. Strict objects refuse
 * misspelt fields, and refinements refuse claims that would say nothing, such as a tolerance
 * without a value.
 */
import { z } from 'zod';

const finite = z.number(); // NaN and infinities are none
const positive = finite.nonnegative();

/** What a measured number may be: some value give or take a tolerance, or anything within limits. */
const amountFields = {
  value: finite.optional(),
  tolerance: positive.optional(),
  atLeast: finite.optional(),
  atMost: finite.optional(),
};

export interface Amount {
  readonly value?: number | undefined;
  readonly tolerance?: number | undefined;
  readonly atLeast?: number | undefined;
  readonly atMost?: number | undefined;
}

const vector = z.tuple([finite, finite, finite], 'is no [x, y, z]');
/**
 * No cylinder could lie along [0, 0, 0], as its product with any axis is 0.
 */
const direction = vector.refine((axis) => axis.some((part) => part !== 0), 'has no length');
const count = z.int().nonnegative();

/**
 * A limit of 0 counts as given, since `??` passes over undefined only; a tolerance alone doesn't
 * count.
 */
const hasAmount = ({ value, atLeast, atMost }: Amount) =>
  (value ?? atLeast ?? atMost) !== undefined;
const noAmount = 'needs value, atLeast or atMost';
const amount = z.strictObject(amountFields).refine(hasAmount, noAmount);

/** Loaded models are handed over as they are. */
const model = z.custom<object>(
  (value) => typeof value === 'object' && value !== null,
  'is no loaded model',
);

const some = <Fields extends Record<string, unknown>>(fields: Fields) =>
  Object.values(fields).some((field) => field !== undefined);

export const expectations = {
  toHaveSize: z
    .strictObject({
      x: positive.optional(),
      y: positive.optional(),
      z: positive.optional(),
      tolerance: positive.optional(),
    })
    .refine(({ x, y, z }) => some({ x, y, z }), 'needs x, y or z'),
  toHaveBounds: z
    .strictObject({
      min: vector.optional(),
      max: vector.optional(),
      tolerance: positive.optional(),
    })
    .refine(({ min, max }) => some({ min, max }), 'needs min or max'),
  toHaveVolume: amount,
  toHaveArea: amount,
  toHaveCentreOfMass: z.strictObject({ at: vector, tolerance: positive.optional() }),
  toHaveBodies: z.strictObject({ count }),
  toBeClosed: z.strictObject({}).default({}),
  toHaveDistance: z.strictObject({ ...amountFields, to: model }).refine(hasAmount, noAmount),
  toHaveOverlap: z.strictObject({ ...amountFields, with: model }).refine(hasAmount, noAmount),
  toHaveMaterial: z
    .strictObject({ at: z.array(vector).optional(), notAt: z.array(vector).optional() })
    .refine(({ at = [], notAt = [] }) => at.length + notAt.length > 0, 'needs a point'),
  toBeSymmetric: z.strictObject({
    normal: z.enum(['x', 'y', 'z']),
    at: finite.default(0),
    tolerance: positive.optional(),
  }),
  toHaveCylinder: z.strictObject({
    diameter: positive,
    tolerance: positive.optional(),
    kind: z.enum(['hole', 'boss']).optional(),
    count: count.optional(),
    axis: direction.optional(),
    through: vector.optional(),
  }),
  toHaveFaces: z.strictObject({ count }),
} as const;

export type MatcherName = keyof typeof expectations;

/**
 * The output type has the defaults filled in, so `at` of toBeSymmetric is a number here even where
 * the test leaves it out.
 */
export type Expectation<Name extends MatcherName = MatcherName> = z.output<
  (typeof expectations)[Name]
>;
