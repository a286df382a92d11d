// What the plug-in that runs models needs beside the library itself. Loading it starts the kernel.
export { resetGuard } from './guard/guard.ts';
export { disposeAll, openScope } from './kernel/handles.ts';
export { k } from './kernel/module.ts';
export { _cellLabelsOf, _labelCells, type CellLabel } from './parts/cells.ts';
export { _useProjectFiles, type ProjectFiles } from './values/files.ts';
export { _joinedWires } from './topology/joined-wires.ts';
