import { Dimensions } from './dimensions.tsx';
import { pinnedFindings } from './measure-tool.tsx';
import type { ViewerState } from './state.ts';

/** The measurements that stay in the picture. */
export function Pins({ state }: { readonly state: ViewerState }) {
  const { value: view } = state.view;
  const { value: solids } = state.solids;
  if (!view || !solids) return null;
  const findings = pinnedFindings({ state, solids });
  const unit = state.options.settings.value['grid.unit'];
  return findings.length > 0 && <Dimensions view={view} findings={findings} unit={unit} />;
}
