/** What the circuit compiler makes: a flat list of typed elements, whose fields depend on their type. */
export type CircuitJson = readonly CircuitElement[];

export interface CircuitElement {
  readonly type: string;
  readonly [field: string]: unknown;
}

/** Millimetres, where a board doesn't tell. */
export const defaultThickness = 1.6;

export interface Point {
  readonly x: number;
  readonly y: number;
}

export function isCircuitElement(value: unknown): value is CircuitElement {
  return typeof (value as Partial<CircuitElement> | null | undefined)?.type === 'string';
}

export function elementsOf(circuitJson: CircuitJson, type: string): CircuitElement[] {
  return circuitJson.filter((element) => element.type === type);
}

/** The first of the fields that is a number. */
export function numberAt(
  element: CircuitElement | undefined,
  ...fields: readonly string[]
): number | undefined {
  const field = fields.find((name) => typeof element?.[name] === 'number');
  return field === undefined ? undefined : (element![field] as number);
}

export function textAt(element: CircuitElement | undefined, field: string): string | undefined {
  const value = element?.[field];
  return typeof value === 'string' ? value : undefined;
}

export function isPoint(value: unknown): value is Point {
  const { x, y } = (value ?? {}) as Partial<Point>;
  return typeof x === 'number' && typeof y === 'number';
}

/** The points in a list, which may hold other things too. */
export function pointsOf(value: unknown): Point[] {
  return Array.isArray(value) ? value.filter(isPoint) : [];
}
