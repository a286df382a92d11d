/*
 * Reads the quantity keywords of an authored schema node with two independent functions.
 * assertQuantityClaims throws on the first contradiction among them, while quantityClaimsOf folds
 * the Qiv and OGC spellings into one binding and checks nothing. The folding prefers the Qiv
 * spelling, so a disagreement goes unnoticed unless the assertion has run on that node.
 */
import type { PlainRecord } from '@zorlen/core';
import type { ParameterBindingDeclaration } from '@zorlen/types';
import { ProjectionError } from './projection-error.ts';

const semanticKeywords = [
  'x-qiv-quantity-kind',
  'x-ogc-definition',
  'x-qiv-space',
  'x-qiv-reference',
];

/** Checks that the quantity keywords of one authored node agree with each other. */
export function assertQuantityClaims(node: PlainRecord, pointer: string): void {
  const fail = (code: string, keyword: string, message: string): never => {
    throw new ProjectionError(code, `${pointer}/${keyword}`, message);
  };
  const ogcUnit = node['x-ogc-unit'];
  const language = node['x-ogc-unitLang'];
  if (language === 'QUDT') {
    const message = 'QUDT unit URIs have no UCUM mapping; declare UCUM';
    fail('UNSUPPORTED_UNIT_LANGUAGE', 'x-ogc-unitLang', message);
  }
  if (language !== undefined && language !== 'UCUM') {
    fail('INVALID_QUANTITY', 'x-ogc-unitLang', 'OGC unit language must be UCUM or QUDT');
  }
  if (language !== undefined && ogcUnit === undefined) {
    fail('INVALID_QUANTITY', 'x-ogc-unitLang', 'OGC unit language requires an OGC unit');
  }
  if (disagree(ogcUnit, node['x-qiv-unit'])) {
    fail('METADATA_CONFLICT', 'x-ogc-unit', 'conflicting Qiv and OGC unit annotations');
  }
  if (disagree(node['x-ogc-definition'], node['x-qiv-quantity-kind'])) {
    const message = 'x-ogc-definition and its x-qiv-quantity-kind alias disagree';
    fail('METADATA_CONFLICT', 'x-ogc-definition', message);
  }
  const orphan = semanticKeywords.find((keyword) => node[keyword] !== undefined);
  // A kind, definition, space or reference needs a unit to apply to; the error points at the first
  // such keyword in list order.
  if (orphan !== undefined && (node['x-qiv-unit'] ?? ogcUnit) === undefined) {
    fail('INVALID_QUANTITY', orphan, 'semantic quantity fields require an admitted unit');
  }
  const isPoint = node['x-qiv-space'] === 'point';
  // The two must come together: a point without a reference is reported at x-qiv-space, a
  // reference without point space at x-qiv-reference.
  if (isPoint !== (node['x-qiv-reference'] !== undefined)) {
    const message = 'point space requires a supported reference and other spaces forbid one';
    fail('INVALID_QUANTITY', isPoint ? 'x-qiv-space' : 'x-qiv-reference', message);
  }
}

/**
 * An absent annotation agrees with anything, so one spelling alone passes and only two differing
 * values conflict.
 */
function disagree(one: unknown, other: unknown): boolean {
  return one !== undefined && other !== undefined && one !== other;
}

/** What an authored node claims about its numbers, or nothing. The admission judges the values. */
export function quantityClaimsOf(node: PlainRecord): ParameterBindingDeclaration | undefined {
  const claims = {
    unit: node['x-qiv-unit'] ?? node['x-ogc-unit'],
    quantityKind: node['x-qiv-quantity-kind'] ?? node['x-ogc-definition'],
    space: node['x-qiv-space'],
    reference: node['x-qiv-reference'],
  };
  // Without this filter a node free of quantity keywords would yield an object of undefined
  // members, and projectSchema would record it as a quantity.
  const present = Object.entries(claims).filter(([, value]) => value !== undefined);
  return present.length === 0 ? undefined : Object.fromEntries(present);
}
