import { isEqual } from '@zorlen/core';
import { useEffect } from 'preact/hooks';
import { renewPins } from '../measure/find-again.ts';
import { Dimensions } from './dimensions.tsx';
import { pinnedFindings } from './measure-tool.tsx';
import type { ViewerState } from './state.ts';

/** The measurements in the picture: those that stay, and the one that is being taken. */
export function Pins({ state }: { readonly state: ViewerState }) {
  const { value: view } = state.view;
  const { value: solids } = state.solids;
  const { pinned, coordinates, settings } = state.options;
  useEffect(() => {
    const latest = solids ? renewPins(solids, pinned.value) : pinned.value;
    if (!isEqual(latest, pinned.value)) pinned.value = latest;
  }, [solids, pinned.value]);
  if (!view || !solids) return null;
  void coordinates.value; // parts that move take their measurements along
  const findings = [...pinnedFindings({ state, solids }), ...state.measured.value];
  const unit = settings.value['grid.unit'];
  return findings.length > 0 && <Dimensions view={view} findings={findings} unit={unit} />;
}
