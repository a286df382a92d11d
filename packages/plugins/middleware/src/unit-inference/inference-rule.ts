/*
 * Reads a unit and a quantity kind out of the words in a field's name. The name is split into
 * lower-case words, and words that cast doubt end the matter first. Then the angle and length
 * rules are tried independently, and a result stands if exactly one of them applies.
 */
import { quantityKinds } from '@zorlen/units';
import {
  ambiguousTokens,
  angleTokens,
  compoundSizeTokens,
  degreeTokens,
  genericLengthTokens,
  nonGeometricLengthTokens,
  radianTokens,
  specificLengthKinds,
} from './name-tokens.ts';

export type AngleUnit = 'deg' | 'rad';

/** What the name of a field says about its numbers. */
export interface InferenceRule {
  /**
   * Goes into the provenance of inferred facts with an ending such as "/unit", so a changed id
   * changes what manifests record.
   */
  readonly id: string;
  readonly family: 'length' | 'angle';
  readonly unit: 'mm' | AngleUnit;
  readonly quantityKind: string;
}

/** Names that say nothing, or two things at once, have no rule. */
export function inferenceRule(
  fieldName: string,
  angleDefault: AngleUnit,
): InferenceRule | undefined {
  const words = identifierTokens(fieldName);
  // A set of kinds, not of words: "dia" and "diameter" together still count as one, while "width"
  // and "height" make two.
  const lengthKinds = new Set(words.flatMap((word) => specificLengthKinds.get(word) ?? []));
  const namesTwoUnits = hasToken(words, degreeTokens) && hasToken(words, radianTokens);
  if (hasToken(words, ambiguousTokens) || namesTwoUnits || lengthKinds.size > 1) return undefined;
  const [rule, ...others] = [angleRule(words, angleDefault), lengthRule(words)].flatMap(
    (rule) => rule ?? [],
  );
  return others.length === 0 ? rule : undefined;
}

/** "wallThickness", "wall_thickness" and "WALLThickness2" have the same first two words. */
function identifierTokens(fieldName: string): string[] {
  // A run of capitals gives up its last one if a small letter follows: "HOLEDia2" becomes "HOLE"
  // and "Dia". Digits and separators match nothing, and a name without matches gives no words.
  const words = fieldName.match(/\p{Lu}+(?!\p{Ll})|\p{Lu}?\p{Ll}+/gu) ?? [];
  return words.map((word) => word.toLowerCase());
}

function hasToken(words: readonly string[], table: ReadonlySet<string>): boolean {
  return words.some((word) => table.has(word));
}

function angleRule(words: readonly string[], angleDefault: AngleUnit): InferenceRule | undefined {
  if (hasToken(words, degreeTokens)) return angleIn('deg', 'angle-degree-token-v1');
  if (hasToken(words, radianTokens)) return angleIn('rad', 'angle-radian-token-v1');
  return hasToken(words, angleTokens) ? angleIn(angleDefault, 'angle-default-v1') : undefined;
}

function angleIn(unit: AngleUnit, id: string): InferenceRule {
  return { id, family: 'angle', unit, quantityKind: quantityKinds.planeAngle };
}

function lengthRule(words: readonly string[]): InferenceRule | undefined {
  if (hasToken(words, nonGeometricLengthTokens)) return undefined;
  // A specific word wins wherever it stands: "wall_thickness" is a thickness, though "wall" comes
  // first.
  const word =
    words.find((word) => specificLengthKinds.has(word)) ??
    words.find((word) => genericLengthTokens.has(word));
  // A general word has no entry in the map, and the undefined kind makes `lengthOf` use plain
  // length.
  if (word !== undefined) return lengthOf(`length-${word}-token-v1`, specificLengthKinds.get(word));
  // Reached by "cellSize", but not by "holeSize", since "hole" is a general length word and has
  // matched above.
  const isSize = words.includes('size') && hasToken(words, compoundSizeTokens);
  return isSize ? lengthOf('length-cell-size-v1') : undefined;
}

function lengthOf(id: string, quantityKind: string = quantityKinds.length): InferenceRule {
  return { id, family: 'length', unit: 'mm', quantityKind };
}
