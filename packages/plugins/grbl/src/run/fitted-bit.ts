import type { MachineCheck } from '@zorlen/runtime/machines';
import type { GrblController } from '../controller/controller.ts';
import type { GrblProgram } from '../program/read-program.ts';

/** Tells whether the router has the bit that a program begins with, and whether the Z zeros were found with it. */
export function fittedBitChecks(controller: GrblController, program: GrblProgram): MachineCheck[] {
  return [firstBitCheck(controller, program), zeroCheck(controller, program)].flatMap((check) =>
    check ? { ...check, source: 'computed' } : [],
  );
}

type Check = Omit<MachineCheck, 'source'>;

/** Bits are also changed by hand, so nobody is kept from going on. */
function firstBitCheck(
  { tool, state }: GrblController,
  { firstTool }: GrblProgram,
): Check | undefined {
  if (firstTool === undefined || firstTool === tool) return undefined;
  const begins = `The program begins with bit T${firstTool}, and`;
  const fitted = { id: 'first-bit', label: 'The program’s first bit is fitted' };
  if (tool === undefined && !state.isBitUnsure) {
    return {
      ...fitted,
      state: 'unknown',
      detail: `${begins} Qiv doesn’t know which one is fitted.`,
    };
  }
  return {
    ...fitted,
    state: 'attention',
    detail:
      tool === undefined
        ? `${begins} a bit change was broken off. Look which one is fitted.`
        : `${begins} T${tool} was fitted last. Change the bit first, and probe Z with it.`,
    remedy: {
      type: 'action',
      componentId: 'tools',
      action: 'tool.change',
      parameters: { tool: firstTool },
    },
  };
}

function zeroCheck(
  { state }: GrblController,
  { stages, firstTool }: GrblProgram,
): Check | undefined {
  const { zeroBits, zeroTools, bitChanges, isBitUnsure, workOffset, tool } = state;
  // Whoever is asked to fit another bit first is asked to probe Z with it, too.
  const isKept = tool !== undefined && (firstTool ?? tool) === tool;
  const found = { id: 'zero-bit', label: 'The Z zero was found with the fitted bit' };
  for (const { system, change, extents } of stages) {
    if (!extents.z) continue;
    if (change) {
      if (change.system === system) continue;
      return {
        ...found,
        state: 'blocked',
        detail: `After the bit change at line ${change.line} Z is probed for the ${change.system} zero, and the program goes on from that of ${system}, too. Export a program for each zero.`,
      };
    }
    const isOfChange = (zeroBits.get(system) ?? 0) === bitChanges;
    const isOfTool = !isKept || (zeroTools.get(system) ?? tool) === tool;
    if (isOfChange && isOfTool) continue;
    const changed = isOfChange ? `T${tool} was fitted` : 'The bit was changed';
    const why = isBitUnsure
      ? `A bit change was broken off after the Z zero of ${system} was found. Look which bit is fitted.`
      : `${changed} after the Z zero of ${system} was found.`;
    // Probing sets the zero that is chosen to the height of whatever the bit stands above.
    const isChosen = system === workOffset;
    return {
      ...found,
      state: isBitUnsure || isOfChange ? 'attention' : 'blocked', // in stop rings, bits stick out alike
      detail: `${why} ${isChosen ? 'Move' : `Choose ${system}, move`} the bit above its stock, and probe Z there.`,
      remedy: isChosen
        ? { type: 'action', componentId: 'touch-plate', action: 'probe.run' }
        : {
            type: 'action',
            componentId: 'motion',
            action: 'offset.select',
            parameters: { workOffset: system },
          },
    };
  }
  return undefined;
}
