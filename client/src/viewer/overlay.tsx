/*
 * Lays the pinned measurements, the gizmo and the size readout over a solid model, with the
 * settings deciding on the gizmo and on the unit of the measurements.
 */
import { Dimensions } from './dimensions.tsx';
import { Gizmo } from './gizmo.tsx';
import { pinnedFindings } from './measure-tool.tsx';
import { SizeReadout } from './size-readout.tsx';
import type { ViewerState } from './state.ts';

/** What stands over the picture of a solid model. */
export function Overlay({ state }: { readonly state: ViewerState }) {
  const { value: view } = state.view;
  const { value: solids } = state.solids;
  const { value: settings } = state.options.settings;
  // Until there are both a view and solids, not even the corner is drawn.
  if (!view || !solids) return null;
  const findings = pinnedFindings({ state, solids });
  return (
    <>
      {findings.length > 0 && (
        <Dimensions view={view} findings={findings} unit={settings['grid.unit']} />
      )}
      <div class="corner">
        {settings['display.gizmo'] && <Gizmo view={view} />}
        <SizeReadout state={state} />
      </div>
    </>
  );
}
