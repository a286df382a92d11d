/*
 * Describes the circuit kernel to the runtime and wraps it in a plugin: the file endings it takes,
 * the views it draws and the files it writes, with a schema for those that have options. The
 * description stands apart from the code that does the work. Its keys, such as schematic or bom,
 * are the names by which views and exports are asked for.
 */
import { defineKernel, definePlugin } from '@zorlen/runtime';
import { kernelId, packages } from './identity.ts';
import {
  boardExportOptionsSchema,
  boardViewOptionsSchema,
  kernelOptionsSchema,
  pcbOptionsSchema,
  schematicOptionsSchema,
} from './options.ts';

const glb = 'model/gltf-binary';

const tscircuitKernel = defineKernel({
  id: kernelId,
  extensions: ['circuit.tsx', 'circuit.jsx', 'tsx', 'jsx'],
  version: `30+${packages.core.version}`,
  sourceIdentity: 'bundle',
  optionsSchema: kernelOptionsSchema,
  views: {
    schematic: {
      title: 'Schematic',
      mimeType: 'image/svg+xml',
      optionsSchema: schematicOptionsSchema,
      instances: true,
    },
    pcb: { title: 'Board', mimeType: 'image/svg+xml', optionsSchema: pcbOptionsSchema },
    board: {
      title: 'Board in 3-D',
      mimeType: glb,
      optionsSchema: boardViewOptionsSchema,
      content: ['includeEdges'],
    },
  },
  exports: {
    board: {
      title: 'Board (GLB)',
      mimeType: glb,
      extension: 'glb',
      optionsSchema: boardExportOptionsSchema,
      content: ['includeEdges'],
    },
    bom: { title: 'Parts list (CSV)', mimeType: 'text/csv', extension: 'csv' },
    netlist: { title: 'Netlist', mimeType: 'text/plain', extension: 'txt' },
    circuit: { title: 'Circuit (JSON)', mimeType: 'application/json', extension: 'json' },
  },
  // The module that evaluates and draws is imported when this function is called, so registering
  // the plugin doesn't load it.
  operations: () => import('./kernel.ts'),
});

/** Builds circuits from scripts: their schematic sheets, their board and its parts. */
export const tscircuit = definePlugin({
  meta: { name: '@zorlen/tscircuit-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: tscircuitKernel },
});
