import { loadLists } from '../libraries/index.js';
import { elementsOf, textAt, type CircuitElement, type CircuitJson } from './circuit-json.ts';
import { valueOf } from './parts-list.ts';

/** Which pins are joined, after a list of the parts. */
export async function writeNetlist(circuitJson: CircuitJson): Promise<string> {
  const { convertCircuitJsonToReadableNetlist } = await loadLists();
  const lines = convertCircuitJsonToReadableNetlist(circuitJson).split('\n');
  const first = lines.indexOf('COMPONENTS:') + 1;
  for (const [index, part] of elementsOf(circuitJson, 'source_component').entries()) {
    const line = lines[first + index];
    if (line !== undefined) lines[first + index] = withWhatItIs(line, part);
  }
  return lines.join('\n');
}

/** The library tells the values of resistors and capacitors, and the order numbers of chips. */
function withWhatItIs(line: string, part: CircuitElement): string {
  const order = textAt(part, 'manufacturer_part_number');
  const ftype = textAt(part, 'ftype');
  const kind = ftype?.replace(/^simple_/, '').replaceAll('_', ' ');
  const other = `${textAt(part, 'name')}, source_component`;
  if (line.endsWith(other)) {
    const details = [order, valueOf(part), kind].filter(Boolean).join(', ');
    return line.slice(0, -other.length) + details;
  }
  return order && ftype !== 'simple_chip' ? `${line}, ${order}` : line;
}
