// The only file of this folder that the plug-in imports. Each function loads its packages when it is first called.

/** What circuits are written with, and what compiles them. */
export async function loadCompiler() {
  const [react, jsxRuntime, core, { fp: footprinter }] = await Promise.all([
    import('react'),
    import('react/jsx-runtime'),
    import('@tscircuit/core'),
    import('@tscircuit/footprinter'),
  ]).catch((error) => {
    if (error.code !== 'ERR_MODULE_NOT_FOUND') throw error;
    const message =
      'Circuits need packages that aren’t installed yet. Start Qiv again when you are online.';
    throw new Error(message, { cause: error });
  });
  return { react, jsxRuntime, core, footprinter };
}

export function loadDrawings() {
  return import('circuit-to-svg');
}

export async function loadLists() {
  const [bom, netlist] = await Promise.all([
    import('circuit-json-to-bom-csv'),
    import('circuit-json-to-readable-netlist'),
  ]);
  return { ...bom, ...netlist };
}

export function loadBoardConverter() {
  return import('circuit-json-to-gltf');
}

/** The letters that are printed on boards, as strokes. */
export function loadAlphabet() {
  return import('@tscircuit/alphabet');
}
