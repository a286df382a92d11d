/*
 * Shows a button for each tool that suits the solids in view, and below them the panel of the open
 * one. Which tool is open lives in the viewer's state, while the effects come from its options, so
 * a button can be marked as acting with its panel closed.
 */
import type { ShownModel } from '../geometry/shown-model.ts';
import type { ToolName } from './state.ts';
import { CutTool } from './cut-tool.tsx';
import { MeasureTool } from './measure-tool.tsx';
import { MotionTool } from './motion-tool.tsx';
import { hasMovedJoints, motionOf } from './motion.ts';
import { PartsTool } from './parts-tool.tsx';
import { ViewMenu, type ViewMenuProps } from './view-menu.tsx';
import type { ViewOptions } from './view-options.ts';

/**
 * The order here is the order of the buttons.
 */
const tools = {
  cut: { title: 'Cut', hint: 'Cut the model open', Tool: CutTool },
  parts: { title: 'Parts', hint: 'Hide parts, or show one alone', Tool: PartsTool },
  measure: { title: 'Measure', hint: 'Measure corners, edges and faces', Tool: MeasureTool },
  motion: { title: 'Motion', hint: 'Move the joints', Tool: MotionTool },
} as const;

/** What a tool does to the picture, also while it is closed. */
function effectOf(
  tool: ToolName,
  { parts, mechanism }: ShownModel,
  { cuts, hidden, coordinates }: ViewOptions,
): string | undefined {
  if (tool === 'cut' && cuts.value.length > 0) return 'The model is cut open.';
  // An edit may have taken a hidden part out of the model.
  const isHidden = parts.some(({ id }) => hidden.value.has(id));
  if (tool === 'parts' && isHidden) return 'Some parts are hidden.';
  const isMoved = tool === 'motion' && hasMovedJoints(mechanism, coordinates.value);
  return isMoved ? 'Joints are moved.' : undefined;
}

/** What can be done with the picture of a solid model. */
export function Toolbar({ state, views }: ViewMenuProps) {
  const { value: solids } = state.solids;
  const { value: open } = state.tool;
  if (!solids || !state.view.value) return null;
  const hasMotion = motionOf(solids.mechanism, 1) !== undefined;
  const names = (Object.keys(tools) as ToolName[]).filter((name) => name !== 'motion' || hasMotion);
  // The open tool outlasts a change of model: if “motion” is open and the next solids have no
  // joints, no panel is shown.
  const Tool = open && names.includes(open) ? tools[open].Tool : undefined;
  return (
    <>
      <div class="toolbar" role="toolbar" aria-label="Tools">
        <ViewMenu state={state} views={views} />
        {names.map((name) => {
          const effect = effectOf(name, solids, state.options);
          return (
            <button
              key={name}
              type="button"
              class={effect && 'acting'}
              title={effect ?? tools[name].hint}
              aria-pressed={name === open}
              onClick={({ detail }) => {
                // The detail counts clicks: the first of a double click toggles, the second, with
                // 2, is ignored. A press by keyboard has 0 and toggles as well.
                if (detail < 2) state.toggleTool(name); // a double click opens it, too
              }}
            >
              {tools[name].title}
            </button>
          );
        })}
      </div>
      {Tool && open && (
        <section
          class="tool"
          aria-label={tools[open].title}
          onKeyDown={({ key }) => {
            // This tool is the open one, so toggling closes it. The key has to be pressed with the
            // focus inside the panel.
            if (key === 'Escape') state.toggleTool(open);
          }}
        >
          <Tool state={state} solids={solids} />
        </section>
      )}
    </>
  );
}
