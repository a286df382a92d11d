import { escapeSegment, getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { ParameterDeclaration } from '@zorlen/types';
import { toldUnit, type ToldUnit } from '@zorlen/units';
import { unitsInComments, withNotesApart } from './units-in-comments.ts';
import { unitsByFactors } from './units-by-factors.ts';

/** The files whose text is read. Others hold mere geometry, and may be large. */
const languages = /\.(?:[cm]?[jt]sx?|jscad|scad|py|cs)$/i;

/** People write no longer texts. Others are data, such as the points of a scan. */
const mostCharacters = 500_000;

/**
 * Adds to the descriptions of parameters what only the source tells of their units: by a comment, as in
 * "depth = 9.5; // inches", or by "depth * 25.4". What it tells of all lengths describes the whole.
 */
export async function tellUnitsOfSource(
  declaration: ParameterDeclaration,
  path: string,
  read: () => Promise<string>,
): Promise<ParameterDeclaration> {
  const { schema, bindings = {} } = declaration;
  const names = new Set(numbersIn(schema));
  if (!languages.test(path) || names.size === 0) return declaration;
  const source = (await read()).slice(0, mostCharacters);
  const parts = withNotesApart(source, path.endsWith('.py'));
  const { fields, all } = unitsInComments(parts, names);
  const told = new Map([...unitsByFactors(parts.code.join('\n'), names), ...fields]);
  const describe = (
    node: PlainRecord,
    place: string,
    around: ToldUnit | undefined,
  ): PlainRecord => {
    if (!isPlainRecord(node.properties)) return node;
    const properties = Object.entries(node.properties).map(([name, property]) => {
      const pointer = `${place}/${escapeSegment(name)}`;
      if (!isPlainRecord(property) || getOwn(bindings, pointer)?.unit) return [name, property];
      const unit = told.get(name);
      const isNews = unit && unit.name !== (around?.name ?? 'mm');
      const itsUnit = unitInTitle(property) ?? around;
      return [name, isNews ? withRemark(property, unit) : describe(property, pointer, itsUnit)];
    });
    return { ...node, properties: Object.fromEntries(properties) };
  };
  const isOther = all !== undefined && all.name !== 'mm';
  const described = describe(isOther ? withRemark(schema, all) : schema, '', all);
  return { ...declaration, schema: described as typeof schema };
}

function unitInTitle({ title }: PlainRecord): ToldUnit | undefined {
  return typeof title === 'string' ? toldUnit(title) : undefined;
}

/** A description with the unit behind it, unless it tells one by itself. */
export function remarkOn({ name }: ToldUnit, description?: string): string {
  if (!description) return `In ${name}`;
  return toldUnit(description) ? description : `${description} (in ${name})`;
}

function withRemark(node: PlainRecord, unit: ToldUnit): PlainRecord {
  const { description } = node;
  if (unitInTitle(node)) return node;
  return {
    ...node,
    description: remarkOn(unit, typeof description === 'string' ? description : ''),
  };
}

const withoutUnit: ReadonlySet<unknown> = new Set(['string', 'boolean']);

/** The names of all parameters that are numbers or lists. */
function numbersIn({ properties }: PlainRecord): string[] {
  if (!isPlainRecord(properties)) return [];
  return Object.entries(properties).flatMap(([name, property]) => {
    if (!isPlainRecord(property) || withoutUnit.has(property.type)) return [];
    if (property.type === 'object') return numbersIn(property);
    return toldUnit(name, { isRemark: true }) ? [] : name; // "inch = 25.4; // mm in an inch"
  });
}
