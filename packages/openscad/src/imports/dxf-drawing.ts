import type { Block, Entity } from '@zorlen/kestrelio/dxf-parts';

export type { Block, Entity };

/** What is read of drawings is kestrelio's. Its files are only loaded for models that have some. */
export let dxfParts: typeof import('@zorlen/kestrelio/dxf-parts');

/** Has to end before a drawing is read. */
export async function loadDxfLibrary(): Promise<void> {
  dxfParts ??= await import('@zorlen/kestrelio/dxf-parts');
}

export interface DxfDrawing {
  readonly entities: readonly Entity[];
  /** Drawings that others place; see `blockOf`. */
  readonly blocks: ReadonlyMap<string, Block>;
  readonly tables: readonly Entity[];
}

/** `names` are those of the model that are looked for in the drawing. */
export function openDxf(bytes: Uint8Array, ...names: (string | undefined)[]): DxfDrawing {
  const { blocksIn, decodeDrawing, entitiesIn, pairsIn } = dxfParts;
  // A model that was saved in the same old code page has lost the same letters.
  const isLost = names.some((name) => name?.includes('\uFFFD'));
  const text = isLost ? new TextDecoder().decode(bytes) : decodeDrawing(bytes);
  const all = entitiesIn(pairsIn(text, () => {}));
  if (all.length === 0) throw new RangeError('it is no DXF drawing.');
  // Scripts write nothing but entities, or a section of them for each layer.
  const sections = new Map<string | undefined, Entity[]>();
  let section: string | undefined = 'ENTITIES';
  for (const one of all) {
    if (one.kind === 'EOF') break; // remains of older drawings may follow
    if (one.kind === 'SECTION') section = one.get(2);
    else if (one.kind !== 'ENDSEC') sections.getOrInsertComputed(section, () => []).push(one);
  }
  const [entities = [], blocks = [], tables = []] = ['ENTITIES', 'BLOCKS', 'TABLES'].map((name) =>
    sections.get(name),
  );
  return { entities, blocks: blocksIn(blocks), tables };
}

/** Whether a name in a drawing is the one that a model asks for, which may write it as the file does ("\U+00E4"). */
export function isNamed(given: string | undefined, name: string): boolean {
  return given !== undefined && (given === name || dxfParts.unescapedName(given) === name);
}

export function isOnLayer(entity: Entity, layer: string | undefined): boolean {
  return layer === undefined || isNamed(entity.get(8) ?? '0', layer);
}

/** What lies on it within a block belongs to the layer of the block. */
export const BLOCKS_LAYER = '0';

/** The block that an INSERT places. */
export function blockOf(insert: Entity, blocks: DxfDrawing['blocks']): Block | undefined {
  return blocks.get((insert.get(2) ?? '').toUpperCase());
}

/** What is read of an entity, or nothing: a wrong number spoils nothing else of the drawing. */
export function unlessWrong<Read>(read: () => Read): Read | undefined {
  try {
    return read();
  } catch (error) {
    if (error instanceof RangeError) return undefined;
    throw error;
  }
}
