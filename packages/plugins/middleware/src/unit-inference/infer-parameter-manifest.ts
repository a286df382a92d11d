import { canonicalJson, getOwn, parsePointer, resolvePointer } from '@zorlen/core';
import {
  compileParameterManifest,
  ruleOutUnit,
  unitWordsOf,
  type UnitWords,
} from '@zorlen/parameters';
import type {
  ParameterBinding,
  ParameterBindingDeclaration,
  ParameterManifest,
  ParameterProvenance,
} from '@zorlen/types';
import { admitUnit, getKindRule } from '@zorlen/units';
import { inferenceRule, type AngleUnit, type InferenceRule } from './inference-rule.ts';

interface InferenceSettings {
  /** The unit of angles whose names don't tell it. */
  readonly angleDefault: AngleUnit;
}

/**
 * Adds what the names of numeric fields tell of their units. Everything that the model declares stays, and a
 * field that leaves a doubt has nothing added. No unit is added that the model's own words contradict.
 */
export async function inferParameterManifest(
  manifest: ParameterManifest,
  settings: InferenceSettings,
): Promise<ParameterManifest> {
  const { schema, resources, defaults, scope, source, identity } = manifest;
  const { mode, inferenceLanguage = 'en' } = identity.resolution;
  if (mode === 'declared-only' || !/^en(?:-|$)/i.test(inferenceLanguage)) return manifest;
  const inferred = inferBindings(manifest, settings);
  if (inferred.length === 0) return manifest;
  const bindings = { ...manifest.bindingDeclarations, ...Object.fromEntries(inferred) };
  const declaration = { schema, resources, defaults, bindings };
  return compileParameterManifest({ declaration, scope, source, ...identity });
}

function inferBindings(
  manifest: ParameterManifest,
  { angleDefault }: InferenceSettings,
): [pointer: string, ParameterBindingDeclaration][] {
  const { profile, source, identity } = manifest;
  const { inferenceLanguage = 'en' } = identity.resolution;
  const provenance = {
    origin: 'inferred',
    producer: 'parameter-units',
    sourceRevision: source.revision,
    profile: `qiv-parameter-units-03;manifest=${profile};language=${inferenceLanguage};length=mm;angle=${angleDefault}`,
  } as const;

  const wordsOn = unitWordsOf(manifest);
  return Object.entries(manifest.bindings).flatMap(([pointer, known]) => {
    const name = parsePointer(pointer)?.at(-1) ?? '';
    const isInRadians = isPartOfPi(resolvePointer(manifest.defaults, pointer));
    const rule = inferenceRule(name, isInRadians ? 'rad' : angleDefault);
    if (!rule || !agrees(known, rule) || isDisputed(manifest, pointer)) return [];
    const words = known.unit === undefined ? wordsOn(pointer) : undefined;
    const isOther = words !== undefined && ruleOutUnit(words, rule.unit);
    if (isOther && !isSameKind(words, rule)) return [];
    const missing = factsOf(rule).filter(
      ({ fact }) => known[fact] === undefined && !(isOther && fact === 'unit'),
    );
    if (missing.length === 0) return [];
    const { resource, pointer: place } = known.schema;
    const evidence = `${resource}#${place};instance=${pointer};name=${name}`;
    const declared = getOwn(manifest.bindingDeclarations, pointer);
    return [[pointer, completeBinding(declared, missing, { ...provenance, evidence })]];
  });
}

const PARTS_OF_PI = 1_441_440; // whole numbers of them make eighths of degrees, and all parts from halves to sixteenths

/** Whoever writes "angle: Math.PI / 6" reckons in radians. As degrees, nobody has such a number. */
function isPartOfPi(value: unknown): boolean {
  if (typeof value !== 'number' || Number(value.toFixed(6)) === value) return false;
  const parts = (value / Math.PI) * PARTS_OF_PI;
  return Math.abs(parts - Math.round(parts)) < 1e-7;
}

/** "Width (cm)" is a width, though not in millimetres. "Overlap (%)" is no length. */
function isSameKind({ unit }: UnitWords, { family }: InferenceRule): boolean {
  return unit !== 'some' && unit.kind === family;
}

interface InferredFact {
  readonly fact: 'unit' | 'quantityKind' | 'space';
  readonly value: string;
  readonly rule: string;
}

const factsOf = ({ id, unit, quantityKind }: InferenceRule): InferredFact[] => [
  { fact: 'unit', value: unit, rule: `${id}/unit` },
  { fact: 'quantityKind', value: quantityKind, rule: `${id}/quantity-kind` },
  { fact: 'space', value: 'linear', rule: `${id}/space` },
];

function completeBinding(
  declared: ParameterBindingDeclaration = {},
  facts: readonly InferredFact[],
  provenance: ParameterProvenance,
): ParameterBindingDeclaration {
  const claims = facts.map(({ fact, rule }) => [fact, { ...provenance, rule }]);
  return {
    ...declared,
    ...Object.fromEntries(facts.map(({ fact, value }) => [fact, value])),
    provenance: { ...declared.provenance, ...Object.fromEntries(claims) },
  };
}

/** Whether what is known of a numeric field allows for what its name says. */
function agrees(
  { representation, unit, quantityKind, space, reference }: ParameterBinding,
  rule: InferenceRule,
): boolean {
  return (
    representation !== undefined &&
    reference === undefined &&
    (space === undefined || space === 'linear') &&
    (quantityKind === undefined || getKindRule(quantityKind)?.family === rule.family) &&
    (unit === undefined || measuresTheSame(unit, rule.unit))
  );
}

function measuresTheSame(...units: readonly string[]): boolean {
  const [one, other] = units.map(admitUnit);
  return (
    one?.status === 'success' &&
    other?.status === 'success' &&
    canonicalJson(one.value.providerDimension) === canonicalJson(other.value.providerDimension)
  );
}

/** The alternatives of some fields declare different units: none of them is the field's own. */
function isDisputed({ diagnostics }: ParameterManifest, pointer: string): boolean {
  return diagnostics.some(({ instancePointer }) => instancePointer === pointer);
}
