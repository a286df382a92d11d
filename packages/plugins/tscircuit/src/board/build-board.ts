import type { Document, Node } from '@gltf-transform/core';
import type { ManifoldToplevel } from 'manifold-3d';
import { loadAlphabet } from '../../libraries/index.js';
import { defaultThickness, elementsOf, numberAt, type CircuitJson } from '../circuit-json.ts';
import { boardAreas, layerAreas } from './areas.ts';
import { boardColorsOf } from './colors.ts';
import type { Finish } from './finishes.ts';
import { addSlab, createMaterials } from './layers.ts';
import { createShapes, type Region } from './shapes.ts';

// Millimetres above the core. Less between two layers, and one shines through the other from afar.
const MASK_HEIGHT = 0.015;
const COPPER_HEIGHT = 0.03;
const PRINT_HEIGHT = 0.05; // where parts stand

/**
 * Builds the board itself, where the converter had a plain slab: its core, the copper, the solder mask and the print.
 * Gives nothing for a circuit without a board.
 */
export async function buildPresentationBoard(
  document: Document,
  circuitJson: CircuitJson,
  { finish }: { readonly finish?: Finish | undefined },
): Promise<Node | undefined> {
  const [board] = elementsOf(circuitJson, 'pcb_board');
  if (!board) return undefined;
  const [library, alphabet] = await Promise.all([loadRegionLibrary(), loadAlphabet()]);
  const shapes = createShapes(library);
  const materials = createMaterials(document, boardColorsOf(board), { finish });
  const node = document.createNode('pcb');
  const inner = (numberAt(board, 'thickness') ?? defaultThickness) / 2 - PRINT_HEIGHT;

  const areas = boardAreas(shapes, circuitJson);
  const body = { from: -inner, to: inner };
  addSlab(document, node, { ...body, name: 'core', region: areas.core, material: materials.core });
  addSlab(document, node, {
    ...body,
    name: 'plating',
    region: areas.plating,
    material: materials.copper,
  });
  for (const side of ['top', 'bottom'] as const) {
    const layers = layerAreas(shapes, circuitJson, { side, board: areas.board, alphabet });
    const add = (name: string, region: Region, height: number, material = materials.finish) => {
      const from = side === 'top' ? inner : -inner - height;
      addSlab(document, node, {
        name: `${name}-${side}`,
        region,
        from,
        to: from + height,
        material,
      });
    };
    add('mask', layers.mask, MASK_HEIGHT, materials.mask[side]);
    add('mask-copper', layers.maskOverCopper, COPPER_HEIGHT, materials.maskOverCopper[side]);
    add('finish', layers.finish, COPPER_HEIGHT);
    add('silkscreen', layers.silkscreen, PRINT_HEIGHT, materials.silkscreen[side]);
  }
  areas.board.delete();
  return node;
}

let loading: Promise<ManifoldToplevel> | undefined;

/** An instance of the library that no model can reach. */
function loadRegionLibrary(): Promise<ManifoldToplevel> {
  return (loading ??= import('manifold-3d').then(async ({ default: start }) => {
    const library = await start();
    library.setup();
    return library;
  }));
}
